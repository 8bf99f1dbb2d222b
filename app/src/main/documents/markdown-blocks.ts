/**
 * The little of Markdown that drafts are written in: headings, lists, tables, lines, bold and italic words, and the few
 * tags of `markup.ts`. Whatever else a text holds stays as it is written.
 */
import { bilingual } from '../../system/user-language'
import { emphasisRuns, type Run } from './emphasis'
import { fencesIn } from './fences'
import { markedWithFormulas } from './formulas'
import { isTableRule, type TextTable, tableAt } from './markdown-table'
import type { Alignment } from './markup'
import { isPicturePlace } from './picture-places'

/** How a block begins, in Markdown and in Chinese outlines. In doubt a piece goes on in the line before it. */
export const BLOCK_START =
  /^(?:#{1,6}\s|[-*•]\s|\d{1,3}[.、]|\||>|```|第[\d一二三四五六七八九十百]{1,4}[章节]|[一二三四五六七八九十]{1,3}、|在此插入图片|Insert picture here)/

/** Without a style it is body text. */
export interface TextBlock {
  runs: Run[]
  style?: string
  isTitle?: true
  alignment?: Alignment
  /** The next line follows at once, as in an address. */
  isClose?: true
  /** On a page of its own. */
  isOnNewPage?: true
  /** How many blanks stand before a line of code. */
  blanks?: number
  /** In a line of its own. Where there is no such file, the line stays as it is written. */
  picture?: NamedPicture
}

export interface NamedPicture {
  path: string
  words: string
  /** As it is written behind it: "50%" of the text's width, or "8cm". */
  width?: string
}

export interface TableBlock {
  rows: Run[][][]
  alignments: (Alignment | undefined)[]
}

export type Block = TextBlock | TableBlock

const PICTURE = /^!\[([^\]]*)\]\((.+)\)(?:\{([^{}]*)\})?$/
const WIDTH = /\bwidth\s{0,9}[=:]\s{0,9}["']?([\d.]+\s{0,9}[a-z%]*)/i

/** Of what stands in braces behind a picture. */
export const widthIn = (look: string): string | undefined => WIDTH.exec(look)?.[1]

export function pictureIn(line: string): NamedPicture | undefined {
  const [, words = '', target, look = ''] = PICTURE.exec(line.trim()) ?? []
  if (target === undefined) return undefined
  // A title may stand behind the path.
  const path = target.trim().replace(/ ["'][^"']*["']$/, '')
  const width = widthIn(look)
  return { words, path: path.trim().replace(/^<|>$/g, ''), ...(width && { width }) }
}

export const withoutPictures = (text: string): string =>
  text
    .split('\n')
    .filter(line => !pictureIn(line))
    .join('\n')

const BLACK = '000000'
const HEADING = /^(#{1,6})\s+(.*)$/s
/** Not of underscores: those are a form's blanks to fill in. */
const LINE = /^(?:(?:-\s*){3,}|(?:\*\s*){3,})$/
/** No line to cut along: "- - - 剪开 - - -". */
const BULLET = /^[-*•]\s+(?![-*•]\s)/
const NUMBER = /^(?:\d{1,3}[.)]\s|\d{1,3}、|[（(]\d{1,3}[）)])/
/** Word has styles for as many. */
const MOST_LEVELS = 5

export function markdownBlocks(markdown: string): Block[] {
  const marked = markedWithFormulas(markdown)
  const lines = marked.map(({ text }) => text)
  const { code, marks } = fencesIn(lines)
  const levelOf = listLevels()
  const blocks: Block[] = []
  const pages = new Set<number>()
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!.trimEnd()
    if (marked[at]!.isNewPage) pages.add(blocks.length)
    if (marked[at]!.isRoom) blocks.push({ runs: [] })
    if (!line || marks.has(at) || (isTableRule(line) && !code.has(at))) continue
    const found = code.has(at) ? undefined : tableAt(lines, at)
    if (found) blocks.push(tableOf(found.table))
    else if (code.has(at)) blocks.push(codeOf(line))
    else {
      const block = aligned(paragraphOf(line, levelOf(line)), marked[at]!.alignment)
      blocks.push(lines[at + 1]?.trim() ? { ...block, isClose: true } : block)
    }
    if (found) at = found.end - 1
  }
  markTitles(blocks, pages)
  centreCaptions(blocks)
  for (const at of [...pages].reverse()) {
    const block = blocks[at]
    if (block && 'runs' in block) block.isOnNewPage = true
    else if (block) blocks.splice(at, 0, { runs: [], isOnNewPage: true })
  }
  return blocks.length > 0
    ? blocks
    : [{ runs: [{ text: markdown.slice(0, 2000) || bilingual('（空文档）', '(empty document)') }] }]
}

const tableOf = ({ rows, alignments }: TextTable): TableBlock => ({
  rows: rows.map((cells, row) => cells.map(text => emphasisRuns(text, row === 0 ? { color: BLACK } : {}))),
  alignments,
})

const aligned = (block: TextBlock, alignment?: Alignment): TextBlock => (alignment ? { ...block, alignment } : block)

const codeOf = (line: string): TextBlock => ({
  runs: [{ text: line.trim() }],
  style: 'Code',
  blanks: blanksBefore(line),
})

function paragraphOf(line: string, level: number): TextBlock {
  const [, marks, title = ''] = HEADING.exec(line) ?? []
  if (marks) return { style: `Heading${marks.length}`, runs: emphasisRuns(title, { color: BLACK }) }
  // Several tabs put a signature where it belongs.
  const text = (level === 0 && /^\t{2,}\S/.test(line) ? line : line.trim()).trimEnd()
  // Bold and blue is how users mark such a place by hand, and what the picture steps look for.
  if (isPicturePlace(text)) return { runs: [{ text, bold: true, color: '0000FF' }] }
  const picture = pictureIn(text)
  if (picture) return { runs: [{ text }], picture }
  if (LINE.test(text)) return { style: 'Line', runs: [] }
  if (BULLET.test(text))
    return { style: numbered('ListBullet', level + 1), runs: emphasisRuns(text.replace(BULLET, '')) }
  return { ...(level > 0 && { style: numbered('ListContinue', level) }), runs: emphasisRuns(text) }
}

/** Word's own names: the first of a kind has no number. */
const numbered = (style: string, level: number): string =>
  level === 1 ? style : `${style}${Math.min(level, MOST_LEVELS)}`

/** In how many items of lists the next line stands. Models indent by two, three or four blanks. */
function listLevels(): (line: string) => number {
  const items: number[] = []
  return line => {
    const blanks = blanksBefore(line)
    while (items.length > 0 && items.at(-1)! >= blanks - 1) items.pop()
    const text = line.trim()
    const level = items.length
    if (BULLET.test(text) || NUMBER.test(text)) items.push(blanks)
    return level
  }
}

const blanksBefore = (line: string): number => /^[ \t]*/.exec(line)![0].replaceAll('\t', '    ').length

/**
 * What it begins with is the document's name, unless that is the first of several chapters. Each letter of many has its own,
 * and so has a second copy on the page.
 */
function markTitles(blocks: readonly Block[], pages: ReadonlySet<number>): void {
  const titles = blocks.flatMap((block, at) => ('runs' in block && block.style === 'Heading1' ? { block, at } : []))
  const said = ({ runs }: TextBlock) => runs.map(({ text }) => text).join('')
  const isOwn = ({ block, at }: (typeof titles)[number]) => pages.has(at) || said(block) === said(titles[0]!.block)
  if (titles[0]?.at !== 0 || !titles.every(isOwn)) return
  for (const { block } of titles) block.isTitle = true
}

/** What a picture shows stands below it, in italics. */
function centreCaptions(blocks: Block[]): void {
  for (const [at, block] of blocks.entries()) {
    const above = blocks[at - 1]
    if (!above || !('picture' in above) || !('runs' in block) || block.style) continue
    if (block.runs.length > 0 && block.runs.every(({ italics }) => italics)) block.alignment ??= 'center'
  }
}
