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

/** Thousands of records in one answer have the same names. */
function named(pattern: RegExp): (name: string) => boolean {
  const known = new Map<string, boolean>()
  return name => {
    const found = known.get(name) ?? pattern.test(name)
    if (known.size < 1000) known.set(name, found)
    return found
  }
}

const isOutcome = named(/^(?:is_?)?(?:ok|success|succeeded|successful)$/i)
const isStatus = named(/^(?:status|state|result)$/i)
const isCode = named(
  /^(?:code|errno|(?:err|error|info|ret|return|result|status|http_?status)_?code|http_?(?:status|code))$/i,
)
const isWords = named(/^(?:message|(?:(?:err|sub|ret|return|result)_?)?msg|info|reason|details?)$/i)
const isMessage = named(/(?:message|msg)$/i)
/** An error has them too, and so has many a record. */
const isTitle = named(/^(?:title|description|summary|version|object|copyright)$/i)
const isErrorName = named(
  /^(?:has_?)?(?:errors?|fault)(?:_?(?:message|msg|text|code|desc|detail|info|list|response)\w*)?$/i,
)
/** They name or count what wasn't done, as in `validationErrors` and `failedItems`. */
const isLeftUndone = named(
  /errors?$|^(?:fail|failed|failures?|rejected|refused|unprocessed|unsuccessful|not_?found)(?:_?[a-z]+)?$/i,
)
const countsUndone = named(/^(?:errors?|fail|failed|failures?|rejected|refused)(?:_?(?:count|num|total))?$/i)
/** Some robots take a message for ten people, and name those who don't get it. */
const isUnreached = named(/^invalid_?(?:user|party|tag)$/i)
/** They stand beside an error, and nobody has asked for them. */
const isAbout = named(
  /^(?:type|meta|sign|path|links?|documentation_url|(?:debug|param|validation|field|trace|time)\w*|(?:request|fault)_?id|psp_?reference)$|error|code$/i,
)
/** They hold the answer itself. */
const isEnvelope = named(/^(?:data|results?|body)$|responses?$/i)

const GOOD =
  /^(?:0*|1|20\d|[12]0+|true|ok|no ?error|none|null|success\w*|succeed\w*|done|complet\w*|created|accepted|running|pending|无|.*成功)$/i
/** "Rejected" may be just what somebody wanted, and so may any state. */
const BAD_STATUS = /^(?:error|fail|failed|failure)$/i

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
  if (holdsData(answer) && !('jsonrpc' in answer)) return false
  if (has(answer, isError) || saysBadCode(answer)) return true
  // A bare "failed" is what somebody wanted to know, and so is the state of what has a title.
  const isNo = (name: string, value: unknown) =>
    isOutcome(name) ? isFalse(value) : name === 'status' && /^(?:error|fail)$/i.test(String(value))
  return has(answer, isNo) && hasWords(answer) && !has(answer, name => isTitle(name))
}

function refusalAmong(answer: unknown): Refusal | undefined {
  const records = recordsIn(fieldsOf(answer))
  const whole = records.find(refusesAll)
  if (whole) return { reason: reasonIn(whole), isPartial: false }
  const some = refusalInList(listIn(answer), true) ?? records.map(refusalInLists).find(Boolean)
  if (some) return some
  const refused = records.find(each => has(each, isError))
  return refused && { reason: reasonIn(refused), isPartial: hasDoneSome(refused) }
}

/** An answer, and what its envelopes hold: `{"data":{"createOrder":{"errors":[…]}}}`. */
const recordsIn = (answer: Answer): Answer[] => [
  answer,
  ...Object.entries(answer)
    .filter(([name]) => isEnvelope(name))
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
  const byCode = isWhole || items.some(item => has(item, (name, value) => isCode(name) && GOOD.test(String(value))))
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
  const members = Object.entries(whole).filter(([name, value]) => !isAbout(name) && !isEmpty(value))
  const [[name, inner] = ['', undefined]] = members
  const isWrapper = members.length === 1 && (isEnvelope(name) || Object.keys(whole).length === 1)
  return isWrapper && isRecord(inner) && !isErrorName(name) ? inner : whole
}

const has = (answer: Answer, test: (name: string, value: unknown) => boolean): boolean =>
  Object.entries(answer).some(([name, value]) => test(name, value))

function isEmpty(value: unknown): boolean {
  if (typeof value === 'object' && value !== null) return Object.values(value).every(isEmpty)
  return ['', '0', 'false'].includes(String(value ?? '').trim())
}

/** Of one thing among others its own status counts more than its words. */
const isRefused = (item: Answer, byCode: boolean): boolean =>
  (saysNo(item) || has(item, isError) || (byCode && (hasHttpFailure(item) || hasBadCode(item, isMessage)))) &&
  !has(item, (name, value) => (isOutcome(name) || isStatus(name)) && !isEmpty(value) && GOOD.test(String(value)))

const refusesAll = (answer: Answer): boolean =>
  (saysNo(answer) && !isReport(answer)) || isBareNo(answer) || saysBadCode(answer)

/** `{"result":false,"msg":"没有权限"}`. Of a question it may be the answer. */
const isBareNo = (answer: Answer): boolean =>
  hasWords(answer) &&
  !holdsData(answer) &&
  has(answer, (name, value) => isStatus(name) && (value === false || BAD_STATUS.test(String(value))))

const isFine = (text: unknown): boolean => GOOD.test(String(text)) || /成功|succe/i.test(String(text))
const isFalse = (value: unknown): boolean => /^(?:false|0)$/i.test(String(value))
const hasWords = (answer: Answer): boolean => has(answer, (name, value) => isWords(name) && !isEmpty(value))

const saysNo = (answer: Answer): boolean =>
  has(answer, (name, value) => {
    if (/^status$/i.test(name) && BAD_STATUS.test(String(value))) return true
    if (!isOutcome(name) || !isFalse(value)) return false
    // Without words, a nought may count what has succeeded.
    return value !== 0 || hasWords(answer)
  })

/** `{"ok":false,"issues":[…]}`: it has been made as it was wanted, and says that something isn't in order. */
const isReport = (answer: Answer): boolean =>
  isFalse(answer.ok) && !hasWords(answer) && !has(answer, isError) && holdsData(answer)

function isError(name: string, value: unknown): boolean {
  if (isEmpty(value)) return false
  if (isErrorName(name)) return value === true || typeof value === 'object' || !GOOD.test(String(value))
  return isUnreached(name) || (typeof value === 'object' ? isLeftUndone : countsUndone)(name)
}

const saysBadCode = (answer: Answer): boolean =>
  hasHttpFailure(answer) || (hasBadCode(answer, isWords) && !holdsData(answer))

function hasHttpFailure(answer: Answer): boolean {
  const saysMore = hasWords(answer) || 'title' in answer
  return has(
    answer,
    (name, value) =>
      (isCode(name) || name === 'status') &&
      Number(value) >= 400 &&
      Number(value) <= 599 &&
      (saysMore || /status_?code/i.test(name)),
  )
}

/** Each service has numbers of its own. One beside words, where the data should be, is no success. */
function hasBadCode(answer: Answer, isWord: (name: string) => boolean): boolean {
  const words = Object.entries(answer).filter(([name, value]) => isWord(name) && !isEmpty(value))
  if (words.length === 0 || words.some(([, value]) => isFine(value))) return false
  return has(answer, (name, value) => {
    const isCoded = isCode(name) || (/^status$/i.test(name) && (value === false || Number(value) > 0))
    return isCoded && typeof value !== 'object' && !isFine(value)
  })
}

const isData = (name: string, value: unknown): boolean =>
  !isEmpty(value) && ![isOutcome, isStatus, isCode, isWords, isTitle, isErrorName, isAbout].some(isSuch => isSuch(name))

const holdsData = (answer: Answer): boolean => has(answer, isData)

const hasDoneSome = (answer: Answer): boolean =>
  has(answer, (name, value) => {
    const isResult = typeof value === 'object' || Number.isInteger(value)
    return (
      isResult && !isEmpty(value) && !isError(name, value) && ![isCode, isWords, isAbout].some(isSuch => isSuch(name))
    )
  })

function reasonIn(answer: Answer): string {
  const members = Object.entries(answer)
  const errors = members.filter(([name, value]) => isError(name, value) && !isCode(name) && value !== true)
  const [, said] =
    errors.find(([, value]) => typeof value !== 'number') ??
    members.find(([name, value]) => (isWords(name) || isTitle(name)) && !isEmpty(value)) ??
    errors[0] ??
    []
  if (said === undefined) return '工具自己返回了失败（没有写原因）'
  if (typeof said === 'number') return `${said} 项没有成功`
  const first = fieldsOf(Array.isArray(said) ? said[0] : said)
  const words = Object.entries(first).find(
    ([name, value]) => (isWords(name) || isTitle(name)) && typeof value === 'string' && value,
  )
  return textOrJson(words?.[1] ?? said)
}
