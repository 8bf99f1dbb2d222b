/** How a model writes what a branch or a loop goes by, and what it means. */
import { type FlowCondition, isBySize, needsRight, OP_WORDS, OPS } from '../../../shared/flows'
import { isRecord, textOrJson } from '../../../shared/json'
import { choiceIn, clearChoice, type Words, YES_OR_NO } from '../../../system/choices'
import { inWords, readObject } from '../../../system/model-replies'
import { asDates, isFigure } from '../figures'
import { headOf, namesIn } from '../templates'
import type { Fields } from '../text'
import { graphIn } from './own-keys'
import { firstSaid, isSaid } from './reply-fields'

type Operator = FlowCondition['op']

const ALSO: Words<Operator> = {
  '==': '=|===|eq|equal|equals|equal to|是|相等',
  '!=': '≠|<>|!==|ne|neq|not equal|not equals|not equal to|不是|不相等',
  '>': 'gt|greater than|more than|above|over|超过|高于|多于|晚于',
  '>=': '≥|=>|gte|ge|greater than or equal|greater than or equal to|at least|大于等于|大于或等于|不低于|不少于|至少|达到',
  '<': 'lt|less than|below|under|低于|少于|不足|早于',
  '<=': '≤|=<|lte|le|less than or equal|less than or equal to|at most|小于等于|小于或等于|不高于|不超过|不多于|至多',
  contains: 'contain|include|includes|含有|包括',
  notContains: 'not contain|not contains|does not contain|not include|不包含|不包括',
  isEmpty: 'empty|is null|null|not exists|空|没有值|不存在',
  notEmpty: 'is not empty|not null|is not null|exists|非空|不空|有值|存在',
  truthy: 'true|is true|yes|为真|满足',
  falsy: 'false|is false|no|not|为假|不满足',
}

/** "greater than" is also written as "greater_than" and "greaterThan". */
const OPERATORS = Object.fromEntries(
  OPS.map(op => [op, `${OP_WORDS[op]}|${ALSO[op]}|${ALSO[op].replaceAll(' ', '')}`]),
) as Words<Operator>

const LEFT = ['left', 'field', 'variable', 'var', 'subject']
const OPERATOR = ['op', 'operator', 'comparator', 'comparison']
const RIGHT = ['right', 'compare', 'target', 'threshold', 'expected']

interface Written {
  left: string
  op: unknown
  right: string
}

/** "{{合计}} > 2000", in place of the three parts. */
function partsOf(text: string): Written | undefined {
  const [, left = '', op, right = ''] = /^([^<>=!≥≤≠]+)([<>=!≥≤≠]+)([^<>=!≥≤≠]+)$/.exec(text) ?? []
  return op ? { left: left.trim(), op, right: right.trim() } : undefined
}

function conditionIn(step: Fields): Written {
  const given = firstSaid(step, ['cond', 'condition']) ?? step
  if (!isRecord(given)) return partsOf(textOrJson(given)) ?? { left: textOrJson(given), op: undefined, right: '' }
  const [named, op] = [firstSaid(given, LEFT), firstSaid(given, OPERATOR)]
  const right = firstSaid(given, RIGHT) ?? (named === undefined ? '' : given.value)
  const left = textOrJson(named ?? given.value).trim()
  if (!left && given !== step && Object.values(given).some(Array.isArray))
    return { left: textOrJson(given), op, right: '' }
  return (isSaid(right) ? undefined : partsOf(left)) ?? { left, op, right: textOrJson(right).trim() }
}

/** Several comparisons, joined in whichever way. */
const isJoined = ({ left, right }: Written): boolean => /&&|\|\||^[[{](?!\{)/.test(left + right)

const NOTHING = /^(?:|null|none|undefined|空|""|'')$/i

/** Names that are known without their braces. A number or a yes is a value. */
const NAME = /^[\p{L}_][\p{L}\p{N}_.[\]]*$/u

/** Models leave out the braces, or write them as other languages do. */
function withBraces(text: string, isName: (name: string) => boolean): string {
  const name = text.replace(/^\$?\{([^{}]+)\}$/, '$1').trim()
  return NAME.test(name) && !choiceIn(name, YES_OR_NO) && isName(name) ? `{{${name}}}` : text
}

export interface Names {
  /** What the steps give to later ones. */
  made: ReadonlySet<string>
  /** What the user fills in, where the model has said so. */
  inputs?: readonly string[]
}

/** Some models copy it from their prompt. */
const EXAMPLE = '变量名'

/** A text says what isn't clear. */
function readCondition({ left, op: given, right }: Written, { made, inputs }: Names): FlowCondition | string {
  if (!left) return '没说判断什么'
  const op = isSaid(given) ? choiceIn(given, OPERATORS) : right ? undefined : 'truthy'
  if (!op) return `看不出怎么比较（写的是「${inWords(given)}」）`
  const isMade = (name: string) => made.has(headOf(name))
  const subject = withBraces(left, () => true)
  const unknown = namesIn(subject).find(name => !isMade(name) && (name === EXAMPLE || inputs?.includes(name) === false))
  if (unknown) return `按「${unknown}」判断，但没有哪一步给出它`
  if (!needsRight(op)) return { left: subject, op, right: '' }
  // People write "是" and "√" in the place of true.
  const verdict = (op === '==' || op === '!=') && /^(?:true|false)$/i.test(right) && right.toLowerCase()
  if (verdict) return { left: subject, op: (verdict === 'true') === (op === '==') ? 'truthy' : 'falsy', right: '' }
  if (NOTHING.test(right)) {
    if (op !== '==' && op !== '!=') return '没写和什么比较'
    return { left: subject, op: op === '==' ? 'isEmpty' : 'notEmpty', right: '' }
  }
  const isName = (name: string) => isMade(name) && (name.includes('.') || isBySize(op))
  return { left: subject, op, right: withBraces(right, isName) }
}

/** "30天": the variable may have plain numbers, hours, or the same unit. */
function unitIn({ op, right }: FlowCondition): string | undefined {
  const isClear = !isBySize(op) || !/^\d/.test(right) || isFigure(right) || asDates(right, right) !== undefined
  return isClear ? undefined : `要和「${right}」比大小，而变量的值可能不带单位：不带时请换算好，只写数字`
}

function questionFor(doubt: string, { made }: Names): string {
  const known = `前面的步骤给出的变量有：${[...made].join('、')}；运行前由用户填写的，写用户要填的名称`
  const form = `{"left":"{{${EXAMPLE}}}","op":"比较方式","right":"比较值"}`
  return `${doubt}。${known}。请只输出这一步的条件：${form}，op 只能是 ${OPS.join(' ')}。`
}

/** The step with its condition as it is stored. `ask` puts a question about this step to the model that has drawn it. */
export async function withCondition(
  step: Fields,
  { mayBeSilent, ...names }: Names & { mayBeSilent: boolean },
  ask: (question: string) => Promise<string>,
): Promise<Fields> {
  const written = conditionIn(step)
  if (mayBeSilent && !written.left && !isSaid(written.op)) return step
  const unclearly = (unclear: string) => ({ ...step, cond: { ...written, op: 'truthy' }, unclear })
  if (isJoined(written)) return unclearly('一次只能判断一件事，请拆成几个条件分支')
  const { word, isUnclear } = await clearChoice({ op: written.op }, { field: 'op', words: OPERATORS }, ask)
  const first = readCondition({ ...written, op: word ?? written.op }, names)
  const doubt = typeof first === 'string' ? first : unitIn(first)
  if (!doubt) return { ...step, cond: first }
  if (isUnclear) return unclearly(doubt)
  const answer = readObject(await ask(questionFor(doubt, names)).catch(() => ''), 'last').object
  const second = answer && conditionIn({ cond: graphIn(answer) })
  // What no step gives then is the user's to fill in.
  const clear = second && !isJoined(second) ? readCondition(second, { made: names.made }) : first
  const cond = typeof clear === 'string' ? first : clear
  return typeof cond === 'string' ? unclearly(cond) : { ...step, cond }
}
