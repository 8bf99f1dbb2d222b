/**
 * Whether an answer is a yes, as a person reads it. Models that were asked for one word add a full stop, a reason, a
 * label or a whole sentence, and some think first and decide at the end.
 */
import { withoutThoughts } from '../../system/model-replies'

const EMPTY = ['', ...'0 false no null undefined none 否 不 不通过 不符合 失败 不对 有问题 继续'.split(' ')]

/** Whether a text stands for no value. */
export const isEmptyWord = (text: string): boolean => EMPTY.includes(text.trim().toLowerCase())

const GOOD =
  '(?:合格|及格|过关|合规|合法|合理|通过|符合|达标|达到|满足|成立|正确|准确|可以|可行|同意|批准|认可|允许|推荐|建议|录用|适合|合适|匹配|' +
  '一致|支持|完整|完成|齐全|有效|存在|包含|包括|涉及|属于|相关|具备|需要?|必要|足够|确定|明确|清楚|签字|盖章|签署|是|对|行|好|能|够|会)'
const NOT =
  '(?:[并尚暂均都还仍也]|完全)?(?:不太|不够|不能|不予|不算|不完全|算不上|称不上|难以|不|未能|未|没能|没有?|无法|并非)'
// What may be anything stands at most once: repeated, it would be tried in every way.
const END =
  `(?:${GOOD}|审[核批查]|检[查验]|考核|修改|处理|补充)*` +
  '(?:[\\u4e00-\\u9fff]{0,8}(?:条件|要求|标准|规定|规范|约定|资格))?[了的过]?$'

const YES = new RegExp(`^${GOOD}${END}|^(?:yes|y|ok|okay|true|pass|passed|approved|correct|没有?问题|无问题|无误)$`)
const NO = new RegExp(
  `^${NOT}${GOOD}${END}|^(?:没有?|暂?无|非|否定|未发现|没有发现|未见|无效|无[需须法关].{0,8}|错误?|` +
    '(?:有|存在).{0,4}问题|拒绝|反对|驳回.{0,4}|淘汰|较?差|nope|n|n/a|not(?! only).{0,60}|non[- ]?compliant|' +
    'fail|failed|rejected|incorrect|wrong|invalid|unqualified|unacceptable)$',
)

/** The answer to whether there are any. "没有问题" is none: it says that all is well. */
const NONE =
  /^(?:暂|目前|均)?(?:没有|无|未发现|未见|不存在)(?:任何|明显|重大|相关|其他)*(?:风险|违规|异常|冲突|重复|遗漏|缺失|变化|差异|结果|记录|数据)$/

/** Nothing to be done may be good or bad news, so the rest of the answer counts first. */
const NOT_NEEDED = /^(?:不需要?|无需|无须|不必)/

/** The same where the sentence says what it is about. */
const ENDS_IN_NO = new RegExp(`${NOT}${GOOD}${END}|(?:拒绝|驳回|失败|淘汰)$`)
const ENDS_IN_YES = new RegExp(`${GOOD}${END}`)
/** What is lacking, or would be if something were done, is no yes. */
const IS_OPEN = /[缺漏后再若如]/
const REASON = /^(?:主要|具体)?(?:原因|理由|因为|由于|依据)/
const DENIES_A_NO = new RegExp(`(?:没有?|未发现|未见|不存在|不是|无)[^不未]{0,6}[不未]${GOOD}`)
const ENGLISH_NO =
  /\b(?:no|not)\W*$|\b(?:(?:is|are|was|were|do|does|did|has|have|can|could|should|would|will)(?: not|n['’]t)|cannot|fails|failed)\b/
const CONCLUSION = /结论|答案|回答|判断|判定|结果|意见|因此|所以|综上|conclusion|answer|verdict|result/

const MOST_CHARS_OF_A_VERDICT = 60

const SIGNS = /[。！!？?；;，,：:（）()\n—–]|\.(?!\d)| - |(?<=\p{Script=Han})\s+/u

/** A longer text is a report that may speak of anything. Only its first sentence may answer a question. */
const MOST_CHARS_OF_A_SENTENCE = 120

export function isYes(answer: string): boolean {
  const text = withoutThoughts(answer)
    .toLowerCase()
    .replace(/[❌✗✘×]/gu, '否。')
    .replace(/[✅✓✔]/gu, '是。')
    .replace(/[*_`#>"“”「」『』【】]|\ufe0f/gu, '')
    .trim()
  if (isEmptyWord(text)) return false
  if (!/\p{L}/u.test(text)) return true
  const clauses = text.split(SIGNS).flatMap(clause => clause.trim() || [])
  const verdicts = clauses.map(verdictOf)
  const isLabelled = /^[^。！!；;，,\n]{1,20}[？?：:]/.test(text)
  const beginning = verdicts[0] ?? (isLabelled ? verdicts[1] : undefined)
  if (beginning === false && NOT_NEEDED.test(clauses[0]!)) return verdicts.includes(true)
  if (beginning !== undefined) return beginning

  const concluding = clauses.findLastIndex(clause => CONCLUSION.test(clause))
  const end = concluding < 0 ? undefined : verdicts.slice(concluding).find(verdict => verdict !== undefined)
  if (end !== undefined) return end
  const isReport = text.length > MOST_CHARS_OF_A_SENTENCE || text.includes('\n')
  const answering = isReport ? text.split(/[。！!\n]|\.\s/, 1)[0]! : text
  if (answering.length > MOST_CHARS_OF_A_SENTENCE) return true
  if (ENGLISH_NO.test(answering)) return false
  const said = answering.split(SIGNS).map(clause => clause.trim().slice(-MOST_CHARS_OF_A_VERDICT))
  const reason = said.findIndex(clause => REASON.test(clause))
  const opinions = (reason > 0 ? said.slice(0, reason) : said).map(opinionIn)
  return opinions.findLast(opinion => opinion !== undefined) ?? true
}

function opinionIn(clause: string): boolean | undefined {
  if (DENIES_A_NO.test(clause)) return true
  if (ENDS_IN_NO.test(clause)) return false
  return ENDS_IN_YES.test(clause) && !IS_OPEN.test(clause) ? true : undefined
}

/** Nothing for words that are neither. */
function verdictOf(clause: string): boolean | undefined {
  if (clause.length > MOST_CHARS_OF_A_VERDICT) return undefined
  if (YES.test(clause)) return true
  return isEmptyWord(clause) || NO.test(clause) || NONE.test(clause) ? false : undefined
}
