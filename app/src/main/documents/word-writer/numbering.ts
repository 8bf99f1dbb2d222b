/** How the styles of lists mark their items. As in Word's own files, each style has a list of its own. */

/** Two characters: what Chinese texts indent by, and what makes room for an item's mark. */
export const indentOf = (size: number): number => size * 20

export const LEVELS = [1, 2, 3, 4, 5]

interface Lists {
  style: string
  /** What Word calls the format, and the marks of the levels, over and over. */
  format: string
  marks: string[]
  font?: string
}

const ALL: Lists[] = [
  // A disc, a square and a diamond, as Chinese Word sets them.
  { style: 'ListBullet', format: 'bullet', marks: ['\uf06c', '\uf06e', '\uf075'], font: 'Wingdings' },
  { style: 'ListNumber', format: 'decimal', marks: ['%1.'] },
]

/** What makes an item of every paragraph in a style. */
export function numberingOf(style: string, level: number): string {
  const id = ALL.findIndex(lists => lists.style === style) * LEVELS.length + level
  return `<w:numPr><w:ilvl w:val="0"/><w:numId w:val="${id}"/></w:numPr>`
}

export function numberingXml(size: number): string {
  const lists = ALL.flatMap(list => LEVELS.map(level => listXml(list, level, indentOf(size))))
  return (
    lists.map((list, id) => `<w:abstractNum w:abstractNumId="${id}">${list}</w:abstractNum>`).join('') +
    lists.map((_, id) => `<w:num w:numId="${id + 1}"><w:abstractNumId w:val="${id}"/></w:num>`).join('')
  )
}

function listXml({ style, format, marks, font }: Lists, level: number, indent: number): string {
  return (
    `<w:multiLevelType w:val="singleLevel"/><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="${format}"/>` +
    `<w:pStyle w:val="${style}${level === 1 ? '' : level}"/><w:lvlText w:val="${marks[(level - 1) % marks.length]}"/>` +
    `<w:lvlJc w:val="left"/><w:pPr><w:ind w:left="${(level + 1) * indent}" w:hanging="${indent}"/></w:pPr>` +
    `${font ? `<w:rPr><w:rFonts w:ascii="${font}" w:hAnsi="${font}" w:hint="default"/></w:rPr>` : ''}</w:lvl>`
  )
}
