/**
 * How the project manager judges a round's result. Its verdict is read from its reply, and asked for once more where that
 * isn't clear or may speak against the result without saying so. What stays unclear is no success.
 */
import { type Choice, choiceIn, clearChoice, givenFor, wordsFor } from '../../../system/choices'
import { inWords, type JsonObject, readObject, textsIn } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { holdsAllOf } from '../../documents/revision/shared-lines'

const VERDICT: Choice<'delivered' | 'partial' | 'failed'> = {
  field: 'verdict|结论|复核结论|result|status',
  words: {
    delivered:
      '全部达标|达标|已达标|完成|已完成|全部完成|交付完成|已交付|可以交付|合格|通过|是|complete|completed|done|passed|pass|yes|true|ok',
    partial:
      '部分完成|部分达标|部分交付|部分合格|基本完成|基本达标|基本合格|partially delivered|partially complete|partly done|mostly complete|incomplete|needs revision',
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
  askBack: (part: string) => (question: string) => Promise<string>,
  { isCut: isBroken = false } = {},
): Promise<Judgement> {
  const { fields, isCut } = reviewIn(reply)
  const { mergedDoc: _, ...review } = fields ?? {}
  const summary = fields ? wordsFor(review, 'summary') : truncate(reply, 1500)
  const judged = (verdict: Judgement['verdict'], remark = ''): Judgement => ({
    ...(verdict && { verdict }),
    fields,
    summary: remark ? `${summary}\n（${remark}）` : summary,
  })
  // Nobody can say now what it would have come to.
  if (isCut || isBroken)
    return judged(choiceIn(givenFor(review, VERDICT), VERDICT.words) ?? 'partial', '项目经理没有写完复核意见')
  const isDoubtful = !fields || textsIn(review.openItems).length > 0 || MAY_OBJECT.test(summary)
  const ask = askBack(fields ? JSON.stringify(review) : reply)
  const { word, isUnclear } = await clearChoice(fields, VERDICT, ask, {
    isDoubtful,
    // "达标（第三章除外）"
    isMeant: (verdict, given) => verdict !== 'delivered' || !MAY_OBJECT.test(given),
  })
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

/** The document that a merge has brought. An answer in plain words is one if it holds all of what was to be merged. */
export function mergedIn(reply: string, texts: readonly string[]): string {
  const { fields } = reviewIn(reply)
  if (fields) return inWords(fields.mergedDoc)
  // A review that can't be read is no document, however long it has become.
  return MEMBER_OF_REVIEW.test(reply) || !holdsAllOf(texts, reply) ? '' : reply
}
