/** Reading what a model has decided. Asked for one JSON object, models add prose, fences and second thoughts. */
import { isRecord, parseJson } from '../../../shared/json'
import { JSON_FENCE, outermostBraces } from '../../../system/model-replies'
import { trimmed } from '../../../system/util'

export type JsonObject = Record<string, unknown>

/** The object of the first fenced block, else of the whole text; of several, the last that can be read. */
export function extractJsonObject(text: string | null | undefined): JsonObject | null {
  const whole = text ?? ''
  const [block = '', fenced = ''] = JSON_FENCE.exec(whole) ?? []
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

/** The texts of a list that aren't empty; nothing for what is no list. */
export const textsOf = (list: unknown): string[] => (Array.isArray(list) ? list.map(textOf).filter(Boolean) : [])

/** Where a text was asked for, a model may put an object. The user can still read that. */
export const textOf = (value: unknown): string => (isRecord(value) ? JSON.stringify(value) : trimmed(value))
