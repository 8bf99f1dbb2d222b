/** New rows of a table in a Word file. */
import { JOINS_ABOVE } from '../../../shared/handed-in'
import type { Piece } from '../revision/body'
import type { Line } from '../revision/lines'
import type { NewList } from '../revision/list-places'
import { withoutItsNumber } from './cell-lines'
import { inSizeOf, isBare, rowsOf, withLookOfWord } from './cell-looks'
import { cellBelow, isGrouped, levelsOfHead, marked } from './merged-cells'
import { wordsIn } from './paragraph-words'
import {
  type Cell,
  cellAt,
  cellsWithWidths,
  lastRowIn,
  MERGED,
  newCell,
  startsOf,
  type Wide,
  withWidth,
} from './word-cells'
import { childIn, elementsIn } from './word-elements'

/**
 * One behind another, which looks like the nearest one that isn't the table's head. `source` is the other one as it is
 * now, with what has come behind it.
 */
export function newRow(
  source: string,
  behind: Piece,
  pieces: readonly Piece[],
  texts: readonly string[],
  newList: NewList,
): string {
  const rows = pieces.filter(({ block, lines: [line] }) => block === behind.block && line?.cells)
  const known = behind.table ? rowsOf(behind.table) : []
  const head = rows.slice(0, levelsOfHead(known))
  const isHead = (row: Piece) => head.includes(row) || /<w:tblHeader\b/.test(row.source)
  const next = isHead(behind) ? rows.slice(rows.indexOf(behind)).find(row => !isHead(row)) : undefined
  const above = isHead(behind) ? undefined : cellsWithWidths(lastRowIn(source) ?? lastRowIn(behind.source)!)
  // Below new pictures, their names look like those below the others.
  const lines = Math.max(...texts.map(text => text.split('\v').length))
  const beside = (next && lastRowIn(next.source)) ?? lastRowIn(source, lines) ?? lastRowIn(behind.source)!
  const end = rows.indexOf(behind) + 1
  const near = [...rows.slice(0, end).reverse(), ...rows.slice(end)].filter(row => !isHead(row))
  const like = rowNamedLike(rows, texts, beside) ?? rowLike(beside, texts, near)
  const [opening = ''] = /^<w:tr\b[^>]*>(?:<w:(?:tblPrEx|trPr)\b.*?<\/w:(?:tblPrEx|trPr)>)*/s.exec(like) ?? []
  const cells = placesLike(cellsWithWidths(like), texts).map(({ text: written, place, width, source: own }) => {
    const inColumn = known.flatMap(row => row[startsOf(row).indexOf(place)]?.lines ?? [])
    const counted = inColumn.find(({ number }) => number)
    const text = withoutItsNumber(written, counted)
    const over = above ? cellAt(above, place).source : ''
    const isInGroup = MERGED.test(childIn(over, 'w:tcPr'))
    if (isInGroup || isGrouped(known, place) || text === JOINS_ABOVE)
      return marked(withWidth(cellBelow(isInGroup ? over : own), width), { says: text === JOINS_ABOVE ? '' : text })
    const cell = asCell(own)
    const cellOf = (said: string) => newCell(own, said).source
    // Behind "1)", what a cell lists doesn't count on from the one above.
    const isList = text.trim() !== '' && /^\D?1\D/.test(written.trim()) && text !== written
    const source = isList ? withOwnList(cellOf(text), newList) : cellOf(text)
    const sized = !cell.text && isBare(own) ? inSizeOf([like], source) : source
    return withWidth(withLookOfWord(cell, text.trim(), known) ?? sized, width)
  })
  return `${opening.replace(/<w:tblHeader\b[^<>]*\/>/, '')}${cells.join('')}</w:tr>`
}

function withOwnList(cell: string, newList: NewList): string {
  const [, depth = '0', id] = /<w:numPr><w:ilvl w:val="(\d)"\/><w:numId w:val="(\d+)"\/>/.exec(cell) ?? []
  return id
    ? cell.replaceAll(`<w:numId w:val="${id}"/>`, `<w:numId w:val="${newList({ id, depth: Number(depth) })}"/>`)
    : cell
}

/** Titles of groups and sums go over several columns. Such a new row looks like those with texts in the same places, and others don't. */
function rowLike(beside: string, texts: readonly string[], near: readonly Piece[]): string {
  const filledIn = (cells: readonly string[]) => cells.flatMap((text, at) => (text.trim() ? at : [])).join()
  const saysThere = ({ cells = [], typed = '' }: Line) =>
    [cells, typed.split('\t')].some(own => filledIn(own) === filledIn(texts))
  const cells = cellsWithWidths(beside)
  const nearest = near.find(({ lines: [line] }) => saysThere(line!))
  const same = nearest?.lines[0]?.starts && nearest
  const isWide = cells.some(({ width }) => width > 1)
  // As it is now: its table may have got a column.
  const starts = startsOf(cells).filter((_, at) => wordsIn(cells[at]!.source).trim())
  if (isWide && starts.join() === filledIn(texts)) return beside
  const other = same ?? (isWide ? near.find(({ lines: [line] }) => !line!.starts) : undefined)
  return (other && lastRowIn(other.source)) ?? beside
}

/** "丁方（盖章）：" is a label like "甲方（盖章）：", with as much room below it. Others begin with the same word, such as sums. */
function rowNamedLike(rows: readonly Piece[], texts: readonly string[], beside: string): string | undefined {
  const nameOf = (cells: readonly string[]) => {
    const first = cells.find(text => text.trim())?.replace(/\s/g, '') ?? ''
    if (/[：:]$/.test(first)) return first.slice(first.search(/[（(：:]/))
    return /\d/.test(first) ? '' : first
  }
  const name = nameOf(texts)
  const named = name && rows.findLast(({ lines: [line] }) => nameOf(line!.cells!) === name)
  const row = named ? lastRowIn(named.source) : undefined
  // Not where the columns are others now.
  const widthsOf = (own: string) => own.match(/<w:tcW\b[^<>]*>/g)?.join()
  return row && widthsOf(row) === widthsOf(beside) ? row : undefined
}

/** Where a row's texts stand, and like which cells. Models leave out the empty places of cells that go over several columns. */
function placesLike(cells: readonly Wide[], texts: readonly string[]): (Wide & { text: string; place: number })[] {
  const starts = startsOf(cells)
  const columns = starts.at(-1)! + cells.at(-1)!.width
  if (texts.length === cells.length) return cells.map((cell, at) => ({ ...cell, text: texts[at]!, place: starts[at]! }))
  if (texts.length > columns) return texts.map((text, place) => ({ ...cellAt(cells, place), width: 1, text, place }))
  return cells.flatMap(({ source, width }, at) => {
    const [text = '', ...others] = texts.slice(starts[at]!, starts[at]! + width)
    const isOne = others.every(other => !other.trim())
    return isOne
      ? { source, width, text, place: starts[at]! }
      : [text, ...others].map((own, index) => ({ source, width: 1, text: own, place: starts[at]! + index }))
  })
}

const asCell = (source: string): Cell => {
  const [cell] = elementsIn(source)
  const paragraphs = elementsIn(source.slice(...cell!.inner)).filter(({ name }) => name === 'w:p')
  const lines = paragraphs.map(({ source: own }) => ({ source: own, text: wordsIn(own), number: '' }))
  const text = lines
    .map(line => line.text)
    .join(' ')
    .trim()
  return { ...cell!, text, lines, hasTable: false, width: 1, isMerged: false }
}
