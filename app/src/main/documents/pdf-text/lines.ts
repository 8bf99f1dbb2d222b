/** Signs that stand beside each other, as lines of words. Wide gaps that lie below each other part columns. */
import { type Box, GAP, type Sign } from './geometry'

export interface Word extends Box {
  text: string
  /** It begins its line, or stands behind a gap that is wider than a blank. */
  isApart: boolean
  /** How much room is left before it, where no blank stands there. */
  gap?: number
}

export type Line = Word[]

/** Against the height of the signs. */
const WIDE_GAP = 0.85
const WIDEST_SPACING = 1.2
const SAME_SPACING = 0.1
const LEAST_SPACED = 3
const SAME_HEIGHT = 0.2
const LONGEST_CELL = 12

export function linesOf(signs: readonly Sign[]): Line[] {
  const lines: Line[] = []
  let line: Line | undefined
  let before: string | undefined
  let isBroken = false
  for (const sign of signs) {
    if (sign.text === '\n') isBroken = true
    else if (!sign.text.trim()) before = before === undefined ? sign.text : before + sign.text
    else {
      const word = line?.at(-1)
      if (!line || !word || !isBeside(sign, word) || (isBroken && !goesOn(sign, word))) {
        line = [{ ...sign, isApart: true }]
        lines.push(line)
      } else if (before !== undefined) {
        const gap = sign.left - word.right
        const isApart = gap > WIDE_GAP * heightOf(word)
        line.push({ ...sign, isApart, ...(before === GAP && { gap }) })
      } else {
        word.text += sign.text
        word.left = Math.min(word.left, sign.left)
        word.right = Math.max(word.right, sign.right)
      }
      before = undefined
      isBroken = false
    }
  }
  return lines.map(withoutSpacing)
}

const heightOf = ({ top, bottom }: Box): number => top - bottom
const middleOf = ({ top, bottom }: Box): number => (top + bottom) / 2

/** Where Chinese and Latin type take turns, the library often sees a new line that is none. */
const goesOn = (sign: Box, word: Box): boolean =>
  Math.abs(sign.left - word.right) < SAME_SPACING * heightOf(word) && sign.right > word.right

/** Titles are often set with the same room between all their signs. Those are one word. */
function withoutSpacing(line: Line): Line {
  const words: Line = []
  for (let at = 0; at < line.length; ) {
    const first = line[at]!
    const { gap: spacing = Infinity } = line[at + 1] ?? {}
    let end = at + 1
    while (end < line.length && isSpaced(line[end - 1]!, line[end]!, spacing)) end++
    const text = line
      .slice(at, end)
      .map(word => word.text)
      .join('')
    if (end - at < LEAST_SPACED) end = at + 1
    words.push(end > at + 1 ? { ...first, text, right: line[end - 1]!.right } : first)
    at = end
  }
  return words
}

/** Ticks and figures keep their blanks: "□ 是 √ 否". */
const HAN = /^\p{Script=Han}$/u

const isSpaced = (word: Word, next: Word, spacing: number): boolean =>
  HAN.test(word.text) &&
  HAN.test(next.text) &&
  next.gap !== undefined &&
  next.gap < WIDEST_SPACING * heightOf(word) &&
  Math.abs(next.gap - spacing) < SAME_SPACING * heightOf(word)

/** Raised and lowered signs belong to their line too. */
function isBeside(sign: Box, word: Box): boolean {
  const [middle, wordMiddle] = [middleOf(sign), middleOf(word)]
  return (middle <= word.top && middle >= word.bottom) || (wordMiddle <= sign.top && wordMiddle >= sign.bottom)
}

export const textOfLine = (line: Line): string => line.map(({ text }) => text).join(' ')

/** Lines with wide gaps that follow each other are the rows of a table, whose cells keep their columns. */
export function textOfLines(parts: readonly Line[]): string[] {
  const lines = wholeRows(parts)
  const texts: string[] = []
  let rows: Line[] = []
  const endTable = () => {
    texts.push(...(rows.length > 1 ? rowsInColumns(rows) : rows.map(textOfLine)))
    rows = []
  }
  for (const line of lines) {
    if (line.some(({ isApart }, index) => isApart && index > 0)) rows.push(line)
    else {
      endTable()
      texts.push(textOfLine(line))
    }
  }
  endTable()
  return texts
}

/**
 * Some programs draw a table in several rounds: column by column, or cells in mixed type last. Columns of running text
 * stand side by side too, but their lines are long.
 */
function wholeRows(lines: readonly Line[]): readonly Line[] {
  const rows: Line[] = []
  let [parts, cells] = [0, 0]
  for (const line of [...lines].sort(([a], [b]) => middleOf(b!) - middleOf(a!))) {
    const row = rows.at(-1)
    if (row && middleOf(row[0]!) - middleOf(line[0]!) < SAME_HEIGHT * heightOf(line[0]!)) {
      parts++
      if (!overlap(row, line) && [row, line].every(hasCells)) cells++
      row.push(...line)
    } else rows.push([...line])
  }
  return cells > 1 && cells === parts ? rows.map(row => row.sort((a, b) => a.left - b.left)) : lines
}

const overlap = (row: Line, line: Line): boolean =>
  line.some(({ left, right }) => row.some(word => left < word.right && right > word.left))

/** No piece is longer than a cell's line. */
function hasCells(line: Line): boolean {
  let start = 0
  return line.every(({ left, right, isApart, top, bottom }) => {
    if (isApart) start = left
    return right - start < LONGEST_CELL * (top - bottom)
  })
}

function rowsInColumns(rows: readonly Line[]): string[] {
  const columns = columnsOf(rows)
  return rows.map(row => {
    const cells = columns.map(() => [] as string[])
    for (const { left, right, text } of row) {
      const column = columns.findLastIndex(from => from <= (left + right) / 2)
      cells[Math.max(column, 0)]!.push(text)
    }
    return cells
      .map(cell => cell.join(' '))
      .join('\t')
      .trimEnd()
  })
}

function columnsOf(rows: readonly Line[]): number[] {
  const piecesOf = (row: Line) => row.filter(({ isApart }) => isApart).length
  const most = Math.max(...rows.map(piecesOf))
  const columns = startsOf(rows.flat())
  // A row with few pieces may be a heading over several columns.
  return columns.length < most ? startsOf(rows.filter(row => piecesOf(row) * 2 > most).flat()) : columns
}

/** Columns are parted by what is free in all rows. Words that only follow others there are the rest of a text. */
function startsOf(words: Line): number[] {
  const columns: { left: number; right: number; isOwn: boolean }[] = []
  for (const { left, right, isApart } of words.sort((a, b) => a.left - b.left)) {
    const column = columns.at(-1)
    if (!column || left > column.right) columns.push({ left, right, isOwn: isApart })
    else {
      column.right = Math.max(column.right, right)
      column.isOwn ||= isApart
    }
  }
  return columns.filter(({ isOwn }) => isOwn).map(({ left }) => left)
}
