/** How the styles of lists mark their items, level by level. */
import { indentOf } from './styles'

interface List {
  style: string
  /** What Word calls the format, and the marks of the levels, over and over. */
  format: string
  marks: string[]
  font?: string
}

const LISTS: List[] = [
  // A disc, a square and a diamond, as Chinese Word sets them.
  { style: 'ListBullet', format: 'bullet', marks: ['\uf06c', '\uf06e', '\uf075'], font: 'Wingdings' },
  { style: 'ListNumber', format: 'decimal', marks: ['%1.', '%2.', '%3.', '%4.', '%5.'] },
]

function levelXml({ style, format, marks, font }: List, level: number, indent: number): string {
  return (
    `<w:lvl w:ilvl="${level}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>` +
    `<w:pStyle w:val="${style}${level === 0 ? '' : level + 1}"/><w:lvlText w:val="${marks[level % marks.length]}"/>` +
    `<w:lvlJc w:val="left"/><w:pPr><w:ind w:left="${(level + 2) * indent}" w:hanging="${indent}"/></w:pPr>` +
    `${font ? `<w:rPr><w:rFonts w:ascii="${font}" w:hAnsi="${font}" w:hint="default"/></w:rPr>` : ''}</w:lvl>`
  )
}

/** The styles name these lists by their numbers, from 1. */
export const numberingXml = (size: number): string =>
  LISTS.map(
    (list, id) =>
      `<w:abstractNum w:abstractNumId="${id}"><w:multiLevelType w:val="multilevel"/>` +
      `${[0, 1, 2, 3, 4].map(level => levelXml(list, level, indentOf(size))).join('')}</w:abstractNum>`,
  ).join('') + LISTS.map((_, id) => `<w:num w:numId="${id + 1}"><w:abstractNumId w:val="${id}"/></w:num>`).join('')
