/**
 * What a service's description says beyond names and types: which values a parameter takes, and what an operation
 * answers. It is kept as it was imported. The window shows it, calls are held against it, and the planner of flows goes
 * by it. What was imported by earlier versions has less of it.
 */
import { fieldsOf, isRecord, listIn, textOrJson } from './json'
import type { HttpBinding, ToolParam } from './tools'

type Schema = Record<string, unknown>

/** So many values are kept of a list. One that is so long may have had more. */
const OPTIONS_MAX = 50

/** Of a list, those of its items. */
export const optionsIn = (schema: Schema): string[] =>
  listIn(schema.enum ?? fieldsOf(schema.items).enum)
    .filter(value => typeof value !== 'object')
    .slice(0, OPTIONS_MAX)
    .map(String)

type Limited = Pick<ToolParam, 'options' | 'schema'>

/** Whether a parameter takes nothing else. */
export const isChoice = ({ options = [] }: Limited): boolean => options.length > 0 && options.length < OPTIONS_MAX

export const formatOf = ({ schema }: Pick<ToolParam, 'schema'>): string =>
  schema?.type === 'string' ? textOrJson(schema.format) : ''

export const isDate = (param: Pick<ToolParam, 'schema'>): boolean => /^date(?:-time)?$/.test(formatOf(param))

/** Some descriptions are wrong or old, and their readers know better. */
export const withoutLimits = <Param extends Limited>({ schema, ...param }: Param) => {
  const { format: _format, enum: _values, items, ...rest } = schema ?? {}
  const { enum: _itemValues, ...item } = fieldsOf(items)
  return { ...param, options: [], ...(schema && { schema: { ...rest, ...(isRecord(items) && { items: item }) } }) }
}

/** Below it, as somebody has written who takes only a part of each answer as the result. */
function partAt(schema: Schema, path: string): Schema | undefined {
  let part: Schema | undefined = schema
  for (const name of path.split(/[.[\]]+/).flatMap(piece => piece.trim() || [])) {
    const { properties, items }: Schema = part
    const fields = fieldsOf(properties)
    const isItem = /^\d+$/.test(name)
    // An answer with a list in it may be taken for that list.
    const lists = Object.values(fields).flatMap(field => fieldsOf(field).items ?? [])
    const inner: unknown = isItem ? (items ?? (lists.length === 1 && lists[0])) : fields[name]
    // Of what isn't described nobody knows.
    if (!isRecord(inner)) return !isItem && (isRecord(items) || Object.keys(fields).length > 0) ? undefined : {}
    part = inner
  }
  return part
}

type Answering = Pick<HttpBinding, 'answer' | 'resultPath'>

/** Whether a field may be in a result. Nothing where that isn't described. */
export function mayAnswer({ answer = {}, resultPath }: Answering, path: string): boolean | undefined {
  const field = partAt(partAt(answer, resultPath) ?? {}, path.replace(/(?:^|\.)length$/, ''))
  return field ? Object.keys(field).length > 0 || undefined : false
}

const ANSWER_CHARS = 600

/** The fields of a result, such as "{ orders: [{ id, amount (yuan), status (pending/shipped) }] }". */
export function answerText({ answer, resultPath }: Answering): string {
  const result = answer && partAt(answer, resultPath)
  if (!result) return ''
  // Of a long one the remarks go first, and then what stands deepest.
  const texts = [
    [6, 60],
    [6, 0],
    [3, 0],
    [2, 0],
  ].map(([depth = 0, remark = 0]) => fieldsText(result, depth, remark))
  const fitting = texts.find(text => text.length <= ANSWER_CHARS)
  return fitting ?? `${texts.at(-1)!.slice(0, ANSWER_CHARS)}…`
}

/** `remark` is how much of each field's description is told. */
function fieldsText({ properties, items }: Schema, depth: number, remark: number): string {
  if (depth === 0) return ''
  if (isRecord(items)) return `[${fieldsText(items, depth, remark)}]`
  const members = Object.entries(fieldsOf(properties)).map(([name, value]) => {
    const member = fieldsOf(value)
    const inner = fieldsText(member, depth - 1, remark)
    const said = textOrJson(member.description).replace(/\s+/g, ' ').slice(0, remark)
    const notes = [said, optionsIn(member).join('/')].filter(Boolean).join(', ')
    return `${name}${inner && `: ${inner}`}${notes && ` (${notes})`}`
  })
  return members.length > 0 ? `{ ${members.join(', ')} }` : ''
}
