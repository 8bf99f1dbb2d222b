/** What branches and loops decide by. Most values are texts from a user or a model, and are read as people mean them. */
import { type FlowCondition, needsRight, OP_WORDS, operatorOf } from '../../shared/flows'
import { fieldsOf, isRecord, textOrJson } from '../../shared/json'
import { asDates, asNumbers } from './figures'
import { fillTpl, type TemplateContext } from './templates'
import { cutTo } from './text'

const NO_WORDS = ['', ...'0 false no null undefined none 否 不 不通过 不符合 失败 不对 有问题 继续'.split(' ')]

export function truthy(value: unknown): boolean {
  if (typeof value === 'string') return !NO_WORDS.includes(value.trim().toLowerCase())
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

export function evalCond(condition: unknown, context: TemplateContext): boolean {
  const given = fieldsOf(condition)
  const op = operatorOf(given.op)
  const left = fillTpl(given.left, context)
  if (op === 'truthy' || op === 'notEmpty') return truthy(left)
  if (op === 'falsy' || op === 'isEmpty') return !truthy(left)
  const right = fillTpl(given.right, context)
  if (op === 'contains' || op === 'notContains') return contains(left, right) === (op === 'contains')
  const { a, b } = compare(left, right)
  return { '==': a === b, '!=': a !== b, '>': a > b, '>=': a >= b, '<': a < b, '<=': a <= b }[op]
}

export function condText(condition: Partial<FlowCondition> = {}): string {
  const op = operatorOf(condition.op)
  const start = `${cutTo(condition.left, 60) || '（空）'} ${OP_WORDS[op]}`
  return needsRight(op) ? `${start} ${cutTo(condition.right, 40)}` : start
}
