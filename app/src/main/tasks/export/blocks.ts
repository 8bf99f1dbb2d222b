/**
 * A result's text as the blocks of a document: without decoration, and without what the model said around it. Whatever
 * may be content stays: a line too many is seen, a lost one isn't.
 */
import type { Run } from '../../documents/emphasis'
import { markdownBlocks, type TableBlock, type TextBlock } from '../../documents/markdown-blocks'
import { isClosing } from '../../documents/remarks'

export interface ExportLine extends TextBlock {
  level: 'title' | 'h1' | 'h2' | 'p'
}

export type ExportBlock = ExportLine | TableBlock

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

export const parseBody = (output: string): ExportBlock[] =>
  withoutRemarks(markdownBlocks(output).flatMap(block => ('rows' in block ? block : lineOf(block))))

export const textOf = ({ runs }: Pick<TextBlock, 'runs'>): string => runs.map(({ text }) => text).join('')

/** Nothing for a line that only decorates. A line without words is left to write on. */
function lineOf(block: TextBlock): ExportLine | [] {
  const { style = '', isTitle } = block
  if (style === 'Code' || (!style && block.runs.length === 0)) return { ...block, level: 'p' }
  const runs = withoutDecoration(block)
  const text = textOf({ runs })
  if (!text) return []
  const [, depth] = /^Heading(\d)/.exec(style) ?? []
  const marked = !depth ? 'p' : isTitle ? 'title' : Number(depth) > 2 ? 'h2' : 'h1'
  // Its number says more of a heading's level than the marks in front.
  const level = /[。；;]$/.test(text) ? marked : H1.test(text) ? 'h1' : H2.test(text) ? 'h2' : marked
  return { ...block, runs, level }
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
  const is = (test: (text: string) => boolean) => (block: ExportBlock) => 'runs' in block && test(textOf(block))
  // One path says where a file was saved. Several are what was asked for.
  const isPath = is(text => PATH.test(text))
  const isOnlyPath = blocks.filter(isPath).length === 1
  const isAside = (block: ExportBlock) => is(isSavedNotice)(block) || (isOnlyPath && isPath(block))
  const content = blocks.filter(block => !isAside(block))
  return content.slice(0, content.findLastIndex(block => !is(isClosing)(block)) + 1)
}

function withoutDecoration({ runs, style }: TextBlock): Run[] {
  const text = textOf({ runs })
  if (ONLY_DECORATION.test(text)) return []
  const start = LEADING.exec(text)?.[0].length ?? 0
  const edge = TRAILING.exec(text)?.[0] ?? ''
  const closing = style?.startsWith('Heading') ? (/ #+$/.exec(text)?.[0] ?? edge) : edge
  const end = text.length - (MEANT_AT_END.test(closing) ? 0 : closing.length)
  return within(runs, start, end).map(run => ({ ...run, text: withoutRuns(run.text) }))
}

/** What stands between two places of their text. */
function within(runs: readonly Run[], start: number, end: number): Run[] {
  let at = 0
  return runs.flatMap(run => {
    const from = at
    at += run.text.length
    const text = run.text.slice(Math.max(0, start - from), Math.max(0, end - from))
    return text ? { ...run, text } : []
  })
}

/** Code between backticks keeps its signs. */
const withoutRuns = (text: string): string =>
  text
    .split(/(`[^`]+`)/)
    .map((piece, index) => (index % 2 === 0 ? withoutSigns(piece) : piece))
    .join('')

const withoutSigns = (text: string): string =>
  RUNS.reduce((rest, run) => rest.replace(run, ' '), text)
    .replace(DASHES, (dashes, decoration) => (decoration ? ' ' : dashes))
    .replace(/ {2,}/g, ' ')
