/**
 * Sets what a model has written like a document, as its Markdown signs tell: headings, bold words, lists, quotes, code
 * and tables. No character is added, left out or moved, so the text is found, selected and copied as it was written. Only
 * the tags that place a line are left out.
 *
 * `typesetting.css` gives the looks. Everything is inline there, down to the cells of a table: what a browser copies gets
 * line breaks between blocks and tabs between cells.
 */
import { html, type Markup } from '../../drawing/html'
import { mayPlace, type Placing, placedLine } from './placed-lines'

interface Fence {
  signs: number
  /** Many models put a whole report between fences that say "markdown". */
  isDocument: boolean
}

/** One whose rows may go on. */
interface Table {
  /** The widths of its columns, which those rows keep. */
  columns: string
}

/** What a text leaves open behind itself: fences, the innermost last, tags that place the next lines, and then a table. */
export type Open = readonly (Fence | Placing | Table)[]

const fencesIn = (open: Open): Fence[] => open.filter(each => 'signs' in each)
const placingsIn = (open: Open): Placing[] => open.filter(each => 'side' in each)
const columnsIn = (open: Open): string | undefined => open.find(each => 'columns' in each)?.columns

interface Line {
  text: string
  /** Nothing after the last one, which may still grow. */
  end: string
}

export function typeset(text: string, before: Open = []): { markup: Markup; open: Open } {
  let fences = fencesIn(before)
  let placings = placingsIn(before)
  /** Of the table that the text ends with. */
  let columns: string | undefined
  const parts = text.split(/(\r?\n)/)
  const pieces: Markup[] = []
  // Ordinary lines that follow each other stand in one element: a browser takes its time for each.
  let ordinary: Markup[] = []
  const add = (...special: Markup[]) => {
    if (ordinary.length > 0) pieces.push(html`<span>${ordinary}</span>`)
    ordinary = []
    pieces.push(...special)
  }
  for (let place = 0; place < parts.length; place += 2) {
    const line = { text: parts[place]!, end: parts[place + 1] ?? '' }
    const behind = behindFence(line.text, fences)
    const isCode = isInCode(fences)
    const known = place === 0 ? columnsIn(before) : undefined
    if (behind || isCode) {
      add(html`<span class="set-code">${behind ? sign(line.text) : line.text}</span>${line.end}`)
      fences = behind ?? fences
    } else if (isRow(line.text) || isHead(line.text, parts[place + 2]) || (known && hasCells(line.text))) {
      const rows = rowsFrom(parts, place, known !== undefined)
      const widths = known ?? widthsOf(rows)
      add(tableOf(rows, widths, known !== undefined), html`${rows.at(-1)!.end}`)
      place += 2 * (rows.length - 1)
      if (!parts.slice(place + 2, place + 4).join('')) columns = widths
    } else {
      const placed = placedLine(line.text, placings, line.end === '')
      placings = placed.placings
      // Nothing but tags. A line left free to write on has a blank.
      if (line.text.trim() && /^[^\S\u00a0]*$/.test(placed.text)) continue
      const special = specialLine({ ...line, text: placed.text })
      const words = special ?? wordsOf(placed.text, line.end === '')
      const isAside = placed.text.trim() && placed.side && placed.side !== 'left'
      if (isAside) add(html`<span class="set-aside" data-side="${placed.side}">${words}</span>${line.end}`)
      else if (special) add(html`${special}${line.end}`)
      else ordinary.push(html`${words}${line.end}`)
    }
  }
  add()
  return { markup: html`${pieces}`, open: [...fences, ...placings, ...(columns ? [{ columns }] : [])] }
}

/** What a text leaves open, which needn't be set for that unless it ends with a row. */
export function openBehind(text: string, before: Open): Open {
  if (text.includes('|', text.lastIndexOf('\n', text.length - 2) + 1)) return typeset(text, before).open
  if (placingsIn(before).length > 0 || mayPlace(text)) return typeset(text, before).open
  const fences = fencesIn(before)
  if (!/`{3}|~{3}/.test(text)) return fences
  return text.split(/\r?\n/).reduce((open, line) => behindFence(line, open) ?? open, fences)
}

/** Every block of a text keeps those before it. */
const MOST_FENCES = 10

const isInCode = (fences: readonly Fence[]): boolean => fences.at(-1)?.isDocument === false

/** Nothing for a line that is no fence. */
function behindFence(line: string, fences: Fence[]): Fence[] | undefined {
  const start = line.trimStart()
  const signs = /^(?:`{3,}|~{3,})/.exec(start)?.[0].length ?? 0
  const words = start.slice(signs).trim()
  if (!signs || words.includes('`')) return undefined
  const language = words.split(/\s/, 1)[0]!
  const innermost = fences.at(-1)
  if (innermost && !language && signs >= innermost.signs) return fences.slice(0, -1)
  if (isInCode(fences)) return undefined
  return [...fences, { signs, isDocument: /^(markdown|md)$/i.test(language) }].slice(-MOST_FENCES)
}

const sign = (text: string): Markup => html`<span class="sign">${text}</span>`

const HEADING = /^( {0,3}(#{1,6})[ \t]+| {0,3}(#{2,6})(?=[^#\s]))/
const QUOTE = /^\s*(?:>[ \t]*)+/
const RULE = /^\s*([-*_])(?:[ \t]*\1){2,}\s*$/
/** What stands before the words of an item, or of a line that goes on with one. */
const ITEM = /^([ \t]*)(?:[-*+•]|\d{1,3}[.)])[ \t]+|^( {2,}|\t\s*)(?=\S)/

/** Nothing for an ordinary line. */
function specialLine({ text, end }: Line): Markup | undefined {
  const isOpen = end === ''
  if (!text.trim()) return isOpen ? undefined : html`<span class="set-blank">${text}</span>`
  if (RULE.test(text)) return sign(text)
  return headingOf(text, isOpen) ?? quoteOf(text, isOpen) ?? itemOf(text, isOpen)
}

function headingOf(text: string, isOpen: boolean): Markup | undefined {
  const [start, , spaced, close] = HEADING.exec(text) ?? []
  if (!start) return undefined
  const level = (spaced ?? close!).length
  return html`<b class="set-heading" data-level="${level}">${sign(start)}${wordsOf(text.slice(start.length), isOpen)}</b>`
}

function quoteOf(text: string, isOpen: boolean): Markup | undefined {
  const start = QUOTE.exec(text)?.[0]
  if (!start) return undefined
  return html`<span class="set-quote">${sign(start)}${wordsOf(text.slice(start.length), isOpen)}</span>`
}

/** In blanks. */
const DEEPEST = 20

function itemOf(text: string, isOpen: boolean): Markup | undefined {
  const [start, before, goingOn] = ITEM.exec(text) ?? []
  if (!start) return undefined
  const spaces = (before ?? goingOn!).replaceAll('\t', '    ').length
  // What goes on with an item stands below its words, as far in as its sign is wide.
  const depth = before === undefined ? (spaces > 3 ? spaces - 2 : 0) : spaces
  // Deeper, some words would stand beside the view. What is written stays whole, as everywhere.
  const blanks = depth > DEEPEST ? /^[ \t]*/.exec(start)![0] : ''
  const shown = blanks ? html`<span class="set-beyond">${blanks}</span>${start.slice(blanks.length)}` : start
  return html`<span class="set-item" style="--depth: ${Math.min(depth, DEEPEST)}"><span>${shown}</span>${wordsOf(text.slice(start.length), isOpen)}</span>`
}

/**
 * Data rather than words: thousands of marks or cells in one line would hold up the window for minutes. Such a line is
 * shown as it was written.
 */
const LONGEST_SET = 10_000
const MOST_COLUMNS = 100

/** Neither the powers in `2**3` and `4**5` nor a star that stands alone make words bold. */
const MARKED = String.raw`(?<!\w(?=\*\*\w))(\*\*(?=[^\s*])|${'`+'})(.{1,2000}?)`
const CLOSED = new RegExp(String.raw`${MARKED}(\1)`, 'g')
/** Where a text may still grow, its last mark counts before it is closed, so that no word changes its look later. */
const OPEN = new RegExp(String.raw`${MARKED}(\1|$)`, 'g')

/** How a model ends a line within a cell. */
const BREAK = /(<br ?\/?>)/i
const plainWords = (text: string): Markup =>
  text.includes('<')
    ? html`${text.split(BREAK).map((part, place) => (place % 2 ? html`<span class="sign set-break">${part}</span>` : part))}`
    : html`${text}`

function wordsOf(text: string, isOpen: boolean): Markup {
  if (text.length > LONGEST_SET) return html`${text}`
  if (!/[*`]/.test(text)) return plainWords(text)
  const pieces: Markup[] = []
  let place = 0
  for (const { 0: whole, 1: mark = '', 2: words = '', 3: close = '', index } of text.matchAll(isOpen ? OPEN : CLOSED)) {
    pieces.push(plainWords(text.slice(place, index)))
    const isBold = mark === '**'
    pieces.push(
      isBold
        ? html`<b>${sign(mark)}${wordsOf(words, !close)}${sign(close)}</b>`
        : html`<code>${sign(mark)}${words}${sign(close)}</code>`,
    )
    place = index + whole.length
  }
  return html`${pieces}${plainWords(text.slice(place))}`
}

const hasCells = (text: string): boolean =>
  text.includes('|') && text.length <= LONGEST_SET && text.split('|', MOST_COLUMNS + 2).length <= MOST_COLUMNS + 1
const isRow = (text: string): boolean => /^\s*\|/.test(text) && hasCells(text)
const isDivider = (text: string): boolean => hasCells(text) && text.includes('-') && /^[\s|:-]*$/.test(text)
/** Many tables have lines only between their cells. The one below their heads tells. */
const isHead = (text: string, next = ''): boolean => hasCells(text) && isDivider(next)

function rowsFrom(parts: readonly string[], place: number, isContinued: boolean): Line[] {
  const rows: Line[] = []
  let isTable = isContinued || isHead(parts[place]!, parts[place + 2])
  for (; place < parts.length; place += 2) {
    const text = parts[place]!
    if (!(isTable ? hasCells(text) : isRow(text))) break
    isTable ||= isDivider(text)
    rows.push({ text, end: parts[place + 1] ?? '' })
  }
  return rows
}

const cellsOfRow = ({ text }: Line): string[] => (isDivider(text) ? [] : cellsOf(text))

function tableOf(rows: readonly Line[], columns: string, isContinued: boolean): Markup {
  const drawn = rows.map((row, index) => {
    const { text, end } = row
    const cells = cellsOfRow(row).map(
      (cell, column) =>
        html`<span class="set-cell" style="width: var(--column-${column})">${cellWords(cell, end === '')}</span>`,
    )
    const shown = html`<span class="${cells.length > 0 ? 'set-row' : 'set-divider'}">${cells.length > 0 ? cells : text}</span>`
    return html`${shown}${index < rows.length - 1 && end}`
  })
  return html`<span class="set-table ${isContinued && 'continued'}" style="${columns}">${drawn}</span>`
}

/** Each begins with its line, if there is one before the first; the last one has the closing line too. */
function cellsOf(row: string): string[] {
  const cells = row.split(/(?<!\\)(?=\|)/)
  if (!cells[0]!.trim()) cells.splice(0, 2, cells[0]! + cells[1]!)
  if (cells.length > 1 && cells.at(-1)!.trim() === '|') cells.push(cells.splice(-2).join(''))
  return cells
}

function cellWords(cell: string, isOpen: boolean): Markup {
  const { start, words, close } = insideOf(cell)
  return html`${sign(start)}${wordsOf(words, isOpen)}${close.includes('|') ? sign(close) : close}`
}

/** The words of a cell between its lines and blanks. */
function insideOf(cell: string): { start: string; words: string; close: string } {
  const start = /^\s*\|?\s*/.exec(cell)![0]
  const rest = cell.slice(start.length)
  const words = rest.trimEnd().replace(/\|$/, '').trimEnd()
  return { start, words, close: rest.slice(words.length) }
}

interface Width {
  /** Of the longest cell. */
  whole: number
  /** With the longest word in one line, such as an amount, and room for some words where there are many. */
  least: number
}

const [NARROWEST, ROOMY, LONGEST_WORD] = [4, 7, 9]

/** In ems, near enough, with the room beside the words. */
function widthOf(cell: string): Width {
  const lines = insideOf(cell)
    .words.replace(/\*\*|`/g, '')
    .split(/<br ?\/?>/i)
  const longest = Math.max(...lines.flatMap(line => line.split(/[\s\u2e80-\uffef]/)).map(({ length }) => length))
  const whole = Math.max(...lines.map(lineWidth))
  const roomy = Math.min(Math.ceil(whole / 4), ROOMY)
  return { whole, least: Math.min(whole, Math.max(NARROWEST, roomy, Math.min(emsOf(longest), LONGEST_WORD))) }
}

function lineWidth(words: string): number {
  const wide = words.match(/[\u2e80-\uffef]/g)?.length ?? 0
  return emsOf(words.length - wide, wide)
}

const emsOf = (narrow: number, wide = 0): number => Math.ceil(wide + narrow * 0.65 + 1.3)

/**
 * A column is as wide as its longest cell where there is room. Long ones share what the others leave, and none gets too
 * narrow to be read.
 */
function widthsOf(rows: readonly Line[]): string {
  const widths: Width[] = []
  for (const [column, cell] of rows.flatMap(row => [...cellsOfRow(row).entries()])) {
    const { whole, least } = widthOf(cell)
    const known = widths[column]
    widths[column] = { whole: Math.max(known?.whole ?? 0, whole), least: Math.max(known?.least ?? 0, least) }
  }
  const shares = widths.map(({ whole, least }) => Math.sqrt(whole - least))
  const all = sumOf(widths.map(({ whole }) => whole))
  const allLeast = sumOf(widths.map(({ least }) => least))
  const allShares = sumOf(shares) || 1
  return widths
    .map(({ whole, least }, column) => {
      const share = (shares[column]! / allShares).toFixed(3)
      const shared = `${least}em + ${share} * max(0em, 100% - ${allLeast}em)`
      return `--column-${column}: min(${whole}em, max(${shared}, 100% - ${all - whole}em))`
    })
    .join('; ')
}

const sumOf = (numbers: readonly number[]): number => numbers.reduce((sum, number) => sum + number, 0)
