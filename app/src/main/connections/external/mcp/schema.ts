/** Makes what a server says about its tools acceptable to the providers of chat models. */
import { fieldsOf, isRecord, listIn } from '../../../../shared/json'
import { choiceIn, type Words } from '../../../../system/choices'
import { ANYTHING, type Schema } from '../../../../system/declared-values'

const DROPPED = ['$schema', '$id', '$comment', 'examples', 'title', 'definitions', '$defs', 'nullable']
const ALTERNATIVES = ['anyOf', 'oneOf', 'allOf']
const WALKED = ['items', 'additionalProperties', ...ALTERNATIVES]
const MAX_DEPTH = 12
/** Nobody fills in more by hand, and to write all of it out takes seconds. */
const MAX_DEPTH_IN_DOCUMENT = 6

/** What stands below these is no schema of a parameter, whatever it looks like. */
const UNREAD = ['enum', 'const', 'default', 'examples', 'definitions', '$defs']

/** A few definitions that each use the next one twice would be written out to millions. */
const MAX_REFERENCES = 500

/** A plug-in's name as a part of the names of its functions. */
export const sanitize = (text = ''): string =>
  text
    .replace(/\W/g, '_')
    .replace(/^_+|(?<!_)_+$/g, '')
    .slice(0, 24) || 'plugin'

export function sanitizeSchema(schema: unknown): Schema {
  const root = fieldsOf(schema)
  return withoutAlternatives(clean(writeOutReferences(root, root, MAX_DEPTH)) as Schema)
}

/** The same for a part of a long document, whose references lead into that document. */
export const partSchema = (document: unknown, part: unknown): Schema =>
  clean(writeOutReferences(fieldsOf(document), fieldsOf(part), MAX_DEPTH_IN_DOCUMENT)) as Schema

/** The arguments of a function are one record everywhere: what alternatives hold stands side by side. */
function withoutAlternatives(schema: Schema): Schema {
  const { anyOf, oneOf, allOf, enum: _values, not: _not, ...own } = schema
  const parts = [anyOf, oneOf, allOf].flatMap(listIn).map(fieldsOf)
  if (parts.length === 0) return { ...own, type: 'object', properties: fieldsOf(own.properties) }
  const properties = Object.assign({}, ...[...parts, own].map(part => fieldsOf(part.properties)))
  const required = [own, ...listIn(allOf).map(fieldsOf)].flatMap(part => listIn(part.required))
  return { ...own, type: 'object', properties, ...(required.length > 0 && { required }) }
}

/** Names that a schema demands, though null will do. Models are free to leave them out, so they are sent as null. */
export const filledWithNull = (given: unknown, cleaned: Schema): string[] =>
  listIn(fieldsOf(given).required)
    .map(String)
    .filter(name => Object.hasOwn(fieldsOf(cleaned.properties), name) && !listIn(cleaned.required).includes(name))

const takesNull = ({ type, nullable, enum: values, anyOf, oneOf }: Schema): boolean =>
  nullable === true ||
  [type, values].some(each => Array.isArray(each) && (each.includes('null') || each.includes(null))) ||
  [anyOf, oneOf].flatMap(listIn).some(each => fieldsOf(each).type === 'null')

/** What may also be null is declared as the value itself: models leave out what they don't know. */
export function withoutNull(schema: Schema): Schema {
  const plain = withoutNullType(schema)
  for (const key of ALTERNATIVES) {
    const values = listIn(plain[key]).filter(each => fieldsOf(each).type !== 'null')
    const [only] = values
    if (values.length === 1 && isRecord(only)) {
      const { [key]: _, ...beside } = plain
      return withoutNull({ ...only, ...beside })
    }
    if (values.length > 0) plain[key] = values
  }
  return plain
}

function withoutNullType(schema: Schema): Schema {
  const plain = { ...schema }
  if (Array.isArray(plain.enum)) plain.enum = plain.enum.filter(value => value !== null)
  if (!Array.isArray(plain.type)) return plain
  const types = plain.type.filter(type => type !== 'null')
  // .NET declares a number so that may come as a text.
  const number = plain.pattern && types.find(type => type === 'integer' || type === 'number')
  if (number) delete plain.pattern
  return { ...plain, type: number || (types.length > 1 ? types : (types[0] ?? 'null')) }
}

const mapValues = (record: Schema, change: (value: unknown, key: string) => unknown): Schema =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value, key)]))

/** What a type is called by documents that somebody has written, by Java, and by models. */
const TYPES: Words<string> = {
  string: 'str|text|char|date|datetime|file|文本|字符串|文字',
  integer: 'int|long|short|int32|int64|bigint|整数',
  number: 'num|float|double|decimal|bigdecimal|数字|数值|小数',
  boolean: 'bool|布尔|布尔值|是否',
  array: 'list|set|数组|列表',
  object: 'map|dict|json|对象',
  null: '',
}

export const typeMeant = (given: unknown): string | undefined =>
  typeof given === 'string' && Object.hasOwn(TYPES, given) ? given : choiceIn(given, TYPES)

const VALUES = {
  number: /^(?:multipleOf|(?:exclusive)?(?:min|max)imum|(?:min|max)(?:Length|Items|Properties))$/i,
  boolean: /^(?:uniqueItems|deprecated|readOnly|writeOnly)$/,
  string: /^(?:description|format|pattern)$/,
  array: /^(?:required|enum)$/,
  object: /^properties$/,
}

/** For one word whose value is of another type, providers refuse the whole request. Older drafts had some that are now. */
export function inOrder(schema: Schema): Schema {
  const isRight = ([key, value]: [string, unknown]) => {
    const kind = Array.isArray(value) ? 'array' : value === null ? 'null' : typeof value
    return Object.entries(VALUES).every(([wanted, keys]) => kind === wanted || !keys.test(key))
  }
  const type = [schema.type].flat().flatMap(each => typeMeant(each) ?? [])
  const { type: _, ...rest } = Object.fromEntries(Object.entries(schema).filter(isRight))
  return type.length > 0 ? { ...rest, type: type.length > 1 ? type : type[0] } : rest
}

function clean(node: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return node
  const deeper = (child: unknown) => clean(child, depth + 1)
  if (Array.isArray(node)) return node.map(deeper)
  if (!isRecord(node)) return node

  const plain = inOrder(withoutNull(node))
  const schema = mapValues(plain, (value, key) => {
    if (key === 'properties') return mapValues(fieldsOf(value), property => deeper(fieldsOf(property)))
    return WALKED.includes(key) ? deeper(value) : value
  })
  for (const key of DROPPED) delete schema[key]
  if (Array.isArray(schema.required)) {
    const properties = fieldsOf(plain.properties)
    schema.required = schema.required.filter(name => !takesNull(fieldsOf(properties[name])))
  }
  if (ALTERNATIVES.some(key => schema[key])) return besideAlternatives(schema)
  schema.type ??= schema.properties ? 'object' : typeOfValues(schema)
  // Its values leave as they are given: a wrong type here would change them.
  if (schema.type === undefined) {
    const { type: _, ...said } = schema
    return { ...said, ...ANYTHING }
  }
  if (schema.type === 'object') schema.properties ??= {}
  else delete schema.properties
  if (schema.type === 'array')
    schema.items =
      listIn(schema.items).length > 0 ? { anyOf: schema.items } : isRecord(schema.items) ? schema.items : ANYTHING
  return schema
}

/** Some providers take no type beside alternatives, and a record that has its own fields needs none. */
function besideAlternatives({ type, ...schema }: Schema): Schema {
  if (type === 'object' || schema.properties || schema.allOf) return withoutAlternatives(schema)
  if (!type) return schema
  const typed = (part: unknown) => ({ type, ...fieldsOf(part) })
  return mapValues(schema, (value, key) => (ALTERNATIVES.includes(key) ? listIn(value).map(typed) : value))
}

function typeOfValues(schema: Schema): string | string[] | undefined {
  const values = Array.isArray(schema.enum) ? schema.enum : 'const' in schema ? [schema.const] : []
  const typeOf = (value: unknown) => (value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value)
  const types = [...new Set(values.map(typeOf))]
  return types.length > 1 ? types : types[0]
}

/** A reference that leads back into itself, or nowhere, becomes a plain object. */
function writeOutReferences(root: Schema, part: Schema, maxDepth: number): unknown {
  let left = MAX_REFERENCES
  const writeOut = (node: unknown, around: readonly unknown[]): unknown => {
    const inner = (child: unknown) => writeOut(child, [...around, node])
    if (Array.isArray(node)) return node.map(inner)
    if (!isRecord(node)) return node
    const schema = mapValues(node, (value, key) => {
      if (key === 'properties' && isRecord(value)) return mapValues(value, inner)
      return UNREAD.includes(key) ? value : inner(value)
    })
    const { $ref, ...beside } = schema
    if (typeof $ref !== 'string' || !$ref.startsWith('#')) return schema
    const target = follow(root, $ref)
    const canFollow =
      around.length < maxDepth && isRecord(target) && target !== node && !around.includes(target) && left-- > 0
    return { ...(canFollow ? (inner(target) as Schema) : { type: 'object' }), ...beside }
  }
  return writeOut(part, [])
}

/** What a reference into the same document points to. */
export function follow(root: Schema, reference: string): unknown {
  try {
    const steps = decodeURIComponent(reference).split('/').slice(1)
    return steps.reduce<unknown>(
      (node, step) => (node as Schema)[step.replaceAll('~1', '/').replaceAll('~0', '~')],
      root,
    )
  } catch {
    return undefined
  }
}
