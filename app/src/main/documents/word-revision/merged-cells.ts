/**
 * Cells that go over the rows of a group, and say of each what group it is in. Rows come, go and change places. Each stays in
 * its group unless its author names another one, and the cells are merged anew as the rows stand then.
 */
import { wordsIn } from './paragraph-words'
import { BEFORE_MERGE, BEGINNING, type Cell, cellsWithWidths, MERGED, newCell, startsOf, withWidth } from './word-cells'
import { childIn } from './word-elements'

const BELOW = '<w:vMerge/>'
/** What is known of a changed or a new cell until all rows have their places. */
interface Mark {
  /** What its author says that its row belongs to; empty for whatever the cell above says. */
  says?: string
  /** What it has said itself, or the cell that it belonged to. */
  was?: string | undefined
}

export const marked = (cell: string, mark: Mark): string =>
  cell.replace('<w:tc', () => `<w:tc w:mark="${encodeURIComponent(JSON.stringify(mark))}"`)
const MARK = / w:mark="([^"]*)"/

/** One that belongs to the cell above it. */
export const cellBelow = (like: string): string =>
  `<w:tc>${childIn(like, 'w:tcPr').replace(MERGED, '')}<w:p/></w:tc>`.replace(BEFORE_MERGE, `$&${BELOW}`)

/** How many rows a table's head has: below wide cells, it has more levels. */
export function levelsOfHead(rows: readonly (readonly Cell[])[]): number {
  const below = rows.findIndex((row, at) => at > 0 && !row.some(({ isMerged }) => isMerged))
  return rows[0]?.some(({ width }) => width > 1) ? Math.max(1, below) : 1
}

/** Whether cells of a column go over several rows, and none is free: what says nothing belongs to the cell above then. */
export function isGrouped(rows: readonly (readonly Cell[])[], column: number | undefined): boolean {
  const cells = rows.slice(levelsOfHead(rows)).flatMap(row => row[startsOf(row).indexOf(column!)] ?? [])
  return cells.some(({ isMerged }) => isMerged) && cells.every(({ isMerged, text }) => isMerged || text.trim() !== '')
}

export interface GroupedRow {
  source: string
  /** What each column has said of it, with what it shares with the row above. */
  was: readonly string[]
  isMoved: boolean
}

interface Title {
  cell: { source: string }
  name: string
  /** What rows have said that are in its group now if they don't say anything else. */
  before: string[]
}

const bare = (text: string): string => text.replace(/\s/g, '')

/** `known` are the rows that the table has had. */
export function withGroups(rows: readonly GroupedRow[], known: readonly (readonly Cell[])[]): string[] {
  const titles = new Map<number, Title>()
  const read = rows.map(({ source }) => cellsWithWidths(source).map(cell => ({ ...cell, own: cell.source })))
  for (const [at, cells] of read.entries()) {
    const { was, isMoved } = rows[at]!
    let isAnew = false
    for (const [index, column] of startsOf(cells).entries()) {
      const cell = cells[index]!
      const found = MARK.exec(cell.source)?.[1]
      const mark: Mark | undefined = found && JSON.parse(decodeURIComponent(found))
      cell.source = cell.source.replace(MARK, '')
      const merge = MERGED.exec(childIn(cell.source, 'w:tcPr'))?.[0]
      const isBelow = merge !== undefined && !merge.includes('restart')
      const before = mark ? mark.was : was[column]
      // What has come below another name says its own again.
      const says = mark?.says ?? (isMoved && merge && !isBelow ? wordsIn(cell.source) : undefined)
      const name = says || (isBelow && !(mark && isMoved) && before) || ''
      const title = titles.get(column)
      const isKnown = says ? bare(name) === title?.name && !isAnew : title?.before.includes(bare(name))
      if (title && (isBelow || says !== undefined) && (!name || isKnown)) {
        if (!isBelow) {
          cell.source = cellBelow(cell.source)
          title.before.push(bare(before ?? ''))
        }
        if (!MERGED.test(childIn(title.cell.source, 'w:tcPr')))
          title.cell.source = title.cell.source.replace(BEFORE_MERGE, `$&${BEGINNING}`)
        continue
      }
      const isInGroups = merge !== undefined || (title && MERGED.test(childIn(title.cell.source, 'w:tcPr')))
      isAnew ||= says !== undefined || isInGroups === true
      if (isBelow && name) {
        const same = known.flat().find(each => each.text === name && !each.isMerged && MERGED.test(each.source))
        const like = same?.source.replace(MERGED, '') ?? newCell(title?.cell.source ?? cell.source, name).source
        cell.source = withWidth(like, cell.width)
      }
      const said = bare(name || wordsIn(cell.source))
      titles.set(column, { cell, name: said, before: isBelow ? [said] : [said, bare(before ?? '')] })
    }
  }
  return rows.map(({ source }, at) => withCellsIn(source, read[at]!))
}

/** The row with other cells. Two of them may be alike. */
export function withCellsIn(row: string, cells: readonly { own: string; source: string }[]): string {
  let [changed, at] = ['', 0]
  for (const { own, source } of cells) {
    const start = row.indexOf(own, at)
    changed += row.slice(at, start) + source
    at = start + own.length
  }
  return changed + row.slice(at)
}
