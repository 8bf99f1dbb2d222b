/** What the user asks of a step: the request, what the step before has answered, and the texts of the attachments. */
import { estimateTokens } from '../../../system/util'
import { truncateToBudget, withoutMiddle } from '../../model-loop/cut-texts'
import type { AttachedText } from './attached-texts'

/** Ends a text that is longer than the model's window allows. */
export const CUT_NOTE = '（附件/输入内容过长已按上下文窗口截断；长文档建议放入本地知识库后使用知识库检索获取完整内容）'

interface UserPart<Attachment> {
  request: string
  /** The request's end matters as much as its beginning. */
  cutMiddle?: boolean
  /** Empty in a round's first step. */
  previousOutput: string
  attachments: readonly Attachment[]
}

interface ComposedPart<Attachment> {
  text: string
  /** In tokens, of all that it is made of, whole. */
  wanted: number
  isCut: boolean
  /** The attachments of which only the beginning is there. */
  cut: Attachment[]
}

export function composeUserPart<Attachment extends Pick<AttachedText, 'text' | 'cutNote'>>(
  { request, cutMiddle, previousOutput, attachments }: UserPart<Attachment>,
  budget: number,
): ComposedPart<Attachment> {
  const previous = previousOutput && `【上一步的执行结果】\n${previousOutput}`
  const sizes = attachments.map(({ text }) => estimateTokens(text))
  const attached = sizes.reduce((sum, size) => sum + size, 0)
  const wanted = [estimateTokens(request), estimateTokens(previous), attached] as const
  const [forRequest = 0, forPrevious = 0, forAttachments = 0] = fairShares(wanted, budget)
  // One long attachment must not hide that there are others.
  const shares = fairShares(sizes, forAttachments)
  const isCutAt = (index: number) => shares[index]! < sizes[index]!
  const parts = [
    (cutMiddle ? withoutMiddle : truncateToBudget)(request, forRequest),
    // What a step hands on has its conclusions at the end.
    withoutMiddle(previous, forPrevious),
    ...attachments.map(({ text, cutNote }, index) =>
      truncateToBudget(text, shares[index]! - (isCutAt(index) ? estimateTokens(cutNote) : 0), cutNote),
    ),
  ]
  const all = wanted.reduce((sum, size) => sum + size, 0)
  const text = parts.filter(part => part !== '').join('\n\n')
  const cut = attachments.filter((_attachment, index) => isCutAt(index))
  // An attachment that was cut says itself how to read on.
  const isMoreCut = forRequest < wanted[0] || forPrevious < wanted[1]
  return { text: isMoreCut ? `${text}\n${CUT_NOTE}` : text, wanted: all, isCut: all > budget, cut }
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
