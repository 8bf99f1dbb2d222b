/** How a model writes what a branch or a loop goes by, and what it means. */
import { type FlowCondition, isBySize, needsRight, OP_WORDS, OPS } from '../../../shared/flows'
import { fieldsOf, textOrJson } from '../../../shared/json'
import { choiceIn, isBare, type Words, YES_OR_NO } from '../../../system/choices'
import { inWords } from '../../../system/model-replies'
import { asDates, isFigure } from '../figures'
import { headOf, namesIn, wholeVar } from '../templates'
import { type Fields, firstSaid, isSaid } from '../text'
import { wordVerdict } from '../verdicts'

type Operator = FlowCondition['op']

const ALSO: Words<Operator> = {
  '==': '=|===|eq|equal|equals|equal to|is|是|相等',
  '!=': '≠|<>|!==|ne|neq|not equal|not equals|not equal to|is not|不是|不相等',
  '>': 'gt|greater than|more than|higher than|above|over|exceeds|after|later than|超过|高于|多于|晚于',
  '>=': '≥|=>|gte|ge|greater than or equal|greater than or equal to|at least|not less than|not below|not before|大于等于|大于或等于|不低于|不少于|至少|达到',
  '<': 'lt|less than|lower than|below|under|before|earlier than|低于|少于|不足|早于',
  '<=': '≤|=<|lte|le|less than or equal|less than or equal to|at most|not more than|not over|not after|does not exceed|小于等于|小于或等于|不高于|不超过|不多于|至多',
  contains: 'contain|include|includes|含有|包括',
  notContains: 'not contain|not contains|does not contain|not include|不包含|不包括',
  isEmpty: 'empty|is null|null|not exists|空|没有值|不存在',
  notEmpty: 'is not empty|not null|is not null|exists|非空|不空|有值|存在',
  truthy: 'true|is true|yes|为真|满足',
  falsy: 'false|is false|no|not|为假|不满足',
}

/** "greater than" is also written as "is greater than", "greater_than" and "greaterThan". */
const OPERATORS = Object.fromEntries(
  OPS.map(op => {
    const sentences = needsRight(op) ? ALSO[op].replace(/(?<=^|\|)(?=[a-z])/g, 'is ') : ALSO[op]
    return [op, `${OP_WORDS[op]}|${ALSO[op]}|${sentences}|${ALSO[op].replaceAll(' ', '')}`]
  }),
) as Words<Operator>

export interface Written {
  left: string
  op: unknown
  right: string
}

/** The longest first: "大于等于" begins with another one. */
const OPERATOR_WORDS = Object.entries(OPERATORS)
  .flatMap(([op, words]) => [op, ...words.split('|').filter(Boolean)])
  .sort((one, other) => other.length - one.length)

/** As people and code quote a text. */
const QUOTED = /^["'“‘「『](.*)["'”’」』]$/s

/** "{{合计}} > 2000" and "{{合计}} 大于 2000", in place of the three parts. */
function partsOf(text: string): Written | undefined {
  const parts = (left: string, op: string, right: string) => ({
    left: left.trim(),
    op,
    right: right.trim().replace(QUOTED, '$1'),
  })
  const [, left = '', sign, right = ''] = /^([^<>=!≥≤≠]+)([<>=!≥≤≠]+)([^<>=!≥≤≠]+)$/.exec(text) ?? []
  if (sign) return parts(left, sign, right)
  const [, subject = '', rest = ''] = /^(\{\{[^{}]+\}\})\s*(\S.*)$/s.exec(text.trim()) ?? []
  // "overdue" isn't "over".
  const begins = (word: string) =>
    rest.toLowerCase().startsWith(word) && !/^[a-z]{2}/i.test(rest.slice(word.length - 1))
  const word = OPERATOR_WORDS.find(begins) ?? ''
  const behind = rest.slice(word.length)
  // "is larger than 5" says more than "is", and "no bigger than 5" more than "no".
  const saysMore = /^(?:not?|is|is not)$/.test(word) && /^ [^\s"'“「]+ /.test(behind)
  return word && !saysMore ? parts(subject, word, behind) : undefined
}

/** Some models write it into the step itself. Nothing where there is none. */
export function writtenCondition(step: Fields): Written | undefined {
  const given = isSaid(step.cond) ? step.cond : step
  if (typeof given === 'string') return partsOf(given) ?? { left: given, op: undefined, right: '' }
  const { op, value, ...fields } = fieldsOf(given)
  const named = firstSaid(fields, ['left', 'field'])
  const right = firstSaid(fields, ['right', 'target']) ?? (named === undefined ? '' : value)
  const left = textOrJson(named ?? value).trim()
  if (!left && !isSaid(op) && !isSaid(right)) return undefined
  return (isSaid(right) ? undefined : partsOf(left)) ?? { left, op, right: textOrJson(right).trim() }
}

const NOTHING = /^(?:|null|none|undefined|empty|空|""|'')$/i

/** Names that are known without their braces. A number or a yes is a value. */
const NAME = /^[\p{L}_][\p{L}\p{N}_.[\] ]*$/u

/** Models leave out the braces, or write them as other languages do. */
function withBraces(text: string, isName: (name: string) => boolean): string {
  const name = text.replace(/^\$?\{([^{}]+)\}$/, '$1').trim()
  return NAME.test(name) && !choiceIn(name, YES_OR_NO) && isName(name) ? `{{${name}}}` : text
}

export interface Names {
  /** What the steps give to later ones. */
  made: ReadonlySet<string>
  /** Whether the user fills it in, where the model has said what that is. */
  isInput(name: string): boolean | undefined
  /** What models write in prose. */
  prose: readonly string[]
}

export interface Read {
  cond: FlowCondition
  /** Why nobody can go by it. */
  unclear?: string
  /** Worth a question, though it holds as it is. */
  doubt?: string | undefined
}

/** Some models copy it from their prompt. */
const EXAMPLE = '变量名'

export function readCondition({ left, op: given, right }: Written, names: Names): Read {
  const unclear = (why: string): Read => ({ cond: { left, op: 'truthy', right }, unclear: why })
  if (/&&|\|\|/.test(left + right)) return unclear('一次只能判断一件事，请拆成几个条件分支')
  if (!left) return unclear('没说判断什么')
  const op = isSaid(given) ? choiceIn(given, OPERATORS) : right ? undefined : 'truthy'
  if (!op) return unclear(`看不出怎么比较（写的是「${inWords(given)}」）`)
  const isMade = (name: string) => names.made.has(headOf(name))
  // Several words that are compared with nothing may be a sentence.
  const isNamed = (name: string) => isMade(name) || names.isInput(name) === true
  const subject = withBraces(left, name => needsRight(op) || !name.includes(' ') || isNamed(name))
  const isUnknown = (name: string) => !isMade(name) && (name === EXAMPLE || names.isInput(name) === false)
  const unknown = namesIn(subject).find(isUnknown)
  if (unknown) return unclear(`按「${unknown}」判断，但没有哪一步给出它`)
  // Words are always there, whatever the value beside them is.
  if (!needsRight(op) && !wholeVar(subject) && !isBare(subject, YES_OR_NO))
    return unclear(`看不出怎么比较（写的是「${left}」）`)
  if (!needsRight(op)) return { cond: { left: subject, op, right: '' } }
  // People write "是" and "√" in the place of true.
  const isEqual = op === '=='
  if ((isEqual || op === '!=') && /^(?:true|false)$/i.test(right)) {
    return { cond: { left: subject, op: /true/i.test(right) === isEqual ? 'truthy' : 'falsy', right: '' } }
  }
  if (NOTHING.test(right)) {
    if (!isEqual && op !== '!=') return unclear('没写和什么比较')
    return { cond: { left: subject, op: isEqual ? 'isEmpty' : 'notEmpty', right: '' } }
  }
  const isName = (name: string) => isMade(name) && (name.includes('.') || isBySize(op))
  const cond = { left: subject, op, right: withBraces(right, isName) }
  return { cond, doubt: doubtOf(cond, names.prose) }
}

function doubtOf({ left, op, right }: FlowCondition, prose: readonly string[]): string | undefined {
  // The variable may have plain numbers, hours, or the same unit.
  if (isBySize(op) && /^\d/.test(right) && !isFigure(right) && !asDates(right, right)) {
    return `要和「${right}」比大小，而变量的值可能不带单位：不带时请换算好，只写数字`
  }
  const isSearch = op === 'contains' || op === 'notContains'
  const isInProse = namesIn(left).some(name => prose.includes(name)) || /^\p{Script=Han}$/u.test(right)
  // Whether it says yes or no, a run asks the model itself.
  if (!isSearch || !isInProse || wordVerdict(right) !== undefined) return undefined
  return `在「${left}」里找「${right}」这几个字，“不${right}”里也有它：要看结论，请用 == 比较；真的要找这几个字，就照原样再写一遍`
}
