/** What a parameter holds, in as much detail as helps a model. */
import { isRecord } from '../../shared/json'
import { ANYTHING, type Schema } from '../../system/declared-values'

/** More than this helps none, and everybody pays for it in each request. */
const MAX_SCHEMA_CHARS = 3000

const short = new WeakMap<Schema, Schema>()

/** Without its innermost parts, as long as it is too long. */
export function shortened(schema: Schema): Schema {
  let shorter = short.get(schema) ?? schema
  for (let depth = 6; depth > 1 && JSON.stringify(shorter).length > MAX_SCHEMA_CHARS; depth--) {
    shorter = upTo(schema, depth) as Schema
  }
  short.set(schema, shorter)
  return shorter
}

function upTo(node: unknown, depth: number): unknown {
  if (Array.isArray(node)) return node.map(each => upTo(each, depth))
  if (!isRecord(node)) return node
  const { properties, items, additionalProperties, description, ...rest } = node
  if (depth === 0)
    return {
      ...rest,
      ...(properties !== undefined && { properties: {} }),
      ...(items !== undefined && { items: ANYTHING }),
    }
  const members =
    isRecord(properties) && Object.entries(properties).map(([name, value]) => [name, upTo(value, depth - 1)])
  return {
    ...rest,
    ...(typeof description === 'string' && { description: description.slice(0, 200) }),
    ...(members && { properties: Object.fromEntries(members) }),
    ...(items !== undefined && { items: upTo(items, depth - 1) }),
    ...(isRecord(additionalProperties) && { additionalProperties: upTo(additionalProperties, depth - 1) }),
  }
}
