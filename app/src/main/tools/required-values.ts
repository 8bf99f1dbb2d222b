/**
 * A call without something that it needs doesn't leave: a deletion without its number may well delete everything, and what
 * a service makes of half an order nobody knows.
 */
import { fieldsOf, isRecord, listIn } from '../../shared/json'
import {
  type HttpBinding,
  outsideName,
  type ParamPlace,
  type ToolParam,
  type ToolRecord,
  type ToolValues,
} from '../../shared/tools'
import type { Schema } from '../../system/declared-values'

/** Where a value goes of which no document has said it. */
export function usualPlace({ path, method, bodyType }: HttpBinding, names: readonly string[]): ParamPlace {
  if (names.some(name => path.includes(`{${name}}`))) return 'path'
  const takesBody = bodyType === undefined ? method !== 'GET' && method !== 'DELETE' : bodyType || method === 'POST'
  return takesBody ? 'field' : 'query'
}

/** The empty text is one like any other, but it is no date and none of a choice. */
export const isEmptyFor = (value: unknown, declared: unknown): boolean => {
  const { type, enum: choices, format } = fieldsOf(declared)
  const takesAnyText = (!type || [type].flat().includes('string')) && listIn(choices).length === 0 && !format
  return (value ?? null) === null || (!takesAnyText && typeof value === 'string' && value.trim() === '')
}

/** Whether nothing of it would stand in an address. */
function saysNothing(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() === ''
  if (typeof value !== 'object' || value === null || JSON.isRawJSON(value)) return (value ?? null) === null
  return Object.values(value).every(saysNothing)
}

type Called = Pick<ToolRecord, 'params'> & Partial<Pick<ToolRecord, 'runtime' | 'http'>>

/** The values of a call, with the usual one of what it lacks. Fails with the names of what is still missing. */
export function withRequired({ params, runtime, http }: Called, schema: Schema, given: ToolValues): ToolValues {
  const values = { ...given }
  const isMissing = (param: ToolParam) => {
    const value = values[param.name]
    const place =
      runtime === 'http' && http ? (param.place ?? usualPlace(http, [param.name, outsideName(param)])) : 'body'
    if (place !== 'body' && place !== 'field') return saysNothing(value)
    return isEmptyFor(value, fieldsOf(schema.properties)[param.name]) || (param.isFile === true && saysNothing(value))
  }
  const missing = params.filter(param => {
    const { name, required, default: usual = '' } = param
    if (!required || !isMissing(param)) return false
    if (usual !== '') values[name] = usual
    return isMissing(param)
  })
  refuseWithout(missing.map(({ name, orig = name }) => (orig === name ? name : `${name}（${orig}）`)))
  return values
}

/** The same for what lies inside of records and lists. */
export function withRequiredInside(schema: Schema, values: ToolValues): ToolValues {
  const missing: string[] = []
  const properties = fieldsOf(schema.properties)
  const whole = Object.entries(values).map(([name, value]) => [name, completed(value, properties[name], name, missing)])
  refuseWithout(missing)
  return Object.fromEntries(whole)
}

function completed(value: unknown, declared: unknown, path: string, missing: string[]): unknown {
  const { items, properties, required } = fieldsOf(declared)
  if (Array.isArray(value)) return value.map((item, index) => completed(item, items, `${path}[${index}]`, missing))
  if (!isRecord(value) || !isRecord(properties)) return value
  const members = { ...value }
  for (const name of listIn(required).map(String)) {
    const part = properties[name]
    // What isn't described, or is only read, nobody can send.
    if (!isRecord(part) || part.readOnly === true || !isEmptyFor(members[name], part)) continue
    if (part.default === undefined) missing.push(`${path}.${name}`)
    else members[name] = part.default
  }
  const inner = Object.entries(members).map(([name, member]) => [
    name,
    completed(member, properties[name], `${path}.${name}`, missing),
  ])
  return Object.fromEntries(inner)
}

function refuseWithout(missing: readonly string[]): void {
  if (missing.length > 0) throw new Error(`缺少必填参数：${missing.join('、')}。这次调用没有发出`)
}
