/** Makes what a server says about its tools acceptable to the providers of chat models. */
import { fieldsOf, isRecord } from '../../../../shared/json'

export type Schema = Record<string, unknown>

const DROPPED = ['$schema', '$id', '$comment', 'examples', 'title', 'definitions', '$defs']
const ALTERNATIVES = ['anyOf', 'oneOf', 'allOf']
const WALKED = ['items', 'additionalProperties', ...ALTERNATIVES]
const MAX_DEPTH = 12

/** What stands below these is no schema of a parameter, whatever it looks like. */
const UNREAD = ['enum', 'const', 'default', 'examples', 'definitions', '$defs']

/** A few definitions that each use the next one twice would be written out to millions. */
const MAX_REFERENCES = 500

/** A plug-in's name as a part of the names of its functions. */
export const sanitize = (text = ''): string =>
  text
    .replace(/\W/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, 24) || 'plugin'

export function sanitizeSchema(schema: unknown): Schema {
  const root = fieldsOf(schema)
  return clean(writeOutReferences(root), 0) as Schema
}

const mapValues = (record: Schema, change: (value: unknown, key: string) => unknown): Schema =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value, key)]))

function clean(node: unknown, depth: number): unknown {
  if (depth > MAX_DEPTH) return node
  const deeper = (child: unknown) => clean(child, depth + 1)
  if (Array.isArray(node)) return node.map(deeper)
  if (!isRecord(node)) return node

  const schema = mapValues(node, (value, key) => {
    if (key === 'properties' && isRecord(value)) return mapValues(value, deeper)
    return WALKED.includes(key) ? deeper(value) : value
  })
  for (const key of DROPPED) delete schema[key]
  if (!schema.type && !ALTERNATIVES.some(key => schema[key])) schema.type = typeOfValues(schema)
  if (schema.type === 'object') schema.properties ??= {}
  else delete schema.properties
  return schema
}

function typeOfValues(schema: Schema): string | string[] {
  const values = Array.isArray(schema.enum) ? schema.enum : 'const' in schema ? [schema.const] : []
  const typeOf = (value: unknown) => (value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value)
  const types = [...new Set(values.map(typeOf))]
  return types.length > 1 ? types : (types[0] ?? 'object')
}

/** A reference that leads back into itself, or nowhere, becomes a plain object. */
function writeOutReferences(root: Schema): unknown {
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
    const canFollow = isRecord(target) && target !== node && !around.includes(target) && left-- > 0
    return { ...(canFollow ? (inner(target) as Schema) : { type: 'object' }), ...beside }
  }
  return writeOut(root, [])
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
