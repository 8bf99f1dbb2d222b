/** The cells of a row in a Word table, and how they are merged with others. */
import { withoutEmphasis } from '../emphasis'
import { paragraphFrom } from './new-paragraph'
import { wordsIn } from './paragraph-words'
import { childIn, type Element, elementsIn, WRAPPERS } from './word-elements'

/** Also those that stand in a control. */
export const cellsIn = ({ source, inner }: Element): Element[] =>
  elementsIn(source.slice(...inner)).flatMap(child =>
    child.name === 'w:tc' ? child : WRAPPERS.has(child.name) ? cellsIn(child) : [],
  )

export interface CellLine {
  source: string
  text: string
  /** What the text begins with, where Word writes that. */
  number: string
}

export interface Cell extends Element {
  text: string
  /** Its paragraphs, also the empty ones. */
  lines: readonly CellLine[]
  /** Whose cells no text of a row shows apart. */
  hasTable: boolean
  /** In columns. */
  width: number
  /** It belongs to the one above it, which says this. */
  isMerged: boolean
  above?: string
}

export const startsOf = (cells: readonly Pick<Cell, 'width'>[]): number[] =>
  cells.map((_, index) => cells.slice(0, index).reduce((sum, { width }) => sum + width, 0))

/** In columns, by a cell's properties. */
export const widthOf = (properties: string): number =>
  Math.max(1, Number(/<w:gridSpan\b[^<>]*\bw:val="(\d{1,2})"/.exec(properties)?.[1] ?? 1))

export type Wide = Pick<Cell, 'source' | 'width'>

export const cellAt = (cells: readonly Wide[], column: number): Wide =>
  cells[startsOf(cells).findLastIndex(start => start <= column)]!

export const cellsWithWidths = (row: string): Wide[] =>
  cellsIn(elementsIn(row)[0]!).map(({ source }) => ({ source, width: widthOf(childIn(source, 'w:tcPr')) }))

/** Rather one whose longest cell has as many `lines`. */
export function lastRowIn(source: string, lines?: number): string | undefined {
  const end = source.lastIndexOf('</w:tr>') + '</w:tr>'.length
  const rows = elementsIn(source.slice(0, end)).filter(({ name }) => name === 'w:tr')
  const linesIn = (row: Element) => Math.max(...cellsIn(row).map(cell => cell.source.split('</w:p>').length - 1))
  return (rows.findLast(row => linesIn(row) === lines) ?? rows.at(-1))?.source.trim()
}

export const withWidth = (cell: string, width: number): string => {
  const free = cell.replace(/<w:gridSpan\b[^<>]*\/>/, '')
  const before = /^<w:tc\b[^<>]*><w:tcPr\b[^<>]*>(?:<w:(?:cnfStyle|tcW)\b[^<>]*\/>)*/
  return width > 1 ? free.replace(before, found => `${found}<w:gridSpan w:val="${width}"/>`) : free
}

export const MERGED = /<w:vMerge\b[^<>]*\/>/
export const BEGINNING = '<w:vMerge w:val="restart"/>'
export const BEFORE_MERGE = /^<w:tc\b[^<>]*><w:tcPr>(?:<w:(?:cnfStyle|tcW|gridSpan)\b[^<>]*\/>)*/

/** With as many lines as the other cell, each looks like its own there, with the same room for a seal between them. */
function linesLike(paragraphs: readonly Element[], text: string): string {
  const lines = text.split('\v')
  const says = ({ source }: Element) => wordsIn(source).trim() !== ''
  return paragraphs.filter(says).length === lines.length
    ? paragraphs.map(own => (says(own) ? paragraphFrom(own.source, lines.shift()!) : own.source)).join('')
    : lines.map(line => paragraphFrom(paragraphs[0]?.source ?? '<w:p/>', line)).join('')
}

export function newCell(like: string, text: string, merged = ''): Cell {
  const look = childIn(like, 'w:tcPr')
    .replace(MERGED, '')
    .replace(/<w:gridSpan\b[^<>]*\/>/, '')
  const paragraphs = elementsIn(like.slice(...elementsIn(like)[0]!.inner)).filter(({ name }) => name === 'w:p')
  const opening = `<w:tc>${look}`.replace(BEFORE_MERGE, `$&${merged}`)
  const source = `${opening}${linesLike(paragraphs, text)}</w:tc>`
  const inner: Cell['inner'] = ['<w:tc>'.length, source.length - '</w:tc>'.length]
  const said = withoutEmphasis(text)
  return { name: 'w:tc', source, inner, text: said, lines: [], hasTable: false, width: 1, isMerged: false }
}
