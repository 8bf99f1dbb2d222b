/** New tables of a Word file, which look like the nearest one there that has a head and a list below it. */
import { emphasisRuns } from '../emphasis'
import type { Piece } from '../revision/body'
import { table } from '../word-writer'
import { columnWidths } from '../word-writer/column-widths'
import { rowsOf } from './cell-looks'
import { type Cell, newCell } from './word-cells'

type Rows = readonly (readonly string[])[]

const FIGURE = /^[\s\d.,%‰+¥￥$€£-]+$/
/** In half points, where a document leaves it to its styles. */
const USUAL_SIZE = 21

/** `near` begins with the nearest piece. */
export function newTable(rows: Rows, near: readonly Piece[]): string {
  const lists = near.filter(isFirstOfList)
  const twin = lists.find(({ lines: [head] }) => head!.cells!.join() === rows[0]!.join())
  const like = twin ?? lists[0]
  const { opening, closing } = like?.table ?? { opening: '', closing: '' }
  const [look = '', grid = ''] = opening.split('<w:tblGrid>')
  const own = Array.from(grid.matchAll(/\bw:w="(\d+)"/g), ([, width]) => Number(width))
  const room = own.reduce((sum, width) => sum + width, 0)
  if (!like || room === 0) return plainTable(rows)
  const [head, list] = rowsOf(like.table!) as [Cell[], Cell[]]
  const [, size = USUAL_SIZE] = /<w:sz w:val="(\d+)"/.exec(list[0]!.source) ?? []
  const runs = rows.map(cells => cells.map(cell => emphasisRuns(cell)))
  const shares = () => columnWidths(runs, Math.floor(room / (Number(size) * 5)))
  const widths = twin ? own : shares().map(share => Math.floor(share * room))
  const columns = widths.map(width => `<w:gridCol w:w="${width}"/>`).join('')
  const written = rows.map((cells, at) => {
    const written = cells.map((text, column) => {
      const { source } = at === 0 ? (head[column] ?? head.at(-1)!) : cellLike(list, text, column)
      return newCell(source, text).source.replace(/<w:tcW\b[^<>]*\/>/, `<w:tcW w:w="${widths[column]}" w:type="dxa"/>`)
    })
    const [row] = /^<w:tr\b[^<>]*>(?:<w:trPr>.*?<\/w:trPr>)?/s.exec(like.source) ?? ['<w:tr>']
    return `${at === 0 ? row : row.replace(/<w:tblHeader\b[^<>]*\/>/, '')}${written.join('')}</w:tr>`
  })
  return `${look}<w:tblGrid>${columns}</w:tblGrid>${written.join('')}${closing}`
}

/** Forms, and what only sets texts side by side, are no lists. */
function isFirstOfList({ table, lines: [line] }: Piece): boolean {
  const [head = [], row = []] = table ? rowsOf(table) : []
  const isPlain = ({ width, isMerged, hasTable, lines }: Cell) =>
    width === 1 && !isMerged && !hasTable && lines.length > 0
  return (
    head.length > 1 &&
    row.length === head.length &&
    [...head, ...row].every(isPlain) &&
    head.every(({ text }) => text.trim() && !/[：:]$/.test(text.trim())) &&
    line?.cells?.join() === head.map(({ text }) => text).join()
  )
}

/** Figures stand like figures, wherever their column is. */
const cellLike = (row: readonly Cell[], text: string, column: number): Cell => {
  const isSameKind = (cell: Cell | undefined) => cell && FIGURE.test(cell.text) === FIGURE.test(text)
  return [row[column], ...row].find(isSameKind) ?? row[column] ?? row.at(-1)!
}

/** Its head is bold by itself: the document needn't know the styles of our own files, and some programs take a table apart then. */
const plainTable = (rows: Rows): string =>
  table({
    rows: rows.map((cells, at) =>
      cells.map(cell => emphasisRuns(cell).map(run => (at > 0 ? run : { ...run, bold: true }))),
    ),
    alignments: [],
    size: USUAL_SIZE,
  }).replaceAll('<w:pStyle w:val="TableHeading"/>', '<w:keepNext/><w:jc w:val="center"/>')
