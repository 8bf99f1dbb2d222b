/**
 * Cells that go over the rows of a group, and say of each what group it is. They keep doing so when rows come and go: a
 * row that has lost its group would belong to the one above.
 */
import type { Piece } from './body'
import { BEFORE_MERGE, BEGINNING, type Cell, cellAt, cellsWithWidths, lastRowIn, MERGED, startsOf } from './word-cells'
import { childIn, elementsIn } from './word-elements'

/**
 * In a column whose cells go over the rows of a group, that of a group with one row goes over a new one, too. `source` is
 * the row that it comes behind, and `above` what that says.
 */
export function withGroupOpen(
  source: string,
  behind: Piece,
  pieces: readonly Piece[],
  texts: readonly string[],
  above: readonly string[] = behind.lines[0]!.cells!,
): string {
  const rows = pieces.filter(({ block, lines: [line] }) => block === behind.block && line?.cells)
  const isIn = (row: Piece, column: number, merge: RegExp) =>
    merge.test(childIn(cellAt(cellsWithWidths(lastRowIn(row.source)!), column).source, 'w:tcPr'))
  const isGrouped = (column: number) =>
    rows.some(row => isIn(row, column, MERGED)) &&
    rows.every(row => row.lines[0]!.cells![column]!.trim() || isIn(row, column, MERGED))
  const own = lastRowIn(source)
  if (!own || texts.length !== above.length) return source
  const cells = cellsWithWidths(own)
  const row = startsOf(cells).reduce((changed, column, at) => {
    const cell = cells[at]!.source
    const isFree = !texts[column]?.trim() && above[column]?.trim() && !MERGED.test(cell)
    if (!isFree || !isGrouped(column)) return changed
    return changed.replace(cell, () => cell.replace(BEFORE_MERGE, `$&${BEGINNING}`))
  }, own)
  return source.replace(own, () => row)
}

/** Whether a cell that says nothing any longer belongs to the one above: in its column, all others say what group a row is of. */
export function joinsAbove(cell: Cell, row: readonly Cell[], rows: readonly (readonly Cell[])[]): boolean {
  const column = startsOf(row)[row.indexOf(cell)]!
  const columnOf = (each: readonly Cell[]) => each[startsOf(each).indexOf(column)]
  const above = rows[rows.indexOf(row) - 1]
  const isGroup = (each: Cell | undefined) => each !== undefined && MERGED.test(childIn(each.source, 'w:tcPr'))
  return (
    isGroup(cell) &&
    above !== undefined &&
    isGroup(columnOf(above)) &&
    rows.every(each => {
      const own = columnOf(each)
      return !own || own.isMerged || own.text.trim() !== ''
    })
  )
}

const GONE = '<w:tr w:gone="1">'

/** What stands in the place of a row that is to go, until all of its table is known. */
export const goneRow = (row: string): string => (MERGED.test(row) ? row.replace(/^<w:tr\b[^<>]*>/, GONE) : '')

const textIn = (cell: string): string =>
  Array.from(cell.matchAll(/<w:t(?: [^<>]*)?>([^<]*)/g), ([, text]) => text).join('')

/** The table without the rows that are gone. What their merged cells say is said by the next row then. */
export function withGroupsKept(table: string): string {
  if (!table.includes(GONE)) return table
  const [element] = elementsIn(table)
  const rows = elementsIn(element!.source.slice(...element!.inner)).map(({ source }) => source)
  /** What each column says of the row above. */
  const titles = new Map<number, string>()
  for (const [at, row] of rows.entries()) {
    const cells = /^<w:tr\b/.test(row) ? cellsWithWidths(row) : []
    const isGone = row.startsWith(GONE)
    for (const [index, column] of startsOf(cells).entries()) {
      const { source } = cells[index]!
      if (isBelow(source)) continue
      if (!isGone) titles.set(column, textIn(source))
      else if (rows[at + 1]?.startsWith('<w:tr') && titles.get(column) !== textIn(source))
        rows[at + 1] = withTitle(rows[at + 1]!, column, source)
    }
    if (isGone) rows[at] = ''
  }
  return table.slice(0, element!.inner[0]) + rows.join('') + table.slice(element!.inner[1])
}

const isBelow = (cell: string): boolean => /<w:vMerge\b(?![^<>]*restart)/.test(childIn(cell, 'w:tcPr'))

function withTitle(row: string, column: number, title: string): string {
  const cells = cellsWithWidths(row)
  const own = cells[startsOf(cells).indexOf(column)]?.source
  return own && isBelow(own) ? row.replace(own, () => title) : row
}
