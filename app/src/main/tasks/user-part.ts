/** What the user asks of a step: the request, what the step before has answered, and the texts of the attachments. */
import { estimateTokens } from '../../system/util'
import { truncateToBudget } from '../model-loop/budget'

/** Ends a text that is longer than the model's window allows. */
export const CUT_NOTE = '（附件/输入内容过长已按上下文窗口截断；长文档建议放入本地知识库后使用知识库检索获取完整内容）'

interface UserPart {
  request: string
  /** The request's end matters as much as its beginning. */
  cutMiddle?: boolean
  /** Empty in a round's first step. */
  previousOutput: string
  attachments: readonly string[]
}

export function composeUserPart(
  { request, cutMiddle, previousOutput, attachments }: UserPart,
  budget: number,
): { text: string; isCut: boolean } {
  const previous = previousOutput && `【上一步的执行结果】\n${previousOutput}`
  const sizes = attachments.map(estimateTokens)
  const attached = sizes.reduce((sum, size) => sum + size, 0)
  const wanted = [estimateTokens(request), estimateTokens(previous), attached]
  const [forRequest = 0, forPrevious = 0, forAttachments = 0] = fairShares(wanted, budget)
  // One long attachment must not hide that there are others.
  const shares = fairShares(sizes, forAttachments)
  const parts = [
    (cutMiddle ? withoutMiddle : truncateToBudget)(request, forRequest),
    truncateToBudget(previous, forPrevious),
    ...attachments.map((text, index) => truncateToBudget(text, shares[index] ?? 0)),
  ]
  const isCut = wanted.reduce((sum, size) => sum + size, 0) > budget
  const text = parts.filter(part => part !== '').join('\n\n')
  return { text: isCut ? `${text}\n${CUT_NOTE}` : text, isCut }
}

function withoutMiddle(text: string, budget: number): string {
  let kept = text
  // No character weighs less than a quarter of a token.
  for (let chars = Math.min(text.length, 4 * budget); estimateTokens(kept) > budget && chars > 500; ) {
    chars = Math.floor(0.95 * chars)
    const head = Math.floor(0.6 * chars)
    kept = `${text.slice(0, head)}\n…（内容过长，中间部分已省略）…\n${text.slice(head - chars)}`.toWellFormed()
  }
  return kept
}

/** What a small text leaves over goes to the larger ones. */
export function fairShares(sizes: readonly number[], budget: number): number[] {
  const shares = sizes.map(() => 0)
  const smallestFirst = sizes.map((size, index) => ({ size, index })).sort((a, b) => a.size - b.size)
  let left = budget
  for (const [place, { size, index }] of smallestFirst.entries()) {
    const share = Math.min(size, Math.floor(left / (sizes.length - place)))
    shares[index] = share
    left -= share
  }
  return shares
}
