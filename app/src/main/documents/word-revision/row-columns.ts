/** Rows of tables in Word files with other columns, each as wide as it was. */
import type { Columns } from '../revision/body'
import { widthOf } from '../word-writer/column-widths'
import { inUsualShade } from './cell-looks'
import { marked } from './merged-cells'
import { wordsIn } from './paragraph-words'
import { BEGINNING, type Cell, cellsWithWidths, newCell, startsOf, type Wide, withWidth } from './word-cells'
import { childIn, elementsIn } from './word-elements'

/** Some repeat what a wide cell says in each of its columns. */
const isOther = (first: string, said: string): boolean => said.trim() !== '' && said.trim() !== first.trim()

/** Whether a wide cell has other texts in its columns now. */
export const isParted = (own: readonly Cell[], texts: readonly string[]): boolean => {
  const starts = startsOf(own)
  const isWhole = texts.length === starts.at(-1)! + own.at(-1)!.width
  return (
    isWhole &&
    own.some(({ width }, at) => {
      const [first = '', ...others] = texts.slice(starts[at]!, starts[at]! + width)
      return others.some(text => isOther(first, text))
    })
  )
}

/** What merges the cells of a new column in a head of several rows, which has wide cells above others. */
function mergeInHead(rows: readonly (readonly Cell[])[], own: readonly Cell[]): string {
  const at = rows.indexOf(own)
  const isBelow = (row: readonly Cell[]) => row.some(({ isMerged }) => isMerged)
  const isHead = rows[0]?.some(({ width }) => width > 1) && rows.slice(1, Math.max(1, at) + 1).every(isBelow)
  return !isHead || rows.length < 2 ? '' : at === 0 ? BEGINNING : '<w:vMerge/>'
}

/** The row with cells for these columns. The new ones look like those beside them. */
export function withColumns(
  row: string,
  own: readonly Cell[],
  columns: Columns,
  texts: readonly string[],
  rows: readonly (readonly Cell[])[],
): { source: string; cells: readonly Cell[] } {
  const starts = startsOf(own)
  const merge = mergeInHead(rows, own)
  // What a head of several levels has no name for in its first one belongs to the name before it.
  const isHead = own === rows[0] && own.some(({ width }) => width > 1) && own.every(({ text }) => text.trim())
  const ownerOf = (column: number | undefined) =>
    column === undefined ? undefined : own.findLast((_, index) => starts[index]! <= column)
  /** Which cell each was, and which one it is a part of. */
  const cells: (Cell & { of: Cell | undefined; owner: Cell | undefined; says: string })[] = []
  for (const [place, column] of columns.entries()) {
    const last = cells.at(-1)
    const next = columns.slice(place + 1).find(each => each !== undefined)
    // A cell that goes over several columns goes over a new one between or behind them, too, unless that says something there.
    const isUnnamed = (isHead || (last?.of?.width ?? 1) > 1) && !texts[place]?.trim()
    const isWide = last?.of && (ownerOf(next) === last.of || isUnnamed)
    const text = texts[place]!
    // So does the next one where that says what it has said.
    const other = ownerOf(next)
    const isNext = other !== undefined && other.width > 1 && text.trim() !== '' && text.trim() === other.text.trim()
    const owner = ownerOf(column) ?? (isWide ? last.of : isNext ? other : undefined)
    const isMore = owner !== undefined && last?.owner === owner
    // The free place behind a new head is a part of it, where the one beside it is as wide.
    const isInHead = last && !last.of && !owner && !text.trim() && last.text.trim()
    const beside = isInHead ? cells.findLast(cell => cell.of)?.of : undefined
    if ((isMore && !isOther(last!.says, text)) || (last && beside && last.width < beside.width)) last.width++
    else if (owner && !isMore) cells.push({ ...owner, width: 1, of: owner, owner, says: text })
    else {
      const merged = merge === BEGINNING || !text.trim() ? merge : ''
      const free = last && !last.text.trim() && text.trim() ? cells.findLast(cell => cell.text.trim()) : undefined
      const cell = newCell((free ?? last ?? own[0]!).source, text, merged)
      const shaded = inUsualShade(cell.source, own).replace('<w:tcW', `$&${NEW}`)
      const source = merged && merged !== BEGINNING ? marked(shaded, { says: '' }) : shaded
      cells.push({ ...cell, source, width: 1, of: undefined, owner, says: text })
    }
  }
  for (const cell of cells) {
    if ((cell.of?.width ?? 1) === cell.width) continue
    const source = withWidth(cell.source, cell.width)
    cell.inner = [cell.inner[0], cell.inner[1] + source.length - cell.source.length]
    cell.source = source
  }
  let source = ''
  let at = 0
  let written = 0
  for (const cell of own) {
    const start = row.indexOf(cell.source, at)
    source += row.slice(at, start)
    at = start + cell.source.length
    // New ones stand behind the cell that they follow.
    const last = cells.findLastIndex(({ of }) => of === cell)
    let end = last < 0 ? written : last + 1
    while (end > 0 && cells[end] && !cells[end]!.of) end++
    for (; written < end; written++) source += cells[written]!.source
  }
  return { source: source + row.slice(at), cells }
}

const ANEW = ' w:columns="anew"'

const NEW = ' w:new="1"'

/** Marks a row with other columns, until all rows of its table have them. */
export const inNewColumns = (row: string): string => row.replace('<w:tr', `$&${ANEW}`)

const sumOf = (widths: readonly number[]): number => widths.reduce((sum, width) => sum + width, 0)

/**
 * A table whose rows have other columns now is as wide as it was. Each keeps its width, and what a new one takes comes from
 * those that have more than their texts need.
 */
export function fittedTable(marked: string): string {
  if (!marked.includes(ANEW)) return marked
  const table = marked.replaceAll(ANEW, '')
  return withWidths(table).replaceAll(NEW, '')
}

function withWidths(table: string): string {
  const [element] = elementsIn(table)
  if (element?.name !== 'w:tbl') return table
  const parts = elementsIn(element.source.slice(...element.inner))
  const grid = parts.find(({ name }) => name === 'w:tblGrid')
  const rows = parts.filter(({ name }) => name === 'w:tr').map(({ source }) => cellsWithWidths(source))
  const columns = Math.max(0, ...rows.map(cells => sumOf(cells.map(({ width }) => width))))
  const old = Array.from(grid?.source.matchAll(/<w:gridCol\b[^<>]*\bw:w="(\d+)"/g) ?? [], ([, width]) => Number(width))
  const even = rows.find(cells => cells.length === columns)
  if (!grid || !even || sumOf(old) === 0) return table
  const own = even.map(({ source }) => Number(/<w:tcW\b[^<>]*\bw:w="(\d+)"/.exec(childIn(source, 'w:tcPr'))?.[1] ?? 0))
  const widths = widthsWithin(
    sumOf(old),
    own,
    needsIn(rows, columns),
    even.map(({ source }) => source.includes(NEW)),
  )
  const fitted = parts.map(({ name, source }) => {
    if (name === 'w:tblGrid')
      return `<w:tblGrid>${widths.map(width => `<w:gridCol w:w="${width}"/>`).join('')}</w:tblGrid>`
    if (name !== 'w:tr') return source
    let [row, column] = [source, 0]
    for (const cell of cellsWithWidths(source)) {
      const width = sumOf(widths.slice(column, column + cell.width))
      column += cell.width
      const look = childIn(cell.source, 'w:tcPr')
      const now = look.replace(/<w:tcW\b[^<>]*\/>/, own =>
        own.includes('"dxa"') ? `<w:tcW w:w="${width}" w:type="dxa"/>` : own,
      )
      row = row.replace(cell.source, () => cell.source.replace(look, () => now))
    }
    return row
  })
  return element.source.slice(0, element.inner[0]) + fitted.join('') + table.slice(element.inner[1])
}

function widthsWithin(
  room: number,
  own: readonly number[],
  needs: readonly Need[],
  isNew: readonly boolean[],
): number[] {
  if (own.includes(0)) return own.map(() => Math.round(room / own.length))
  const least = own.map((width, at) => (isNew[at] ? 0 : Math.min(width, needs[at]!.most)))
  const left = (room - sumOf(least)) / isNew.filter(Boolean).length
  const even = room / own.length
  // A new one that says nothing below its head is there to be written in.
  const wide = own.map((width, at) => {
    const { most, filled } = needs[at]!
    return isNew[at] ? Math.min(filled > 1 ? most : Math.max(most, even), Math.max(left, even)) : width
  })
  const spare = wide.map((width, at) => width - (isNew[at] ? width : least[at]!))
  const over = sumOf(wide) - room
  const part = over > 0 ? Math.min(1, over / Math.max(1, sumOf(spare))) : 0
  const widths = wide.map((width, at) => width - part * spare[at]!)
  return widths.map(width => Math.round((width * room) / sumOf(widths)))
}

interface Need {
  /** For its longest line, with the edges of its cell. */
  most: number
  /** How many of its cells say something. */
  filled: number
}

function needsIn(rows: readonly (readonly Wide[])[], columns: number): Need[] {
  const needs = Array.from({ length: columns }, (): Need => ({ most: 0, filled: 0 }))
  for (const cells of rows) {
    for (const [at, column] of startsOf(cells).entries()) {
      const { source, width } = cells[at]!
      const size = Number(/<w:sz w:val="(\d+)"/.exec(source)?.[1] ?? 21)
      const line = Math.max(...source.split('</w:p>').map(paragraph => widthOf(wordsIn(paragraph))))
      const need = needs[column]!
      if (width > 1) continue
      need.most = Math.max(need.most, 5 * size * line + 240)
      if (line > 0) need.filled++
    }
  }
  return needs
}
