/** Signs that stand beside each other, as lines of words. Wide gaps that lie below each other part columns. */
import type { Box, Sign } from './geometry'

export interface Word extends Box {
  text: string
  /** It begins its line, or stands behind a gap that is wider than a blank. */
  isApart: boolean
}

export type Line = Word[]

/** Against the height of the signs. */
const WIDE_GAP = 0.85

export function linesOf(signs: readonly Sign[]): Line[] {
  const lines: Line[] = []
  let line: Line | undefined
  let isBlankBefore = false
  for (const sign of signs) {
    if (sign.text === '\n') line = undefined
    else if (!sign.text.trim()) isBlankBefore = true
    else {
      const word = line?.at(-1)
      if (!line || !word || !isBeside(sign, word)) {
        line = [{ ...sign, isApart: true }]
        lines.push(line)
      } else if (isBlankBefore) {
        line.push({ ...sign, isApart: sign.left - word.right > WIDE_GAP * (word.top - word.bottom) })
      } else {
        word.text += sign.text
        word.left = Math.min(word.left, sign.left)
        word.right = Math.max(word.right, sign.right)
      }
      isBlankBefore = false
    }
  }
  return lines
}

/** Raised and lowered signs belong to their line too. */
function isBeside(sign: Box, word: Box): boolean {
  const [middle, wordMiddle] = [(sign.top + sign.bottom) / 2, (word.top + word.bottom) / 2]
  return (middle <= word.top && middle >= word.bottom) || (wordMiddle <= sign.top && wordMiddle >= sign.bottom)
}

export const textOfLine = (line: Line): string => line.map(({ text }) => text).join(' ')

/** Lines with wide gaps that follow each other are the rows of a table, whose cells keep their columns. */
export function textOfLines(lines: readonly Line[]): string[] {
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
