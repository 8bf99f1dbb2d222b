/** Parameters as others declare them, turned into a tool's own. */
import { fieldsOf, isRecord, listIn } from '../../shared/json'
import { optionsIn } from '../../shared/service-descriptions'
import { PARAM_TYPES, PARAMS_MAX, type ParamType, type ToolParam } from '../../shared/tools'
import { isAnything, type Schema } from '../../system/declared-values'
import { asText } from '../../system/util'
import { typeMeant, withoutNull } from '../connections/external/mcp/schema'

const NAME_MAX = 40
const DESC_MAX = 120

/** Of several types the first counts that is one. */
export function normalizeType(type: unknown): ParamType {
  const word = typeMeant(Array.isArray(type) ? type.find(each => each !== 'null') : type)
  return word === 'integer' ? 'number' : (PARAM_TYPES.find(known => known === word) ?? 'string')
}

/** As the table of parameters shows it. What may be anything is a text there. */
export function typeIn(schema: Schema): ParamType {
  const { type, anyOf, oneOf } = schema
  const types = isAnything(schema) ? [] : [anyOf, oneOf].flatMap(listIn).map(each => fieldsOf(each).type)
  return normalizeType(type ?? (types.includes('object') ? 'object' : types[0]))
}

function sanitizeParamName(raw: string, position: number): string {
  const name = raw.replace(/[\W_]+/g, '_').slice(0, NAME_MAX)
  // Of a Chinese name nothing else is left.
  if (name === '' || name === '_') return `p${position + 1}`
  return (/^\d/.test(name) ? `p_${name}` : name).slice(0, NAME_MAX)
}

export function freeParamName(raw: string, params: readonly ToolParam[]): string {
  let name = sanitizeParamName(raw, params.length)
  for (let count = 2; params.some(other => other.name === name); count++) {
    const suffix = `_${count}`
    name =
      name.length <= NAME_MAX - 2
        ? sanitizeParamName(`${name}_2`, params.length)
        : name.slice(0, NAME_MAX - suffix.length) + suffix
  }
  return name
}

/** A name that had to be changed beyond recognition goes on in the description. */
export function describedAs(orig: string, description: unknown): string {
  const said = asText(description)
  const isReadable = /^[\w.[\]$@ -]+$/.test(orig) || said.includes(orig)
  return (isReadable ? said : [orig, said].filter(Boolean).join('：')).slice(0, DESC_MAX)
}

export function schemaToParams(schema: unknown): ToolParam[] {
  const { properties, required } = fieldsOf(schema)
  const params: ToolParam[] = []
  for (const [key, value] of Object.entries(fieldsOf(properties)).slice(0, PARAMS_MAX)) {
    const property = withoutNull(fieldsOf(value))
    params.push({
      name: freeParamName(key, params),
      orig: key,
      type: normalizeType(property.type ?? (property.properties && 'object')),
      desc: describedAs(key, property.description || property.title),
      required: listIn(required).map(String).includes(key),
      default: property.default ?? '',
      options: optionsIn(property),
      ...detailsIn(property),
    })
  }
  return params
}

/** Of a list its items, of a record its members, and of a text whether it is a date or the like. */
export const detailsIn = (schema: Schema): Pick<ToolParam, 'schema'> =>
  [schema.items, schema.properties].some(isRecord) || schema.format || schema.anyOf || schema.oneOf ? { schema } : {}

/** What was pasted, or is an object already. */
export function readPasted(given: unknown): unknown {
  try {
    return typeof given === 'string' ? JSON.parse(given) : given
  } catch (error) {
    throw new Error(`粘贴的内容不是合法 JSON：${(error as Error).message}`)
  }
}
