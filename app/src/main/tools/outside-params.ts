/** Parameters as others declare them, turned into a tool's own. */
import { fieldsOf, listIn } from '../../shared/json'
import { PARAMS_MAX, type ParamType, type ToolParam } from '../../shared/tools'
import { asText } from '../../system/util'

const NAME_MAX = 40

/** Of several types the first counts. */
export function normalizeType(type: unknown): ParamType {
  const word = asText(Array.isArray(type) ? type[0] : type).toLowerCase()
  if (['integer', 'number', 'float', 'double'].includes(word)) return 'number'
  if (['boolean', 'bool'].includes(word)) return 'boolean'
  if (['object', 'map'].includes(word)) return 'object'
  return word === 'array' ? 'array' : 'string'
}

export function sanitizeParamName(raw: string, position: number): string {
  const name = raw.replace(/[\W_]+/g, '_').slice(0, NAME_MAX) || `p${position + 1}`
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

export function schemaToParams(schema: unknown): ToolParam[] {
  const { properties, required } = fieldsOf(schema)
  const params: ToolParam[] = []
  for (const [key, value] of Object.entries(fieldsOf(properties)).slice(0, PARAMS_MAX)) {
    const property = fieldsOf(value)
    params.push({
      name: freeParamName(key, params),
      orig: key,
      type: normalizeType(property.type),
      desc: asText(property.description || property.title).slice(0, 120),
      required: listIn(required).map(String).includes(key),
      default: property.default ?? '',
      options: listIn(property.enum).slice(0, 50).map(String),
    })
  }
  return params
}

/** What was pasted, or is an object already. */
export function readPasted(given: unknown): unknown {
  try {
    return typeof given === 'string' ? JSON.parse(given) : given
  } catch (error) {
    throw new Error(`粘贴的内容不是合法 JSON：${(error as Error).message}`)
  }
}
