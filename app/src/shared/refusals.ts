/**
 * Whether a service that has answered did what it was asked. Most say so by the status of HTTP; what others say in an answer
 * with a good status is read here. Whoever asks for a record gets one that may well speak of failures, so a question has
 * failed only where the answer holds an error and nothing else. Of what was to change something, a refusal counts wherever it
 * stands, also among others that were taken.
 *
 * No two services use the same names. These were chosen by the example answers of some 170 published descriptions.
 */
import { fieldsOf, isRecord, listIn, parseJson, textOrJson } from './json'

export interface Refusal {
  reason: string
  /** Of several things, others were done. */
  isPartial: boolean
}

type Answer = Record<string, unknown>

/** How the members are called that tell how it went. */
const OUTCOME = /^(?:is_?)?(?:ok|success|succeeded|successful)$/i
const STATUS = /^(?:status|state|result)$/i
const CODE =
  /^(?:code|errno|ret|(?:err|error|info|ret|return|result|status|http_?status)_?code|http_?(?:status|code))$/i
const WORDS = /message$|msg$|^(?:info|reason)$/i
/** An error has them too, and so has many a record. */
const TITLE = /^(?:title|description|details?)$/i
const ERROR = /^(?:has_?)?(?:errors?|fault)(?:_?(?:message|msg|text|code|desc|detail|info|list|response)\w*)?$/i
/** They name or count what wasn't done, as in `validationErrors` and `failedItems`. Some robots name whom they don't reach. */
const LEFT_UNDONE =
  /errors?$|^(?:fail|failed|failures?|rejected|refused|unprocessed|unsuccessful|not_?found)(?:_?[a-z]+)?$|^invalid_?(?:user|party|tag)$/i
/** They stand beside an error, and nobody has asked for them. */
const ABOUT =
  /^(?:type|meta|sign|path|links?|summary|version|object|copyright)$|^(?:debug|param|validation|field|trace|time)|(?:request|fault)_?id$|url$|reference$|error|code$/i
/** They hold the answer itself. */
const ENVELOPE = /^(?:data|results?|body)$|responses?$/i

const GOOD =
  /^(?:0*|1|20\d|[12]0+|true|ok|no ?error|none|null|done|complet\w*|created|accepted|running|pending|无)$|(?<!un|not |不|未)(?:succe|成功)/i
/** "Rejected" may be just what somebody wanted, and so may any state. */
const BAD = /^(?:error|fail|failed|failure)$/i

/** Nothing where all was done. `changes` tells whether the call was to change something. Plug-ins answer texts. */
export function refusalIn(given: unknown, changes: boolean): Refusal | undefined {
  const answer = typeof given === 'string' && /^\s*[[{]/.test(given) ? parseJson(given) : given
  const parts = Array.isArray(answer) ? answer : [answer]
  if (parts.length > 0 && parts.every(isOnlyError)) return { reason: reasonIn(unwrapped(parts[0])), isPartial: false }
  return changes ? refusalAmong(answer) : undefined
}

/** As whoever has called is told of it, whatever the status of the answer was. */
export const asFailure = ({ reason, isPartial }: Refusal) => ({
  success: false,
  error: reason,
  ...(isPartial && { partlyDone: true as const }),
})

/** The reason, where an answer says of itself that it is a failure. Empty otherwise. */
export function reportedFailure(given: unknown): string {
  const answer = fieldsOf(typeof given === 'string' && /^\s*\{/.test(given) ? parseJson(given) : given)
  return saysNo(answer) || saysBadCode(answer) || isOnlyError(answer) ? reasonIn(answer) : ''
}

function isOnlyError(part: unknown): boolean {
  const answer = unwrapped(part)
  // JSON-RPC numbers its errors too.
  if (has(answer, isData) && !('jsonrpc' in answer)) return false
  if (has(answer, isError) || saysBadCode(answer)) return true
  // A bare "failed" is what somebody wanted to know.
  return hasWords(answer) && saysNo(answer) && !/^fail(?:ed|ure)$/i.test(String(answer.status))
}

function refusalAmong(answer: unknown): Refusal | undefined {
  const records = recordsIn(fieldsOf(answer))
  const whole = records.find(refusesAll)
  if (whole) return { reason: reasonIn(whole), isPartial: false }
  const some = refusalInList(listIn(answer), true) ?? records.map(refusalInLists).find(Boolean)
  if (some) return some
  const refused = records.find(each => has(each, isError))
  return refused && { reason: reasonIn(refused), isPartial: has(refused, isResult) }
}

/** An answer, and what its envelopes hold: `{"data":{"createOrder":{"errors":[…]}}}`. */
const recordsIn = (answer: Answer): Answer[] => [
  answer,
  ...Object.entries(answer)
    .filter(([name]) => ENVELOPE.test(name))
    .map(([, value]) => unwrapped(value)),
]

function refusalInLists(answer: Answer): Refusal | undefined {
  const members = Object.entries(answer)
  const isWhole = members.filter(([name, value]) => isData(name, value)).length === 1
  const lists = members.filter(([name, value]) => !isError(name, value))
  return lists.map(([, value]) => refusalInList(listIn(value), isWhole)).find(Boolean)
}

/**
 * Warnings and rules have codes too. Those tell of outcomes that nothing else stands beside, or of which one is good.
 */
function refusalInList(list: readonly unknown[], isWhole: boolean): Refusal | undefined {
  const items = list.map(unwrapped)
  const byCode = isWhole || items.some(item => has(item, (name, value) => CODE.test(name) && isGood(value)))
  const refused = items
    .map(item => recordsIn(item).find(each => isRefused(each, byCode)))
    .filter(each => each !== undefined)
  if (refused.length === 0) return undefined
  const reason = reasonIn(refused[0]!)
  const told = list.length > 1 ? `${list.length} 项里有 ${refused.length} 项没有成功：${reason}` : reason
  return { reason: told, isPartial: refused.length < list.length }
}

/** Some put the whole answer into one member, or name in each of several what was to be done: `{"create":{"error":"…"}}`. */
function unwrapped(answer: unknown): Answer {
  const whole = fieldsOf(answer)
  const members = Object.entries(whole).filter(([name, value]) => !ABOUT.test(name) && !isEmpty(value))
  const [[name, inner] = ['', undefined]] = members
  const isWrapper = members.length === 1 && (ENVELOPE.test(name) || Object.keys(whole).length === 1)
  return isWrapper && isRecord(inner) && !ERROR.test(name) ? inner : whole
}

const has = (answer: Answer, test: (name: string, value: unknown) => boolean): boolean =>
  Object.entries(answer).some(([name, value]) => test(name, value))

function isEmpty(value: unknown): boolean {
  if (typeof value === 'object' && value !== null) return Object.values(value).every(isEmpty)
  return ['', '0', 'false'].includes(String(value ?? '').trim())
}

const isGood = (value: unknown): boolean => typeof value !== 'object' && GOOD.test(String(value))

/** Of one thing among others its own status counts more than its words. */
const isRefused = (item: Answer, byCode: boolean): boolean =>
  (saysNo(item) || has(item, isError) || (byCode && hasBadCode(item))) &&
  !has(item, (name, value) => (OUTCOME.test(name) || STATUS.test(name)) && !isEmpty(value) && isGood(value))

const refusesAll = (answer: Answer): boolean =>
  (saysNo(answer) && !isReport(answer)) || isBareNo(answer) || saysBadCode(answer)

/** `{"result":false,"msg":"没有权限"}`. Of a question it may be the answer. */
const isBareNo = (answer: Answer): boolean =>
  hasWords(answer) &&
  !has(answer, isData) &&
  has(answer, (name, value) => STATUS.test(name) && (value === false || BAD.test(String(value))))

const isText = (name: string, value: unknown): boolean => (WORDS.test(name) || TITLE.test(name)) && !isEmpty(value)
const hasWords = (answer: Answer): boolean => has(answer, (name, value) => WORDS.test(name) && !isEmpty(value))

const saysNo = (answer: Answer): boolean =>
  has(answer, (name, value) => {
    if (/^status$/i.test(name) && BAD.test(String(value))) return true
    // Without words, a nought may count what has succeeded.
    return OUTCOME.test(name) && (/^false$/i.test(String(value)) || (String(value) === '0' && hasWords(answer)))
  })

/** `{"ok":false,"issues":[…]}`: it has been made as it was wanted, and says that something isn't in order. */
const isReport = (answer: Answer): boolean =>
  answer.ok === false && !hasWords(answer) && !has(answer, isError) && has(answer, isData)

const isError = (name: string, value: unknown): boolean =>
  !isEmpty(value) &&
  (ERROR.test(name)
    ? value === true || !isGood(value)
    : LEFT_UNDONE.test(name) && (typeof value === 'object' || Number.isInteger(value) || /^invalid/i.test(name)))

const saysBadCode = (answer: Answer): boolean => hasHttpFailure(answer) || (hasBadCode(answer) && !has(answer, isData))

const hasHttpFailure = (answer: Answer): boolean =>
  has(answer, isText) &&
  has(answer, (name, value) => (CODE.test(name) || name === 'status') && Number(value) >= 400 && Number(value) <= 599)

/** Each service has numbers of its own. One beside words, where the data should be, is no success. */
const hasBadCode = (answer: Answer): boolean =>
  hasWords(answer) &&
  !has(answer, (name, value) => WORDS.test(name) && !isEmpty(value) && isGood(value)) &&
  has(answer, (name, value) => {
    const isCoded = CODE.test(name) || (/^status$/i.test(name) && (value === false || Number(value) > 0))
    return isCoded && typeof value !== 'object' && !isGood(value)
  })

const isData = (name: string, value: unknown): boolean =>
  !isEmpty(value) && ![OUTCOME, STATUS, CODE, WORDS, TITLE, ERROR, ABOUT].some(names => names.test(name))

const isResult = (name: string, value: unknown): boolean =>
  (typeof value === 'object' || Number.isInteger(value)) &&
  !isEmpty(value) &&
  !isError(name, value) &&
  ![CODE, WORDS, ABOUT].some(names => names.test(name))

function reasonIn(answer: Answer): string {
  const members = Object.entries(answer)
  const errors = members.filter(([name, value]) => isError(name, value) && !CODE.test(name) && value !== true)
  const [, said] =
    errors.find(([, value]) => typeof value !== 'number') ??
    members.find(([name, value]) => isText(name, value)) ??
    errors[0] ??
    []
  if (said === undefined) return '工具自己返回了失败（没有写原因）'
  if (typeof said === 'number') return `${said} 项没有成功`
  const first = fieldsOf(Array.isArray(said) ? said[0] : said)
  const words = Object.entries(first).find(([name, value]) => isText(name, value) && typeof value === 'string')
  return textOrJson(words?.[1] ?? said)
}
