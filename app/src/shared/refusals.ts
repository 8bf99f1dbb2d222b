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
  /^(?:code|errno|(?:err|error|ret|return|result|status|http_?status)_?code|http_?(?:status|code))$/i,
)
const isWords = named(/^(?:message|(?:(?:err|sub|ret|return|result)_?)?msg|reason|details?)$/i)
/** An error has them too, and so has many a record. */
const isTitle = named(/^(?:title|description|summary|version|object|copyright)$/i)
const isErrorName = named(
  /^(?:has_?|is_?)?(?:errors?|fault)(?:_?(?:message|msg|text|code|desc|detail|info|list|response)\w*)?$/i,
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
  /^(?:type|target|info|hint|help|instance|meta|sign|path|links?|more_?info|documentation_url|cause|(?:debug|param|validation|field|trace|time)\w*|(?:request|correlation|fault|log|msg)_?id|psp_?reference)$|error|exception|code$/i,
)
/** They hold the answer itself. */
const isEnvelope = named(/^(?:data|results?|output|body|payload)$|responses?$/i)

const GOOD =
  /^(?:0*|1|2\d\d|[12]0+|true|ok|no ?error|none|null|success\w*|succeed\w*|done|complet\w*|created|accepted|running|pending|无|.*成功)$/i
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
  return saysNo(answer) || hasBadCode(answer) || isOnlyError(answer) ? reasonIn(answer) : ''
}

function isOnlyError(part: unknown): boolean {
  const answer = unwrapped(part)
  if (holdsData(answer)) return false
  if (has(answer, isError) || hasBadCode(answer)) return true
  // A bare "failed" is what somebody wanted to know, and so is the state of what has a title.
  const isNo = (name: string, value: unknown) =>
    isOutcome(name) ? isFalse(value) : name === 'status' && /^(?:error|fail)$/i.test(String(value))
  return has(answer, isNo) && hasWords(answer) && !has(answer, name => isTitle(name))
}

function refusalAmong(answer: unknown): Refusal | undefined {
  const record = fieldsOf(answer)
  const inner = Object.entries(record).filter(([name]) => isEnvelope(name))
  const records = [record, ...inner.map(([, value]) => fieldsOf(value))]
  const whole = records.find(refusesAll)
  if (whole) return { reason: reasonIn(whole), isPartial: false }
  const lists = records.flatMap(Object.entries<unknown>).filter(([name, value]) => !isError(name, value))
  const some = [answer, ...lists.map(([, value]) => value)].map(value => refusalInList(listIn(value))).find(Boolean)
  if (some) return some
  const refused = records.find(each => has(each, isError))
  return refused && { reason: reasonIn(refused), isPartial: hasDoneSome(refused) }
}

function refusalInList(list: readonly unknown[]): Refusal | undefined {
  const refused = list.map(unwrapped).filter(isRefused)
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
const isRefused = (item: Answer): boolean =>
  (refusesAll(item) || has(item, isError)) &&
  !has(item, (name, value) => (isOutcome(name) || isStatus(name)) && !isEmpty(value) && GOOD.test(String(value)))

const refusesAll = (answer: Answer): boolean => (saysNo(answer) && !isReport(answer)) || hasBadCode(answer)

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

/** Each service has numbers of its own. One beside words, where the data should be, is no success. */
function hasBadCode(answer: Answer): boolean {
  const isHttpFailure = (name: string, value: unknown) =>
    (isCode(name) || name === 'status') && Number(value) >= 400 && Number(value) <= 599
  const saysMore = hasWords(answer) || 'title' in answer
  if (has(answer, (name, value) => isHttpFailure(name, value) && (saysMore || /status_?code/i.test(name)))) return true
  const isFine = (text: unknown) => GOOD.test(String(text)) || /成功|success/i.test(String(text))
  const isBad = has(answer, (name, value) => isCode(name) && typeof value !== 'object' && !isFine(value))
  return (
    isBad && hasWords(answer) && !has(answer, (name, value) => isWords(name) && isFine(value)) && !holdsData(answer)
  )
}

const holdsData = (answer: Answer): boolean =>
  has(
    answer,
    (name, value) =>
      !isEmpty(value) &&
      ![isOutcome, isStatus, isCode, isWords, isTitle, isErrorName, isAbout].some(isSuch => isSuch(name)),
  )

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
