/**
 * A result's text as the blocks of a document: without decoration, and without what the model said around it. Whatever
 * may be content stays: a line too many is seen, a lost one isn't.
 */
import { withoutEmphasis } from '../../documents/emphasis'
import { fencesIn } from '../../documents/fences'
import { markedWithFormulas } from '../../documents/formulas'
import { isTableRule, type TextTable, tableAt } from '../../documents/markdown-table'
import type { Alignment } from '../../documents/markup'
import { isClosing } from '../../documents/remarks'

export interface ExportLine {
  level: 'h1' | 'h2' | 'p'
  text: string
  alignment?: Alignment
  isCode?: true
  /** A blank line stands below it. */
  isParted?: true
}

export type ExportBlock = ExportLine | TextTable

const ONLY_DECORATION = /^[\s─━═－—–=*·.。~～|｜●■◆▶➤★☆※▪▫•>》《【】『』"“”-]{2,}$/
const EDGE = '[\\s●■◆▶➤★☆※▪▫•·—–═=*|>→-]'
/** "-5℃", ">5 米" and "= 12 m³" begin with a sign that means something, as does "★投标人须…" in a tender. */
const MEANT = '[->][\\d.￥¥$]|>=|(?<!=)=(?!=)|(?<![*★※])[*★※](?![\\s*★※]|.*[★※]\\s*$)'
const LEADING = new RegExp(`^(?:(?!${MEANT})${EDGE})+`)
const TRAILING = new RegExp(`(?<!${EDGE})${EDGE}+$`)
/** As in "1,250.00-", "A-", "含税*", "<b>" and "12*3 =". */
const MEANT_AT_END = /^(?:[-–—*>]|\s*=)$/
const RUNS = [/[─━═●■◆▶➤★☆※▪▫•>→]{2,}/g, /[|｜](?:\s*[|｜])+/g]
/** But "5——8 天" and "--help" need theirs. */
const DASHES = /(?<=[\d%])[-—–]{2,}(?=\d)|(?<![\p{L}\d])--(?=[a-z])|([-—–]{2,})/gu

const NUMERAL = '一二三四五六七八九十百零'
/** "Section 3 of the contract is void." is a sentence. */
const ENGLISH_H1 = '(?:Chapter|Section|Part) (?:\\d{1,3}|[IVX]{1,5})\\b(?=.{0,80}$)(?!.*[.,;]$)'
const H1 = new RegExp(
  `^(?:【[^】]{1,60}】|[${NUMERAL}]{1,4}[、.．]\\s*\\S|第[${NUMERAL}\\d]{1,4}[章节篇部分]|${ENGLISH_H1})`,
)
const H2 = new RegExp(`^(?:[（(][${NUMERAL}]{1,4}[）)]|\\d{1,3}\\.\\d{1,3}(?:\\.\\d{1,3})?\\s*\\S)`)
/** "#5 楼" is content. */
const HEADING = /^(#{1,6})\s+(\S.*)$/

export function parseBody(output: string): ExportBlock[] {
  const marked = markedWithFormulas(output)
  const lines = marked.map(({ text }) => text)
  const { code, marks } = fencesIn(lines)
  const blocks: ExportBlock[] = []
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    if (marks.has(at)) continue
    const found = code.has(at) ? undefined : tableAt(lines, at)
    const text = code.has(at) ? line.trimEnd() : found ? '' : cleanLine(line)
    const { alignment, isRoom } = marked[at]!
    if (isRoom) blocks.push({ level: 'p', text: '' })
    if (text && code.has(at)) blocks.push({ level: 'p', text, isCode: true })
    else if (text) {
      const isParted = at + 1 < lines.length && !lines[at + 1]!.trim()
      blocks.push({ ...lineOf(text), ...(alignment && { alignment }), ...(isParted && { isParted }) })
    }
    if (!found) continue
    blocks.push({ ...found.table, rows: found.table.rows.map(cells => cells.map(withoutEmphasis)) })
    at = found.end - 1
  }
  return withoutRemarks(blocks)
}

/** Its number says more of a heading's level than the marks in front. */
function lineOf(line: string): ExportLine {
  const [, marks = '', title = line] = HEADING.exec(line) ?? []
  const text = marks ? cleanLine(title.replace(/ #+$/, '')) : line
  const marked = marks ? (marks.length > 2 ? 'h2' : 'h1') : 'p'
  const isSentence = /[。；;]$/.test(text)
  return { level: isSentence ? marked : H1.test(text) ? 'h1' : H2.test(text) ? 'h2' : marked, text }
}

const NOUN = '(?:文件|成果|内容|文档)'
const DRIVE = '[A-Za-z]:[\\\\/]'
/** With an ending, or it may be the address of an interface. */
const PATH = new RegExp(`^(?:${DRIVE}\\S*|/(?:[^\\s/]+/)+[^\\s/]+\\.\\w{2,5})$`)
const SAVED = new RegExp(
  // What somebody is to do with a file has no "已" in front.
  `^[（(]?(?=${NOUN}|[^（）():：\\\\/]{0,60}[已我])[^（）()]{0,40}?${NOUN}已?(?:保存|生成|导出|输出|写入|落盘|存放)` +
    `(?:到|至|于|在|为|完成|成功)?[：:]?\\s*[“「\`]?(?:${DRIVE}|/[^\\s/]+/)[^，,；;。]*` +
    '(?:[，,；;。]\\s*(?:请|可|您|大小|共|约|如|格式).{0,40})?。?$',
)
const ENGLISH_SAVED = new RegExp(
  `^(?:I(?:['’]ve| have)? saved |(?:The|Your) (?:\\w+ )?(?:file|document|report) has been (?:saved|written|exported|created) )` +
    `.{0,40}?\\b(?:to|in|at|as|under):? ["“\`]?(?:${DRIVE}|/[^\\s/]+/)[^;]*$`,
  'i',
)
/** Tells where a file is. */
const isSavedNotice = (line: string): boolean => SAVED.test(line) || ENGLISH_SAVED.test(line)

function withoutRemarks(blocks: ExportBlock[]): ExportBlock[] {
  const is = (test: (text: string) => boolean) => (block: ExportBlock) => 'text' in block && test(block.text)
  // One path says where a file was saved. Several are what was asked for.
  const isPath = is(text => PATH.test(text))
  const isOnlyPath = blocks.filter(isPath).length === 1
  const isAside = (block: ExportBlock) => is(isSavedNotice)(block) || (isOnlyPath && isPath(block))
  const content = blocks.filter(block => !isAside(block))
  return content.slice(0, content.findLastIndex(block => !is(isClosing)(block)) + 1)
}

function cleanLine(raw: string): string {
  const line = raw
    // A script's output may hold any control character.
    .replace(/[\u0000-\u0008\u000a-\u001f\ufffe\uffff]/g, '')
    .trim()
  if (ONLY_DECORATION.test(line) || isTableRule(line)) return ''
  const bare = withoutEmphasis(line)
    .replace(LEADING, '')
    .replace(TRAILING, edge => (MEANT_AT_END.test(edge) ? edge : ''))
  // Code between backticks keeps its signs.
  const pieces = bare.split(/(`[^`]+`)/).map((piece, index) => (index % 2 === 0 ? withoutRuns(piece) : piece))
  return pieces.join('').trim()
}

const withoutRuns = (text: string): string =>
  RUNS.reduce((rest, run) => rest.replace(run, ' '), text)
    .replace(DASHES, (dashes, decoration) => (decoration ? ' ' : dashes))
    .replace(/ {2,}/g, ' ')
