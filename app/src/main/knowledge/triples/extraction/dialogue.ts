/** What a model is asked about one piece of text, and what is taken from its reply. */

import type { JsonPiece } from '../../../../system/lenient-json'
import { readPieces } from '../../../../system/model-replies'
import { trimmed } from '../../../../system/util'
import { firstText } from '../store/records'
import { dictPrompt, isLiteralRelation, normalizePredicate, relationKeys } from './dictionary'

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

文件名：${fileName}（第 ${index}/${total} 段）
文本：
${chunk.slice(0, 20_000).toWellFormed()}`,
})

/** Models put their list into an object, write its items line by line, or give a single one. */
export function parseTriples(reply: string): { items: unknown[]; isWhole: boolean } {
  const pieces = readPieces(reply)
  const isWhole = pieces.length > 0 ? pieces.every(({ isCut }) => !isCut) : !/[{[]\s*["'“{]/.test(reply)
  return { items: pieces.flatMap(({ value }) => itemsIn(value)), isWhole }
}

function itemsIn(value: JsonPiece['value']): unknown[] {
  if (Array.isArray(value)) return value
  const isItem = firstText(value.subject, value.s, value.主语) !== ''
  return isItem ? [value] : (Object.values(value).find(Array.isArray) ?? [])
}

export interface Row {
  s: string
  p: string
  o: string
  lit: string
  note: string
}

export function normalizeTriples(items: unknown[], dictKeys: string[]) {
  const allowed = relationKeys(dictKeys)
  const rows = new Map<string, Row>()
  const dropped: { reason: string; item: unknown }[] = []
  for (const item of items) {
    if (typeof item !== 'object' || !item) continue
    const row = rowOf(item as Record<string, unknown>, allowed)
    if (typeof row === 'string') {
      dropped.push({ reason: row, item })
      continue
    }
    const saying = [row.s, row.p, row.o, row.lit].join('\n')
    if (!rows.has(saying)) rows.set(saying, row)
  }
  return { rows: [...rows.values()], dropped }
}

/** Or the reason why the item gives none. */
function rowOf(item: Record<string, unknown>, allowed: string[]): Row | string {
  const subject = firstPlainText(item.subject, item.s, item.主语)
  const predicate = firstText(item.predicate, item.p, item.relation, item.关系)
  const object = firstPlainText(item.object, item.o, item.宾语, item.value, item.lit)
  if (!subject || !object) return '主语或宾语为空'
  const p = normalizePredicate(predicate)
  if (!p) return `关系「${predicate}」不在词典`
  if (!allowed.includes(p)) return `关系「${p}」本次未启用`
  const [s, value] = [cleaned(subject), cleaned(object)]
  if (!s || !value) return '清洗后主语或宾语为空'
  const isValue = isLiteralRelation(p)
  return { s, p, o: isValue ? '' : value, lit: isValue ? value : '', note: trimmed(item.note).slice(0, 200) }
}

/** A nested record, as models make of a number and its unit, has no text: it would be stored as "[object Object]". */
const firstPlainText = (...values: unknown[]): string =>
  firstText(...values.filter(value => [value].flat().every(part => typeof part !== 'object')))

/** Without the punctuation around it. A minus before a digit is part of the number. */
const cleaned = (text: string): string =>
  text
    .replace(/\s+/g, ' ')
    .replace(/^(?:[ 《》〈〉「」【】"'“”‘’·、,，。;；:：—]|-(?!\d))+/, '')
    .replace(/[ 《》〈〉「」【】"'“”‘’·、,，;；:：—-]+$/, '')
    .slice(0, 80)
    .trim()
