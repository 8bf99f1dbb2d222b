/** Paragraphs and tables in Word's own XML. Lengths are in twentieths of a point, sizes of type in half-points. */
import type { Run } from '../emphasis'
import type { Alignment } from '../markup'
import { columnWidths } from './column-widths'
import { hasPicture } from './pictures-in-cells'

/** What isn't given comes from the style. */
export interface Look {
  style?: string
  alignment?: Alignment
  /** The room around the paragraph, and the height of its lines in 240ths. */
  spacing?: { before: number; after: number; line?: number }
  /** Of the whole paragraph, from the left margin. */
  indent?: number
  size?: number
  font?: { latin: string; eastAsian: string }
}

export interface Table {
  rows: readonly (readonly Run[])[][]
  alignments: readonly (Alignment | undefined)[]
  /** Of the type, which decides how much room a column needs. */
  size: number
  /** Of every cell. */
  look?: Look
}

export const A4 = { width: 11906, height: 16838 }
export const MARGIN = 1440
const TEXT_WIDTH = A4.width - 2 * MARGIN

export function paragraph(runs: readonly Run[], look: Look = {}): string {
  const { style, alignment, spacing, indent } = look
  const properties =
    (style ? `<w:pStyle w:val="${style}"/>` : '') +
    (spacing ? spacingXml(spacing) : '') +
    (indent ? `<w:ind w:left="${indent}" w:firstLine="0"/>` : '') +
    (alignment ? `<w:jc w:val="${alignment}"/>` : '')
  return `<w:p>${properties && `<w:pPr>${properties}</w:pPr>`}${runs.map(run => runXml(run, look)).join('')}</w:p>`
}

/** What Word wants before it among a paragraph's properties. */
const BEFORE_PAGE = /^<w:p\b[^<>]*>(?:<w:pPr\b[^<>]*>(?:<w:(?:pStyle|keepNext|keepLines)\b[^<>]*\/>)*)?/

export const onNewPage = (paragraph: string): string =>
  /<w:pageBreakBefore\b/.test(paragraph)
    ? paragraph
    : paragraph.replace(BEFORE_PAGE, before =>
        before.includes('<w:pPr') ? `${before}<w:pageBreakBefore/>` : `${before}<w:pPr><w:pageBreakBefore/></w:pPr>`,
      )

const spacingXml = ({ before, after, line }: NonNullable<Look['spacing']>): string =>
  `<w:spacing w:before="${before}" w:after="${after}"${line ? ` w:line="${line}" w:lineRule="auto"` : ''}/>`

function runXml({ text, bold, italics, isStruck, isUnderlined, raised, color }: Run, { font, size }: Look): string {
  const properties =
    (font ? `<w:rFonts w:ascii="${font.latin}" w:hAnsi="${font.latin}" w:eastAsia="${font.eastAsian}"/>` : '') +
    (bold === undefined ? '' : boldXml(bold)) +
    (italics ? '<w:i/><w:iCs/>' : '') +
    (isStruck ? '<w:strike/>' : '') +
    (color ? `<w:color w:val="${color}"/>` : '') +
    (size ? `<w:sz w:val="${size}"/><w:szCs w:val="${size}"/>` : '') +
    (isUnderlined ? '<w:u w:val="single"/>' : '') +
    (raised ? `<w:vertAlign w:val="${raised > 0 ? 'super' : 'sub'}script"/>` : '')
  return `<w:r>${properties && `<w:rPr>${properties}</w:rPr>`}${textXml(text)}</w:r>`
}

const boldXml = (bold: boolean): string => (bold ? '<w:b/><w:bCs/>' : '<w:b w:val="0"/><w:bCs w:val="0"/>')

/** Word refuses a file that holds a control character or half of a pair. */
export const escaped = (text: string): string =>
  text
    .toWellFormed()
    .replace(/[\u0000-\u0008\u000b-\u001f\ufffe\uffff]/g, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')

export const textXml = (text: string): string =>
  escaped(text.replaceAll('\v', '\n'))
    .replace(/[^\t\n]+/g, '<w:t xml:space="preserve">$&</w:t>')
    .replaceAll('\n', '<w:br/>')
    .replaceAll('\t', '<w:tab/>')

export const isFree = (cells: readonly string[]): boolean => cells.every(text => !text.trim())

/** Markdown has no table without a head. Labels to stick on have none, and a form has free cells beside its own throughout. */
export const hasHead = ([head = [], ...rows]: readonly (readonly string[])[]): boolean =>
  !isFree(head) &&
  !head.some(hasPicture) &&
  head.every((text, column) => column === 0 || text.trim() || rows.every(cells => cells[column]?.trim()))

/** As wide as the text, with lines around every cell. The head stands again on each page that the table goes on to. */
export function table({ rows: [head = [], ...rows], alignments, size, look = {} }: Table): string {
  const room = Math.floor(TEXT_WIDTH / (size * 5))
  const widths = columnWidths([head, ...rows], room).map(share => Math.floor(share * TEXT_WIDTH))
  const row = (cells: Table['rows'][number], lookOf: (column: number) => Look, properties = '') =>
    `<w:tr><w:trPr><w:cantSplit/>${properties}</w:trPr>` +
    `${cells.map((runs, column) => cell(runs, widths[column]!, lookOf(column))).join('')}</w:tr>`
  const textsOf = (cells: Table['rows'][number]) => cells.map(runs => runs.map(({ text }) => text).join(''))
  const texts = textsOf(head)
  // Photos side by side are no list, nor is one beside its text.
  const pictures = (isFree(texts) ? textsOf(rows[0] ?? []) : texts).map(hasPicture)
  const isGallery = pictures.includes(true)
  const alignmentOf = (column: number) => (pictures[column] ? 'center' : alignments[column])
  const first = hasHead([texts, ...rows.map(textsOf)])
    ? row(head, () => ({ ...look, style: 'TableHeading' }), '<w:tblHeader/>')
    : row(head, column => ({ ...look, alignment: alignmentOf(column) }))
  return (
    `<w:tbl><w:tblPr><w:tblStyle w:val="TableGrid"/><w:tblW w:w="5000" w:type="pct"/>${isGallery ? NO_BORDERS : BORDERS}` +
    `${TABLE_MARGINS}</w:tblPr><w:tblGrid>${widths.map(width => `<w:gridCol w:w="${width}"/>`).join('')}</w:tblGrid>` +
    (isFree(texts) && rows.length > 0 ? '' : first) +
    `${rows.map(cells => row(cells, column => ({ ...look, alignment: alignmentOf(column) }))).join('')}</w:tbl>`
  )
}

const cell = (runs: readonly Run[], width: number, look: Look): string =>
  `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/>${CELL_MARGINS}<w:vAlign w:val="center"/></w:tcPr>` +
  `${paragraph(runs, look)}</w:tc>`

const sides = (names: string, attributes: string): string =>
  names.replace(/\w+ ?/g, name => `<w:${name.trim()} ${attributes}/>`)

const LINES = 'w:val="single" w:sz="4" w:space="0" w:color="000000"'
export const BORDERS = `<w:tblBorders>${sides('top left bottom right insideH insideV', LINES)}</w:tblBorders>`
const NO_BORDERS = `<w:tblBorders>${sides('top left bottom right insideH insideV', 'w:val="nil"')}</w:tblBorders>`
const [ABOVE, BELOW] = ['top', 'bottom'].map(side => sides(side, 'w:w="40" w:type="dxa"'))
const [LEFT, RIGHT] = ['left', 'right'].map(side => sides(side, 'w:w="80" w:type="dxa"'))
const TABLE_MARGINS = `<w:tblCellMar>${ABOVE}${BELOW}</w:tblCellMar>`
const CELL_MARGINS = `<w:tcMar>${ABOVE}${LEFT}${BELOW}${RIGHT}</w:tcMar>`
