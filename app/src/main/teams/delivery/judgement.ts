/**
 * How the project manager judges a round's result. Its verdict is read from its reply, and asked for once more where that
 * isn't clear or may speak against the result without saying so. What stays unclear is no success.
 */
import { type AskModel, type Choice, choiceIn, clearChoice, givenFor, isBare, wordsFor } from '../../../system/choices'
import { inWords, type JsonObject, readObject, textsIn } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { documentIn } from '../../documents/answered-text'
import { holdsAllOf, isLineOf } from '../../documents/revision/shared-lines'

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

/** What a review that calls all delivered can't say as well. */
const MISSES =
  /(?:[尚还]未|没有?|未能?)(?:写|编写|完成|交|提供|包含|达到|达标|通过)|(?<![无不没未补有在或])缺(?!陷|勤)|不(?:完整|达标|合格|一致)|\b(?:is|are) missing\b|\bincomplete\b|\bnot (?:yet )?(?:done|complete|included|written|finished|delivered)\b/i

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
  const isMeant = (verdict: string, said: string) =>
    verdict !== 'delivered' || (isBare(said, VERDICT.words) && !isOpen && !MISSES.test(summary))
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
  /** Empty where the reply has no document with all of what was to be merged. */
  document: string
  /** What it says of the result. */
  review: string
}

/** The members' own texts are safer than an answer in plain words. What that says beside them is its review. */
export function mergedIn(reply: string, texts: readonly string[]): MergeReply {
  const { fields } = reviewIn(reply)
  if (fields) {
    const written = inWords(fields.mergedDoc)
    const document = documentIn(written).trim()
    // A member's last line may be a courtesy.
    return { document: holdsAllOf(texts, document) ? document : written, review: reply }
  }
  const isMerged = !MEMBER_OF_REVIEW.test(reply) && holdsAllOf(texts, reply)
  const isOwn = (line: string) => texts.some(text => isLineOf(text, line))
  const said = isMerged
    ? documentIn(reply)
        .split('\n')
        .filter(line => !isOwn(line))
    : [reply]
  return { document: '', review: said.join('\n').trim() }
}
