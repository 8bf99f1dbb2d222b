/** Rows of tables in Word files whose cells say something else, also in other columns. */
import { JOINS_ABOVE } from '../../../shared/handed-in'
import { emphasisRuns, withoutEmphasis } from '../emphasis'
import { DRAWN, type NewLine } from '../revision/body'
import { withBoldWords } from './asked-looks'
import { linesSaying, withText } from './cell-lines'
import { sourcesNear, withLookOfWord } from './cell-looks'
import { isGrouped, marked, withCellsIn } from './merged-cells'
import { withControlsFilled } from './paragraph-words'
import { inNewColumns, isParted, withColumns } from './row-columns'
import { type Cell, MERGED, startsOf } from './word-cells'
import { childIn } from './word-elements'

/** `rows` are those of its table. */
export function withCells(
  row: string,
  own: readonly Cell[],
  now: NewLine,
  rows: readonly (readonly Cell[])[] = [],
): string | undefined {
  const columns = now.columns ?? (isParted(own, now.cells ?? []) ? Array.from(now.cells!.keys()) : undefined)
  const { source, cells } = columns ? withColumns(row, own, columns, now.cells!, rows) : { source: row, cells: own }
  const wanted = textsFor(cells, now.cells ?? now.text.split('\t'))
  if (!wanted) return undefined
  const says = (cell: Cell, words: string) =>
    [cell.text, cell.above].some(own => words.replace(/\s/g, '') === own?.replace(/\s/g, ''))
  // New words are shown in bold by habit. Beside one that says the same, that is what is asked for.
  const isBoldMeant = cells.some((cell, at) => {
    const words = withoutEmphasis(wanted[at]!).trim()
    return words !== '' && words !== wanted[at]!.trim() && !cell.isMerged && says(cell, words)
  })
  const saying = (cell: Cell, said: string): string | undefined => {
    const words = withoutEmphasis(said).trim()
    if (words === JOINS_ABOVE) return marked(cell.source, { says: '', ...(!cell.isMerged && { was: cell.text }) })
    if (cell.isMerged) return marked(cell.source, { says: words, was: cell.above })
    const inBold = (text: string) => (isBoldMeant ? withBoldWords(text, emphasisRuns(said)) : text)
    if (says(cell, words) && !isPartedAnew(cell, words)) return inBold(cell.source)
    if (cell.hasTable) return undefined
    const text =
      withLookOfWord(cell, words, rows) ?? withText(cell, said, sourcesNear(cell, own, rows), cells, now.isQuoted)
    const isInGroup = isGrouped(rows, startsOf(own)[own.indexOf(cell)])
    const isTitle = isInGroup || MERGED.test(childIn(cell.source, 'w:tcPr'))
    return text && isTitle
      ? marked(inBold(text), { ...(isInGroup && { says: words }), was: cell.text })
      : text && inBold(text)
  }
  const changed = cells.flatMap((cell, at) => {
    const text = saying(cell, wanted[at]!)
    return text === undefined ? [] : { own: cell.source, source: text }
  })
  if (changed.length < cells.length) return undefined
  const written = withControlsFilled(source, withCellsIn(source, changed))
  return columns ? inNewColumns(written) : written
}

/** Whether it says the same in more lines. Who writes it in one may have left out where they end. */
const isPartedAnew = (cell: Cell, words: string): boolean =>
  !cell.isMerged &&
  !cell.hasTable &&
  !DRAWN.test(cell.source) &&
  words.split(/[\v\n]/).filter(line => line.trim()).length > Math.max(1, linesSaying(cell).length)

/** Models leave out the empty places of cells that go over several columns. */
function textsFor(cells: readonly Cell[], wanted: readonly string[]): readonly string[] | undefined {
  if (wanted.length === cells.length) return wanted
  const columns = cells.reduce((sum, { width }) => sum + width, 0)
  if (wanted.length === columns) return startsOf(cells).map(start => wanted[start]!)
  const filled = wanted.filter(text => text.trim())
  if (filled.length !== cells.filter(({ text }) => text.trim()).length) return undefined
  return cells.map(({ text }) => (text.trim() ? filled.shift()! : text))
}
