/**
 * In many tables a word has its own look wherever it stands: a day off is grey, and what is late is on red. Whoever puts
 * another such word in a cell means its look, too.
 */
import { paragraphFrom } from './new-paragraph'
import type { Cell } from './word-cells'
import { childIn } from './word-elements'

const SHADE = /<w:shd\b[^<>]*\/>/
/** Word wants it before these. */
const BEHIND_SHADE = /<w:(?:noWrap|tcMar|textDirection|tcFitText|vAlign|hideMark)\b|<\/w:tcPr>/

const shadeOf = ({ source }: Cell): string => SHADE.exec(childIn(source, 'w:tcPr'))?.[0] ?? ''
const LOOKS = new WeakMap<Cell, string>()
function lookOf(cell: Cell): string {
  const known = LOOKS.get(cell)
  if (known !== undefined) return known
  const look = shadeOf(cell) + childIn(cell.source.slice(Math.max(0, cell.source.search(/<w:r[ >]/))), 'w:rPr')
  LOOKS.set(cell, look)
  return look
}

const ROWS = new WeakMap<object, Cell[][]>()
/** What has been read of a table. */
export function rowsOf(table: object): Cell[][] {
  const rows = ROWS.get(table) ?? []
  ROWS.set(table, rows)
  return rows
}

/** The cell with that word; nothing where the table shows it like any other. */
export function withLookOfWord(cell: Cell, word: string, rows: readonly (readonly Cell[])[]): string | undefined {
  const places = rows.flatMap(cells => cells.map((each, column) => ({ each, cells, column })))
  const saying = (text: string) => places.filter(({ each }) => each.text === text && each.lines.length === 1)
  const others = saying(word)
  const like = others[0]?.each
  if (!word || !like || cell.lines.length !== 1) return undefined
  const [own, look] = [lookOf(cell), lookOf(like)]
  const isOwn = (each: Cell | undefined) => each !== undefined && lookOf(each) === own
  // That of a whole row or column is none of a word.
  const isOther = (each: Cell) => each.text.trim() !== '' && lookOf(each) !== look
  const isOfWord = others.some(({ cells, column }) => cells.some(isOther) && rows.some(row => isOwn(row[column])))
  const isSure = others.every(({ each }) => lookOf(each) === look) && saying(cell.text).every(({ each }) => isOwn(each))
  if (look === own || !isOfWord || !isSure) return undefined
  const properties = childIn(cell.source, 'w:tcPr').replace(SHADE, '')
  const shaded = properties.replace(BEHIND_SHADE, next => shadeOf(like) + next)
  const opening = cell.source.slice(0, cell.source.indexOf('>') + 1)
  return opening + shaded + paragraphFrom(like.lines[0]!.source, word) + cell.source.slice(cell.inner[1])
}
