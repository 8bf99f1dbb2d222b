/** What a schema demands of values. A call that lacks some of it doesn't leave, whatever its service would make of it. */
import { fieldsOf, isRecord, listIn } from '../shared/json'
import type { Schema } from './declared-values'

/** The empty text is one like any other, but it is no date and none of a choice. */
export const isEmptyFor = (value: unknown, declared: unknown): boolean => {
  const { type, enum: choices, format } = fieldsOf(declared)
  const takesAnyText = (!type || [type].flat().includes('string')) && listIn(choices).length === 0 && !format
  return (value ?? null) === null || (!takesAnyText && typeof value === 'string' && value.trim() === '')
}

/** Fails with the names of what is missing, also inside of records and lists. What has a usual value gets that. */
export function withDemanded(schema: Schema, values: Schema): Schema {
  const missing: string[] = []
  const whole = completed(values, schema, '', missing)
  refuseWithout(missing)
  return fieldsOf(whole)
}

const nameIn = (path: string, name: string): string => (path ? `${path}.${name}` : name)

function completed(value: unknown, declared: unknown, path: string, missing: string[]): unknown {
  const { items, properties, required } = fieldsOf(declared)
  if (Array.isArray(value)) return value.map((item, index) => completed(item, items, `${path}[${index}]`, missing))
  if (!isRecord(value) || !isRecord(properties)) return value
  const members = { ...value }
  for (const name of listIn(required).map(String)) {
    const part = properties[name]
    // What isn't described, or is only read, nobody can send.
    if (!isRecord(part) || part.readOnly === true || !isEmptyFor(members[name], part)) continue
    if (part.default === undefined) missing.push(nameIn(path, name))
    else members[name] = part.default
  }
  const inner = Object.entries(members).map(([name, member]) => [
    name,
    completed(member, properties[name], nameIn(path, name), missing),
  ])
  return Object.fromEntries(inner)
}

export function refuseWithout(missing: readonly string[]): void {
  if (missing.length > 0) throw new Error(`缺少必填参数：${missing.join('、')}。这次调用没有发出`)
}
