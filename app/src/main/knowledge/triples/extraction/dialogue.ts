/** What a model is asked about one piece of text, and what is taken from its reply. */

import { isRecord } from '../../../../shared/json'
import type { JsonPiece } from '../../../../system/lenient-json'
import { readPieces, withoutThoughts } from '../../../../system/model-replies'
import { trimmed } from '../../../../system/util'
import { firstText } from '../store/records'
import { relationAsSaid, type Said } from './denials'
import { denies, dictPrompt, isLiteralRelation, normalizePredicate, relationIn, relationKeys } from './dictionary'
import type { evidenceIn } from './evidence'

interface Question {
  chunk: string
  fileName: string
  /** Counted within the source, from 1. */
  index: number
  total: number
  dictKeys: string[]
  maxTriples: number
}

/** A piece may begin or end in half a character, which providers refuse. */
export const buildMessages = ({ chunk, fileName, index, total, dictKeys, maxTriples }: Question) => ({
  system: '你是严谨的工程知识抽取器。你只输出 JSON 数组，不输出任何解释文字。',
  user: `你是工程知识抽取器。仅允许使用以下关系词：
${dictPrompt(dictKeys)}

从下面文本中提取三元组，输出严格 JSON 数组：
格式：[{"subject":"主语实体","predicate":"关系","object":"宾语值"}]

抽取规则：
1. 不要编造事实，原文没有明确说明，不要生成三元组；
2. predicate 必须严格使用上面列出的关系名，一字不改，不得自造关系；
3. subject / object 写原文里出现的名词性成分（人名、单位、规范名、工序、部位、参数），去掉「的」「上述」等修饰与多余标点；
4. 值型关系（最大限值 / 最小限值 / 包含条款 / 违反条款）的 object 直接写原文的数值、单位或条款号，例如 "1.8m"、"6.2.3"；
5. 本段最多输出 ${maxTriples} 条，只保留信息量最高的；确实没有可抽取内容时输出 []；
6. 只输出 JSON 数组本身，不要 markdown 代码块、不要注释、不要前后缀。
7. 每条再写一个 "denied"：原文否定、免除或排除这一关系时，照抄原文的说法（如 "不得位于"、"不再由"），并让 subject、denied、object 连起来读就是原文的意思（如 顺丰快递｜不负责｜偏远地区），否则写 ""；数值后面的「但……除外」一并写进 object。

文件名：${fileName}（第 ${index}/${total} 段）
文本：
${chunk.slice(0, 20_000).toWellFormed()}`,
})

export interface Reply {
  items: Item[]
  /** Not where it breaks off. */
  isWhole: boolean
}

type Item = Record<string, unknown>

/**
 * An answer in plain words that there is nothing names what there is none of: a refusal doesn't. In doubt it is no answer,
 * and the model is asked again for its list.
 */
const SAYS_NOTHING =
  /(?:[没无未]|不[包含存]|\bno)[^，。；：,;:]{0,20}(?:[抽提]取|三元组|triple|extract)|^[\p{P}\s]*(?:没有|暂?无|none)[\p{P}\s]*$/iu

/** Models put their list into an object, write its items line by line, or give a single one. Nothing for what is no answer. */
export function parseTriples(reply: string): Reply | undefined {
  const pieces = readPieces(reply)
  const isWhole = pieces.every(({ isCut }) => !isCut)
  const lists = pieces.map(({ value }) => listOf(value))
  const items = lists
    .flatMap(list => list ?? [])
    .map(itemOf)
    .filter(item => item !== undefined)
  const words = withoutThoughts(reply).trim()
  const isAnswer =
    pieces.length > 0 ? lists.some(list => list?.length === 0) : words.length < 200 && SAYS_NOTHING.test(words)
  return items.length > 0 || (isAnswer && isWhole) ? { items, isWhole } : undefined
}

const isTripleOfTexts = (value: unknown): boolean =>
  Array.isArray(value) && value.length === 3 && value.every(part => typeof part === 'string')

function listOf(value: JsonPiece['value']): unknown[] | undefined {
  if (Array.isArray(value)) return isTripleOfTexts(value) ? [value] : value
  const item = itemOf(value)
  if (item && textIn(item, SUBJECT)) return [value]
  return Object.values(value).find(Array.isArray) ?? (Object.keys(value).length === 0 ? [] : undefined)
}

function itemOf(value: unknown): Item | undefined {
  if (isTripleOfTexts(value)) {
    const [subject, predicate, object] = value as string[]
    return { subject, predicate, object }
  }
  if (!isRecord(value)) return undefined
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name.trim().toLowerCase(), part]))
}

/** Under which names models write the parts. */
const SUBJECT = 'subject s head 主语 主体 头实体'.split(' ')
const PREDICATE = 'predicate p relation 关系 谓语 谓词'.split(' ')
const OBJECT = 'object o tail 宾语 客体 尾实体 value lit'.split(' ')

const textIn = (item: Item, names: string[]): string => firstPlainText(...names.map(name => item[name]))

export interface Row {
  s: string
  p: string
  o: string
  lit: string
  note: string
  /** That of the text which says so. */
  sentence?: string
  /** The relation that holds if the text denies nothing after all, and then the other way round if it is turned. */
  unless?: string
  isTurned?: boolean
}

/** With the text, what it says itself counts for more than what the model has made of it. */
export function normalizeTriples(items: unknown[], dictKeys: string[], evidence?: ReturnType<typeof evidenceIn>) {
  const allowed = relationKeys(dictKeys)
  const rows = new Map<string, Row>()
  const dropped: { reason: string; item: unknown }[] = []
  for (const item of items.flatMap(singleItems)) {
    const row = rowOf(item, allowed, evidence)
    if (typeof row === 'string') {
      dropped.push({ reason: row, item })
      continue
    }
    const saying = [row.s, row.p, row.o, row.lit].join('\n')
    if (!rows.has(saying)) rows.set(saying, row)
  }
  return { rows: [...rows.values()], dropped }
}

/** An item that names several subjects or objects in a list says as many things. */
function singleItems(given: unknown): Item[] {
  const item = itemOf(given)
  return item ? oneOfEach(item, SUBJECT).flatMap(single => oneOfEach(single, OBJECT)) : []
}

function oneOfEach(item: Item, names: string[]): Item[] {
  for (const name of names) {
    const parts = item[name]
    if (Array.isArray(parts) && parts.length > 0) return parts.map(part => ({ ...item, [name]: part }))
  }
  return [item]
}

/** Or the reason why the item gives none. */
function rowOf(item: Item, allowed: string[], evidence?: ReturnType<typeof evidenceIn>): Row | string {
  const [subject, predicate, object] = [textIn(item, SUBJECT), textIn(item, PREDICATE), textIn(item, OBJECT)]
  if (!subject || !object) return '主语或宾语为空'
  const standard = normalizePredicate(predicate)
  const relation = standard || relationIn(predicate)?.key
  const refusal = refusalOf(predicate, relation, allowed)
  if (refusal) return refusal
  const [s, value] = [cleaned(subject), cleaned(object)]
  if (!s || !value) return '清洗后主语或宾语为空'
  const found = evidence?.(s, value)
  // What denies a relation stays as it was written, for the review.
  const said: Said = standard ? relationAsSaid(standard, item.denied, found) : { relation: predicate }
  const row = {
    s,
    p: said.relation,
    unless: said.unless,
    note: trimmed(item.note).slice(0, 200),
    sentence: found?.sentence,
  }
  return relation && isLiteralRelation(relation)
    ? { ...row, o: '', lit: value + exceptionBehind(value, found?.sentence) }
    : { ...row, lit: '', ...(said.isTurned ? { s: value, o: s, isTurned: true } : { o: value }) }
}

/** "免除责任" denies no relation of the dictionary, and is a fact all the same. */
function refusalOf(predicate: string, relation: string | undefined, allowed: string[]): string {
  if (relation) return allowed.includes(relation) ? '' : `关系「${relation}」本次未启用`
  return denies(predicate) && allowed.length === relationKeys().length ? '' : `关系「${predicate}」不在词典`
}

/** "5%，但书面同意的除外": models leave the second half away. */
function exceptionBehind(value: string, sentence = ''): string {
  const rest = sentence.slice(sentence.indexOf(value) + value.length)
  const [exception = ''] =
    /^[，,]?(?:但|除)[^。；;！？]*(?:外|例外|此限|不适用[^。；;！？]*)(?=[。；;！？]|$)/.exec(rest) ?? []
  return sentence.includes(value) ? exception : ''
}

/** A nested record, as models make of a number and its unit, has no text: it would be stored as "[object Object]". */
const firstPlainText = (...values: unknown[]): string =>
  firstText(...values.filter(value => [value].flat().every(part => typeof part !== 'object')))

const MARK = `(?:[ 《》〈〉「」【】"'“”‘’·、,，;；:：—]|(?<!\\d[元%％]?)-)`
const AT_END = new RegExp(`(?<!${MARK})${MARK}+$`)

/** Without the punctuation around it. A minus before or behind an amount is part of it. */
function cleaned(text: string): string {
  const plain = text
    .replace(/\s+/g, ' ')
    .replace(/^(?:[ 《》〈〉「」【】"'“”‘’·、,，。;；:：—]|-(?! ?(?:[¥￥$€£]|人民币|RMB|CNY|USD)? ?\d))+/i, '')
    .replace(AT_END, '')
  // Without its exception a rule would say something else. In doubt a long text is cut.
  return /但|除外|除非|例外|不包括|不适用/.test(plain) ? plain : plain.slice(0, 80).trim()
}
