/** Reading what a model has decided. Asked for one JSON object, models add prose, fences and second thoughts. */
import { isRecord, parseJson } from '../../../shared/json'
import { trimmed } from '../../../system/util'

export type JsonObject = Record<string, unknown>

/** The object of the first fenced block, else of the whole text; of several, the last that can be read. */
export function extractJsonObject(text: string | null | undefined): JsonObject | null {
  const whole = text ?? ''
  const [block = '', fenced = ''] = /```(?:json)?([\s\S]*?)```/i.exec(whole) ?? []
  const objects = objectsIn(whole)
  // A fence within an object is part of a document, and its braces are those of quoted code.
  const isQuoted = objects.some(({ span }) => span.includes(block))
  return [...objects, ...(isQuoted ? [] : objectsIn(fenced))].at(-1)?.value ?? null
}

const objectsIn = (text: string) =>
  outermostBraces(text).flatMap(span => {
    const value = parseJson(span)
    return isRecord(value) ? { span, value } : []
  })

/** Each stretch from an opening brace to the one that closes it. Braces inside strings don't count. */
function outermostBraces(text: string): string[] {
  const spans: string[] = []
  let [depth, start, inString] = [0, 0, false]
  for (let index = 0; index < text.length; index++) {
    const character = text[index]
    if (character === '"') inString = !inString
    else if (inString) index += character === '\\' ? 1 : 0
    else if (character === '{' && depth++ === 0) start = index
    else if (character === '}' && depth > 0 && --depth === 0) spans.push(text.slice(start, index + 1))
  }
  return spans
}

/** The texts of a list that aren't empty; nothing for what is no list. */
export const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.map(textOf).filter(Boolean) : [])

/** Where a text was asked for, a model may put an object. The user can still read that. */
export const textOf = (value: unknown): string => (isRecord(value) ? JSON.stringify(value) : trimmed(value))
