/**
 * What branches and loops decide by. Whether a model's answer is a yes is asked of the model instead
 * (`run/judgement.ts`).
 */
import { type FlowCondition, isBySize, needsRight, OP_WORDS, operatorOf } from '../../shared/flows'
import { fieldsOf, isRecord, onlyList, textOrJson } from '../../shared/json'
import { reportedFailure } from '../../shared/refusals'
import { exactJson } from '../../system/exact-json'
import { truncate } from '../../system/util'
import { asDates, asNumbers, isDayByNumbers, isFigure } from './figures'
import { fillTpl, type TemplateContext } from './templates'
import { cutTo } from './text'
import { wordVerdict } from './verdicts'

/** They stand for no value, whoever has written them. */
const EMPTY = ['', ...'0 false no null undefined none 无 没有 否 不 不通过 不符合 失败 不对 有问题 继续'.split(' ')]

/** Asked for one word, models set it in bold or quotes, and end it with a full stop. */
const withoutMarks = (value: unknown): unknown =>
  typeof value === 'string'
    ? value.replace(/^[\s*"“「『]+(?=.)|(?<=[^\s*"”」』。])[\s*"”」』。]+$/g, '').replace(/(?<=[a-z]{2})\.$/i, '')
    : value

/** A tool's answer that reports a failure is a no, whatever else stands in it. So is a plain "不合格", whoever says it. */
export const truthy = (value: unknown): boolean =>
  !reportedFailure(value) &&
  hasValue(withoutMarks(value)) &&
  !(typeof value === 'string' && wordVerdict(value) === false)

function hasValue(value: unknown): boolean {
  if (typeof value === 'string') return !EMPTY.includes(value.trim().toLowerCase())
  if (typeof value === 'number') return Number.isFinite(value) && value !== 0
  return typeof value === 'object' && value !== null ? Object.keys(value).length > 0 : value === true
}

const plainText = (value: unknown): string =>
  Array.isArray(value) ? value.map(plainText).join(',') : textOrJson(value)

type Operand = number | bigint | string

/** `n` tells whether both are numbers. */
export function compare(left: unknown, right: unknown): { n: boolean; a: Operand; b: Operand } {
  const texts = [plainText(left).trim(), plainText(right).trim()] as const
  const numbers = asNumbers(left, right)
  const [a, b] = numbers ?? asDates(...texts) ?? texts
  return { n: numbers !== undefined, a, b }
}

function contains(whole: unknown, part: unknown): boolean {
  const wanted = plainText(part)
  if (Array.isArray(whole)) return whole.some(element => plainText(element) === wanted)
  return isRecord(whole) ? Object.hasOwn(whole, wanted) : plainText(whole).trim().includes(wanted.trim())
}

/** Tools say true where people write "是". */
const verdictOf = (value: unknown): unknown =>
  ({ 1: true, 0: false })[plainText(value)] ?? wordVerdict(plainText(value)) ?? plainText(value)

export const isNumber = (value: unknown): boolean => isFigure(withoutMarks(value))

const shown = (value: unknown): string => `「${truncate(plainText(value), 60)}」`

const signsOf = (value: unknown): string =>
  plainText(value)
    .toLowerCase()
    .replace(/\s/g, '')
    .replace(/\d[\d.,]*/g, '#')

const isPercentage = (value: unknown): boolean => /^#[%％]$/.test(signsOf(value))
const isFraction = (value: unknown): boolean => /^-?0?\.\d*[1-9]/.test(plainText(value).trim()) && !isPercentage(value)

/** Why nobody can say which one is more. By its letters, "2小时" is less than "90分钟". */
function doubtBetween(left: unknown, right: unknown, areTexts: boolean): string | undefined {
  const [fraction, percentage] = isPercentage(left) ? [right, left] : [left, right]
  if (isFraction(fraction) && isPercentage(percentage)) {
    return `${shown(fraction)}没法和${shown(percentage)}比大小（看不出它是不是百分数，请把两边写成一样的）`
  }
  if (!areTexts) return undefined
  const [text, number] = isNumber(left) ? [right, left] : [left, right]
  if (isNumber(number)) return `${shown(text)}不是明确的数字，没法和${shown(number)}比大小`
  const [one, other] = [signsOf(left), signsOf(right)]
  const areAlike =
    (one.startsWith(other) || other.startsWith(one)) &&
    ![left, right].some(side => isDayByNumbers(plainText(side).trim()))
  const areFigures = one.startsWith('#') && other.startsWith('#')
  return areFigures && !areAlike ? `${shown(left)}没法和${shown(right)}比大小（单位或写法不同）` : undefined
}

/** Also one in JSON, or beside the single values of a tool's answer. */
export function listOf(value: unknown): unknown[] | undefined {
  const given = typeof value === 'string' && /^\s*[[{]/.test(value) ? exactJson(value) : value
  return Array.isArray(given) ? given : isRecord(given) ? onlyList(given) : undefined
}

/** Beside a number, a list is as much as it has items. */
const counted = (value: unknown, beside: unknown): unknown =>
  isNumber(beside) ? (listOf(value)?.length ?? value) : value

/** Fails where a number is to be more or less than a text, or than a number of another kind. */
export function evalCond(condition: unknown, context: TemplateContext): boolean {
  const given = fieldsOf(condition)
  const op = operatorOf(given.op)
  const value = fillTpl(given.left, context)
  if (op === 'truthy' || op === 'falsy') return truthy(value) === (op === 'truthy')
  if (op === 'notEmpty' || op === 'isEmpty') return hasValue(value) === (op === 'notEmpty')
  const wanted = fillTpl(given.right, context)
  if (op === 'contains' || op === 'notContains') return contains(value, wanted) === (op === 'contains')
  const [left, right] = [counted(value, wanted), counted(wanted, value)]
  const verdicts = [left, right].some(side => typeof side === 'boolean') ? [left, right].map(verdictOf) : []
  if ((op === '==' || op === '!=') && verdicts.length > 0) return (verdicts[0] === verdicts[1]) === (op === '==')
  const { a, b } = compare(withoutMarks(left), withoutMarks(right))
  const doubt = isBySize(op) && doubtBetween(left, right, typeof a === 'string')
  if (doubt) throw new Error(`${doubt}，所以两边都没有走`)
  return { '==': a === b, '!=': a !== b, '>': a > b, '>=': a >= b, '<': a < b, '<=': a <= b }[op]
}

export function condText(condition: Partial<FlowCondition> = {}): string {
  const op = operatorOf(condition.op)
  const start = `${cutTo(condition.left, 60) || '（空）'} ${OP_WORDS[op]}`
  return needsRight(op) ? `${start} ${cutTo(condition.right, 40)}` : start
}
