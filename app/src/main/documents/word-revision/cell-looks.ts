/**
 * In many tables a word has its own look wherever it stands: a day off is grey, and what is late is on red. Whoever puts
 * another such word in a cell means its look, too.
 */
import { isBold } from './emphasis-looks'
import { paragraphFrom } from './new-paragraph'
import { type Cell, newCell } from './word-cells'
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
  const shade = shadeOfState(cell, word, rows)
  if (shade !== undefined && shade !== shadeOf(cell)) return inShade(newCell(cell.source, word).source, shade)
  const others = saying(word)
  const like = others[0]?.each
  if (!word || !like || cell.lines.length !== 1) return undefined
  const [own, look] = [lookOf(cell), lookOf(like)]
  const isOwn = (each: Cell | undefined) => each !== undefined && lookOf(each) === own
  // That of a whole row or column is none of a word.
  const isOther = (each: Cell | undefined) => each !== undefined && each.text.trim() !== '' && lookOf(each) !== look
  const isBeside = cell.text ? isOwn : isOther
  // Or that of the cell's old word, such as the one failure among results.
  const isApart = rows.find(row => row.includes(cell))?.some(each => each.text.trim() && !isOwn(each))
  const isUsual = (column: number) => 2 * rows.filter(row => row[column] && !isOther(row[column])).length > rows.length
  const isOfWord = others.some(
    ({ cells, column }) =>
      (cells.some(isOther) || (isApart && isUsual(column))) && rows.some(row => isBeside(row[column])),
  )
  const isSure =
    others.every(({ each }) => lookOf(each) === look) &&
    (!cell.text || saying(cell.text).every(({ each }) => isOwn(each)))
  if (look === own || !isOfWord || !isSure) return undefined
  const shaded = inShade(childIn(cell.source, 'w:tcPr'), shadeOf(like))
  const opening = cell.source.slice(0, cell.source.indexOf('>') + 1)
  return opening + shaded + paragraphFrom(like.lines[0]!.source, word) + cell.source.slice(cell.inner[1])
}

const inShade = (cell: string, shade: string): string =>
  cell.replace(SHADE, '').replace(BEHIND_SHADE, next => shade + next)

/** In a plan, weeks that are taken may have a colour and free ones none. Where only words have colours, a free cell has none. */
function shadeOfState(cell: Cell, word: string, rows: readonly (readonly Cell[])[]): string | undefined {
  const isFree = ({ text }: Pick<Cell, 'text'>) => !text.trim()
  const isOfRow = rows.some(row => row.includes(cell) && row.every(each => shadeOf(each) === shadeOf(cell)))
  if (isFree(cell) === isFree({ text: word }) || (shadeOf(cell) && isOfRow)) return undefined
  const below = rows.slice(1)
  const open = new Set(below.flatMap(row => row.flatMap((each, column) => (isFree(each) ? column : []))))
  const cells = below.flatMap(row => row.filter((_, column) => column > 0 && open.has(column)))
  const [shade, ...others] = new Set(cells.filter(each => isFree(each) === isFree({ text: word })).map(shadeOf))
  if (others.length === 0 && shade !== undefined) return shade
  const isAlike = (each: Cell | undefined) => !each || shadeOf(each) === shadeOf(cell)
  const isOfWord = rows.some(
    row =>
      row.some(each => each.text === cell.text && !rows.slice(1).every(other => isAlike(other[row.indexOf(each)]))) &&
      !row.every(isAlike),
  )
  return isFree({ text: word }) && isOfWord ? '' : undefined
}

/** A new cell beside one that is on a colour of its own, such as that of a weekend, is on that of most cells of its row. */
export function inUsualShade(cell: string, row: readonly Cell[]): string {
  const shades = Map.groupBy(row, shadeOf)
  const [usual = '', like = []] = [...shades].sort(([, one], [, other]) => other.length - one.length)[0] ?? []
  return 2 * like.length > row.length ? cell.replace(SHADE, usual) : cell
}

const FIGURE = /^[-+¥￥$€£]?\d[\d,.]*%?$/

/** Whether a figure comes to a row whose figures are all in bold, such as that of a total. */
export function isInBold(word: string, row: readonly Cell[]): boolean {
  const figures = FIGURE.test(word) ? row.filter(({ text }) => FIGURE.test(text)) : []
  return figures.length > 0 && figures.every(cell => isBold(lookOf(cell)))
}

/** In Word's own form, the nearest first. */
export type Sources = Iterable<string>

export const sourcesNear = (cell: Cell, own: readonly Cell[], rows: readonly (readonly Cell[])[]): Sources => ({
  *[Symbol.iterator]() {
    yield cell.source
    const at = rows.indexOf(own)
    for (let far = 0; far < rows.length; far++)
      for (const row of [rows[at - far], rows[at + far]]) if (row) yield row.map(({ source }) => source).join('')
  },
})

export const isBare = (free: string): boolean => !/<w:sz\b|<w:pStyle w:val="(?!Normal")/.test(free)

/** As large as the text in the first of them that says how large it is. */
export function inSizeOf(sources: Sources, written: string): string {
  for (const source of sources) {
    const [size, ...others] = new Set(source.match(/<w:sz w:val="\d+"\/>/g))
    if (size) return others.length === 0 ? written.replace(LOOK, (_run, own = '') => withSize(own, size)) : written
  }
  return written
}

const LOOK = /<w:r>(?:<w:rPr>(.*?)<\/w:rPr>|<w:rPr\/>)?/g
/** What Word wants behind the size. */
const BEHIND_SIZE = /<w:(?:szCs|highlight|u|effect|bdr|shd|fitText|vertAlign|rtl|cs|em|lang|eastAsianLayout)\b|$/
const withSize = (look: string, size: string): string =>
  `<w:r><w:rPr>${look.replace(BEHIND_SIZE, next => size + next)}</w:rPr>`
