/** Values as their receiver declares them. They come from texts that people typed, from models and from other services. */
import { isDeepStrictEqual } from 'node:util'
import { fieldsOf, isRecord, listIn } from '../shared/json'
import { choiceIn, YES_OR_NO } from './choices'
import { bareNumber, exactJson, numberIn } from './exact-json'

/** What is declared, in JSON Schema. */
export type Schema = Record<string, unknown>

/** Of which nobody says what it is. Some providers refuse every request that offers a list without it. */
export const ANYTHING: Schema = {
  anyOf: ['string', 'number', 'boolean', 'object'].map(type => ({
    type,
    ...(type === 'object' && { properties: {} }),
  })),
}

export const isAnything = ({ anyOf }: Schema): boolean => isDeepStrictEqual(anyOf, ANYTHING.anyOf)

/**
 * A service is sent JSON, with long numbers bare and every text a text. A script reads what JavaScript holds, and may count
 * with a number that was declared as a text.
 */
type Receiver = 'script' | 'service'

/**
 * The members of an object in the types that its schema gives them. Fails for a text that should be a number and is none.
 * Models fill in every field. What they leave empty though no text will do there, a service isn't told.
 */
export function declaredMembers(values: Schema, schema: Schema, receiver: Receiver): Schema {
  const members = typedMembers(values, schema, receiver)
  if (receiver === 'script') return members
  const required = listIn(schema.required)
  const isLeftEmpty = (name: string) =>
    !required.includes(name) && isBare(members[name]) && !isAnything(fieldsOf(fieldsOf(schema.properties)[name]))
  return Object.fromEntries(Object.entries(members).filter(([name]) => !isLeftEmpty(name)))
}

function typedMembers(values: Schema, schema: Schema, receiver: Receiver): Schema {
  const properties = fieldsOf(schema.properties)
  const required = listIn(schema.required)
  const members = Object.entries(values).flatMap(([name, value]) => {
    const isNamed = Object.hasOwn(properties, name)
    const declared = isNamed ? properties[name] : schema.additionalProperties
    if (!isRecord(declared)) return [[name, value]]
    const isOptional = !required.includes(name)
    if (isOptional && isNumber(declared) && isBlank(value)) return []
    const typed = declaredValue(value, declared, name, receiver)
    if (!isOptional || receiver === 'script' || typed === null) return [[name, typed]]
    // Where nothing else can be said, an empty record says something, as in `{"ports":{"80/tcp":{}}}`.
    const isUnfilled = isNamed && isBare(typed) && !isBare(fieldsOf(declared.properties))
    return isUnfilled || isEmptyFor(typed, declared) ? [] : [[name, typed]]
  })
  return Object.fromEntries(members)
}

const isBare = (value: unknown): boolean => isRecord(value) && Object.keys(value).length === 0

/** The empty text is one like any other, but it is no date and none of a choice. Anything may also be null. */
export function isEmptyFor(value: unknown, declared: Schema): boolean {
  if (value === null && isAnything(declared)) return false
  const { type, enum: choices, format, anyOf, oneOf } = declared
  const alternatives = [anyOf, oneOf].flatMap(listIn).map(fieldsOf)
  if (alternatives.length > 0) return alternatives.every(each => isEmptyFor(value, each))
  const takesText = (!type || [type].flat().includes('string')) && !format
  const takesEmpty = takesText && (listIn(choices).length === 0 || listIn(choices).includes(''))
  return (value ?? null) === null || (!takesEmpty && typeof value === 'string' && value.trim() === '')
}

function declaredValue(value: unknown, schema: Schema, name: string, receiver: Receiver): unknown {
  if (isNumber(schema)) return typeof value === 'string' ? numberOf(value, name, receiver) : value
  switch (schema.type) {
    case 'boolean': {
      // A script would take "否" for a yes, as every text.
      const said = typeof value === 'string' ? choiceIn(value, YES_OR_NO) : undefined
      return said ? said === 'yes' : value
    }
    case 'string': {
      const isFine = value === null || value === undefined || (receiver === 'script' && typeof value !== 'object')
      return isFine ? value : readableText(value)
    }
    case 'array':
      return declaredList(unwritten(value), schema.items, name, receiver) ?? value
    case 'object': {
      const record = unwritten(value)
      return isRecord(record) ? typedMembers(record, schema, receiver) : value
    }
    default: {
      const written = isEmptyFor('', schema) ? unwritten(value) : value
      return typeof written === 'object' ? written : value
    }
  }
}

/** Lists and records may come as the JSON that somebody has typed. */
const unwritten = (value: unknown): unknown => (typeof value === 'string' ? exactJson(value) : value)

function declaredList(list: unknown, items: unknown, name: string, receiver: Receiver): unknown[] | undefined {
  if (!Array.isArray(list)) return undefined
  return isRecord(items) ? list.map(item => declaredValue(item, items, name, receiver)) : list
}

const isNumber = ({ type }: Schema): boolean => type === 'number' || type === 'integer'
const isBlank = (value: unknown): boolean => typeof value === 'string' && value.trim() === ''

function numberOf(text: string, name: string, receiver: Receiver): unknown {
  const number = numberIn(text)
  if (number === undefined) throw new Error(`参数「${name}」要填数字，收到的是「${text.slice(0, 100)}」`)
  return typeof number === 'string' && receiver === 'service' ? bareNumber(number) : number
}

/** A list of words in lines. Records keep their form, which people can read too, and programs. */
function readableText(value: unknown): string {
  if (typeof value === 'string') return value
  if (Array.isArray(value) && value.every(item => typeof item !== 'object')) return value.join('\n')
  return typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value)
}
