/** What the store has kept only the beginning of, since it was too long. */
import type { FlowNode } from '../../../shared/flows'
import { isRecord } from '../../../shared/json'

export interface CutText {
  label: string
  kept: number
}

/** No limit is lower: whatever is shorter was changed for another reason. */
const LOWEST_LIMIT = 40

export const cutTexts = (sent: readonly FlowNode[], stored: readonly FlowNode[]): CutText[] =>
  sent.flatMap((node, index) => lengthsKept(node, stored[index]).map(kept => ({ label: node.label, kept })))

function lengthsKept(sent: unknown, stored: unknown): number[] {
  if (typeof sent === 'string' && typeof stored === 'string') {
    const isCut =
      stored.length >= LOWEST_LIMIT && sent.trim().length > stored.length && sent.trim().startsWith(stored.trim())
    return isCut ? [stored.length] : []
  }
  const parts = Array.isArray(sent) || isRecord(sent) ? Object.entries(sent) : []
  return parts.flatMap(([name, part]) => lengthsKept(part, Object(stored)[name]))
}
