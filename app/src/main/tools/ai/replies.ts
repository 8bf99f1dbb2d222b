/** Reading what a model wrote, which is seldom quite what it was asked for. */
import { compileFunction } from 'node:vm'
import { fieldsOf, isRecord, parseJson } from '../../../shared/json'
import type { ParamType, ToolParam } from '../../../shared/tools'
import { JSON_FENCE, outermostBraces } from '../../../system/model-replies'
import { asText, errorText, trimmed } from '../../../system/util'

/** The reply itself where it is one object; else the first object of its first fenced block, or of its text. */
export function extractJson(reply: string | null | undefined): Record<string, unknown> | null {
  const text = trimmed(reply)
  const whole = parseJson(text)
  if (isRecord(whole)) return whole
  const found = parseJson(firstObjectIn(JSON_FENCE.exec(text)?.[1] ?? text))
  return isRecord(found) ? found : null
}

/** Quotation marks in the prose before it don't count. */
const firstObjectIn = (text: string): string => outermostBraces(text.slice(text.indexOf('{')))[0] ?? ''

const TYPE_WORDS: [ParamType, string[]][] = [
  ['number', ['int', 'integer', 'long', 'float', 'double', 'num', 'number']],
  ['boolean', ['bool', 'boolean']],
  ['array', ['array', 'list']],
  ['object', ['object', 'dict', 'map', 'json']],
]

export const normType = (word: unknown): ParamType =>
  TYPE_WORDS.find(([, words]) => words.includes(asText(word).toLowerCase()))?.[0] ?? 'string'

export function normParamName(raw: unknown, index: number): string {
  const given = trimmed(raw)
  const name = (/[a-z][A-Z]/.test(given) ? given : given.toLowerCase()).replace(/[\W_]+/g, '_').replace(/^_|_$/g, '')
  return (/^[A-Za-z]/.test(name) ? name : `param${index + 1}`).slice(0, 40)
}

/** A model's table of parameters. `more` says what else an entry gets, or gets instead. */
export function readParams(
  given: unknown,
  more: (entry: Record<string, unknown>, name: string) => Partial<ToolParam>,
): ToolParam[] {
  const params = (Array.isArray(given) ? given.slice(0, 30) : []).map((value, index): ToolParam => {
    const entry = fieldsOf(value)
    const name = normParamName(entry.name || entry.param, index)
    const desc = trimmed(entry.desc || entry.description).slice(0, 120)
    return { name, type: normType(entry.type), required: Boolean(entry.required), desc, ...more(entry, name) }
  })
  return params.filter(({ name }, index) => params.findIndex(other => other.name === name) === index)
}

/** Empty for code that compiles. It is never run. */
export function syntaxErrorIn(code: string): string {
  try {
    compileFunction(code)
    return ''
  } catch (error) {
    return errorText(error)
  }
}
