/**
 * How the project manager judges a round's result. Its verdict is read from its reply, and asked for once more where that
 * isn't clear or may speak against the result without saying so. What stays unclear is no success.
 */
import { type AskModel, type Choice, choiceIn, clearChoice, givenFor, isBare, wordsFor } from '../../../system/choices'
import { inWords, type JsonObject, readObject, textsIn } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { documentIn } from '../../documents/answered-text'
import { lostIn } from '../../documents/revision/kept-chapters'
import { isLineOf } from '../../documents/revision/shared-lines'

const VERDICT: Choice<'delivered' | 'partial' | 'failed'> = {
  field: 'verdict|结论|复核结论|result|status',
  words: {
    delivered:
      '全部达标|达标|已达标|完成|已完成|全部完成|交付完成|已交付|全部交付|可以交付|合格|通过|符合要求|满足要求|成功|是|complete|completed|done|passed|pass|success|yes|true|ok',
    partial:
      '部分完成|部分达标|部分交付|部分合格|基本完成|基本达标|基本合格|不完整|partially delivered|partially complete|partly done|mostly complete|incomplete|needs revision',
    failed:
      '未达标|不达标|没有达标|未完成|没有完成|未交付|不能交付|不合格|未通过|不通过|失败|否|not delivered|not complete|not done|not passed|fail|no|false',
  },
}

/** Words that may speak against a result. Whether they do, only who has written them can say. */
const MAY_OBJECT =
  /[未没不无缺漏少错误差除]|需|应|建议|问题|\b(?:not?|but|miss\w*|lack\w*|incomplete|fail\w*|should|needs?|issues?|errors?|wrong)\b/i

export interface Judgement {
  /** Nothing where nothing speaks against the result. */
  verdict?: 'delivered' | 'partial' | 'failed'
  /** Nothing of a reply in plain words. */
  fields: JsonObject | null
  summary: string
}

/** Without any reply. */
export const NOT_JUDGED: Judgement = { fields: null, summary: '' }

/** `askBack` puts one more question about the part of the reply that it is given. */
export async function judgementIn(
  reply: string,
  askBack: (part: string) => AskModel,
  { isCut: isBroken = false } = {},
): Promise<Judgement> {
  const { fields, isCut } = reviewIn(reply)
  const { mergedDoc: _, ...review } = fields ?? {}
  const summary = fields ? wordsFor(review, 'summary|总结|交付总结|复核总结') : truncate(reply, 1500)
  const judged = (verdict: Judgement['verdict'], remark = ''): Judgement => ({
    ...(verdict && { verdict }),
    fields,
    summary: remark ? `${summary}\n（${remark}）` : summary,
  })
  const isOpen = textsIn(review.openItems).length > 0
  const isMeant = (verdict: string, said: string) => verdict !== 'delivered' || (isBare(said, VERDICT.words) && !isOpen)
  if (isCut || isBroken) {
    const given = givenFor(review, VERDICT)
    const verdict = choiceIn(given, VERDICT.words)
    // Before it has said what is open, nobody can know what it would have come to.
    const isKnown = verdict && isMeant(verdict, inWords(given)) && (verdict !== 'delivered' || 'openItems' in review)
    return judged(isKnown ? verdict : 'partial', '项目经理没有写完复核意见')
  }
  // A mere "达标。" is clear without any form.
  const given = fields ?? (isBare(reply, VERDICT.words) ? { verdict: reply } : null)
  const isDoubtful = !given || isOpen || MAY_OBJECT.test(summary)
  const ask = askBack(fields ? JSON.stringify(review) : reply)
  const { word, isUnclear } = await clearChoice(given, VERDICT, ask, { isDoubtful, isMeant })
  return isUnclear ? judged('partial', '项目经理没有说清是否达标，按部分完成处理') : judged(word)
}

const MEMBER_OF_REVIEW = /["“'](?:mergedDoc|verdict|summary)["”']\s*[:：]/

/** Of a review that breaks off, what was complete. A document may quote objects of its own, which are none. */
function reviewIn(reply: string): { fields: JsonObject | null; isCut: boolean } {
  const { object, cut } = readObject(reply, 'last')
  const fields = object ?? cut
  const isReview = MEMBER_OF_REVIEW.test(reply) || givenFor(fields, VERDICT) !== undefined
  return isReview ? { fields, isCut: cut !== null } : { fields: null, isCut: false }
}

interface MergeReply {
  /** Empty where the reply has none, or not all of it. */
  document: string
  /** It has begun one at least. What it says of that holds for nothing else. */
  isMerged: boolean
  /** What it says of the result. */
  review: string
}

/** Without what a manager says around the document that it has merged of the members' `texts`. */
export function mergedIn(reply: string, texts: readonly string[]): MergeReply {
  const isOwn = (line: string) => /\p{L}/u.test(line) && texts.some(text => isLineOf(text, line))
  const { fields } = reviewIn(reply)
  if (fields) {
    const written = inWords(fields.mergedDoc)
    // A member's last line may be a courtesy.
    const isCourteous = isOwn(written.trim().split('\n').at(-1)!)
    const isMerged = /["“]mergedDoc["”]\s*[:：]\s*["“]\s*[^"”\s]/.test(reply)
    return { document: isCourteous ? written : documentIn(written).trim(), isMerged, review: reply }
  }
  if (MEMBER_OF_REVIEW.test(reply) || lostIn(texts, reply).length > 0)
    return { document: '', isMerged: false, review: reply }
  const lines = reply.split('\n')
  const [start, end] = [lines.findIndex(isOwn), lines.findLastIndex(isOwn) + 1]
  const said = [...lines.slice(0, start), ...lines.slice(end)]
  return { document: lines.slice(start, end).join('\n'), isMerged: true, review: said.join('\n').trim() }
}
