/**
 * Cells that go over the rows of a group, and say of each what group it is. They keep doing so when rows come and go: a
 * row that has lost its group would belong to the one above.
 */
import type { Piece } from '../revision/body'
import { wordsIn } from './paragraph-words'
import {
  BEFORE_MERGE,
  BEGINNING,
  type Cell,
  cellAt,
  cellsWithWidths,
  lastRowIn,
  MERGED,
  newCell,
  startsOf,
  withWidth,
} from './word-cells'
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
const SAYS = / w:says="([^"]*)"/

/** What stands in the place of a row that is to go, until all of its table is known. */
export const goneRow = (row: string): string => (MERGED.test(row) ? row.replace(/^<w:tr\b[^<>]*>/, GONE) : '')

/** A cell that belongs to the one above, with what a new version says there. That may be what another group is called. */
export const sayingCell = (cell: string, words: string): string =>
  cell.replace('<w:tc', () => `<w:tc w:says="${encodeURIComponent(words)}"`)

const withoutSaying = (source: string): string => source.replace(new RegExp(SAYS, 'g'), '')

/**
 * The tables in a text without the rows that are gone. What the merged cells of these say is said by the next row then, and
 * a row that has got to another group has a cell of its own.
 */
export function withGroupsKept(source: string): string {
  if (!source.includes(GONE) && !SAYS.test(source)) return source
  return elementsIn(source)
    .map(element => {
      const [start, end] = element.inner
      const content = withGroupsKept(element.source.slice(start, end))
      const kept = element.name === 'w:tbl' ? withoutSaying(rowsKept(content)) : content
      return element.source.slice(0, start) + kept + element.source.slice(end)
    })
    .join('')
}

const wordsOf = (cell = ''): string => wordsIn(cell).replace(/\s/g, '')
const isBelow = (cell: string): boolean => /<w:vMerge\b(?![^<>]*restart)/.test(childIn(cell, 'w:tcPr'))

function rowsKept(table: string): string {
  const rows = elementsIn(table).map(({ source }) => source)
  /** The cells that say what group the row above belongs to, and what group others belonged to before, by columns. */
  const [titles, before] = [new Map<number, string>(), new Map<number, string>()]
  for (const [at, row] of rows.entries()) {
    if (!/^<w:tr\b/.test(row)) continue
    const cells = cellsWithWidths(row)
    const isGone = row.startsWith(GONE)
    const now = cells.map(({ source, width }, index) => {
      const column = startsOf(cells)[index]!
      const [title, old] = [titles.get(column), before.get(column)]
      if (!isBelow(source)) {
        if (isGone) leaveTitle(rows, at + 1, column, source, title)
        else {
          titles.set(column, source)
          before.delete(column)
        }
        return source
      }
      const said = SAYS.exec(source)?.[1]
      const words = said === undefined ? wordsOf(old) : decodeURIComponent(said).replace(/\s/g, '')
      if (isGone || !title || words === '' || words === wordsOf(title)) return source
      const own = words === wordsOf(old) ? old! : newCell(title, decodeURIComponent(said!), BEGINNING).source
      if (own === old) before.delete(column)
      else if (!old) before.set(column, title)
      titles.set(column, withWidth(own, width))
      return titles.get(column)!
    })
    rows[at] = isGone ? '' : withCellsIn(row, cells, now)
  }
  return rows.join('')
}

/** To the next row, if that belongs to the same group and nobody has said otherwise. */
function leaveTitle(rows: string[], at: number, column: number, cell: string, title: string | undefined): void {
  const row = rows[at] ?? ''
  const cells = /^<w:tr\b/.test(row) ? cellsWithWidths(row) : []
  const index = startsOf(cells).indexOf(column)
  const next = cells[index]?.source
  if (!next || !isBelow(next) || SAYS.test(next) || wordsOf(title) === wordsOf(cell)) return
  const now = cells.map(({ source }, place) => (place === index ? cell : source))
  rows[at] = withCellsIn(row, cells, now)
}

/** Two of them may be alike. */
function withCellsIn(row: string, cells: readonly { source: string }[], now: readonly string[]): string {
  let [changed, at] = ['', 0]
  for (const [index, { source }] of cells.entries()) {
    const start = row.indexOf(source, at)
    changed += row.slice(at, start) + now[index]!
    at = start + source.length
  }
  return changed + row.slice(at)
}
