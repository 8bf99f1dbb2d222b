/** New tables of a Word file, which look like the nearest one there that has a head and a list below it. */
import { emphasisRuns } from '../emphasis'
import type { Piece } from '../revision/body'
import { hasHead, hasPicture, isFree, table } from '../word-writer'
import { columnWidths } from '../word-writer/column-widths'
import { rowsOf } from './cell-looks'
import { type Cell, newCell } from './word-cells'

type Rows = readonly (readonly string[])[]

const FIGURE = /^[\s\d.,%‰+¥￥$€£-]+$/
/** In half points, where a document leaves it to its styles. */
const USUAL_SIZE = 21

/** `near` begins with the nearest piece. */
export function newTable(given: Rows, near: readonly Piece[]): string {
  const rows = given.length > 1 && isFree(given[0]!) ? given.slice(1) : given
  const isHeaded = hasHead(given)
  // Photos side by side are no list.
  const lists = rows[0]!.some(hasPicture) ? [] : near.flatMap(listFrom)
  const twin = lists.find(({ head }) => head.map(({ text }) => text).join() === rows[0]!.join())
  const like = twin ?? lists[0]
  if (!like) return plainTable(given)
  const [, size = USUAL_SIZE] = /<w:sz w:val="(\d+)"/.exec(like.row[0]!.source) ?? []
  const runs = rows.map(cells => cells.map(cell => emphasisRuns(cell)))
  const room = like.widths.reduce((sum, width) => sum + width, 0)
  const shares = () => columnWidths(runs, Math.floor(room / (Number(size) * 5)))
  const widths = twin ? like.widths : shares().map(share => Math.floor(share * room))
  const written = rows.map((texts, at) => {
    const cells = texts.map((text, column) => {
      const { source } =
        at === 0 && isHeaded ? (like.head[column] ?? like.head.at(-1)!) : cellLike(like.row, text, column)
      return newCell(source, text).source.replace(/<w:tcW\b[^<>]*\/>/, `<w:tcW w:w="${widths[column]}" w:type="dxa"/>`)
    })
    const opening = at === 0 && isHeaded ? like.opening : like.opening.replace(/<w:tblHeader\b[^<>]*\/>/, '')
    return `${opening}${cells.join('')}</w:tr>`
  })
  const columns = widths.map(width => `<w:gridCol w:w="${width}"/>`).join('')
  return `${like.look}<w:tblGrid>${columns}</w:tblGrid>${written.join('')}${like.closing}`
}

interface List {
  head: readonly Cell[]
  /** The first one below it. */
  row: readonly Cell[]
  widths: readonly number[]
  /** Of the table. */
  look: string
  closing: string
  /** Of a row. */
  opening: string
}

/** By its first row. Forms, and what only sets texts side by side, are no lists. */
function listFrom({ table, source }: Piece): List | [] {
  const [head = [], ...rows] = table ? rowsOf(table) : []
  const names = new Set(head.map(({ text }) => text))
  // A head may go over several rows.
  const row = rows.find(cells => !cells.some(({ isMerged, above = '' }) => isMerged && names.has(above)))
  const isName = ({ text }: Cell) => text.trim() !== '' && !/[：:]$/.test(text.trim())
  if (!table || !row || head.length < 2 || !head.every(isName) || !source.includes(head[0]!.source)) return []
  if (row.length < head.length || row.some(({ hasTable, lines }) => hasTable || lines.length === 0)) return []
  const [look = '', grid = ''] = table.opening.split('<w:tblGrid>')
  const widths = Array.from(grid.matchAll(/\bw:w="(\d+)"/g), ([, width]) => Number(width))
  const [opening] = /^<w:tr\b[^<>]*>(?:<w:trPr>.*?<\/w:trPr>)?/s.exec(source) ?? ['<w:tr>']
  return widths.length > 0 ? { head, row, widths, look, closing: table.closing, opening } : []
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
      cells.map(cell => emphasisRuns(cell).map(run => (at > 0 || !hasHead(rows) ? run : { ...run, bold: true }))),
    ),
    alignments: [],
    size: USUAL_SIZE,
  }).replaceAll('<w:pStyle w:val="TableHeading"/>', '<w:keepNext/><w:jc w:val="center"/>')
