/** New lines of a Word file, which look like others of their kind there. */
import { emphasisRuns } from '../emphasis'
import { writtenNumber } from '../word-file/number-formats'
import { paragraph, table } from '../word-writer'
import type { NewLine, Piece } from './body'
import { type Line, labelOf, numberAt, numberOf } from './lines'
import { escaped, segmentsOf, wordsIn } from './paragraph-words'
import { childIn, elementsIn, SECTION } from './word-elements'

/** How pages end there, who has changed the paragraph, and whether it is hidden. */
const OF_ITS_PARAGRAPH =
  /<w:(?:sectPr|ins|del|moveFrom|moveTo|pPrChange|rPrChange|vanish|specVanish)\b[^<>]*\/>|<w:(sectPr|pPrChange|rPrChange)\b.*?(?:<\/w:\1>|$)/gs

/** New lines look like others of their kind, the nearest ones. */
export function composedLines(lines: readonly NewLine[], behind: Piece | undefined, pieces: readonly Piece[]): string {
  const at = behind ? pieces.indexOf(behind) : 0
  const near = pieces
    .map((piece, index) => ({ piece, far: Math.abs(index - at) + (index < at ? 0 : 0.5) }))
    .sort((one, other) => one.far - other.far)
    .map(({ piece }) => piece)
  const isInTable = behind?.lines[0]?.cells !== undefined
  const parts: string[] = []
  for (let index = 0; index < lines.length; index++) {
    const line = lines[index]!
    if (line.source && !line.table) parts.push(paragraphLike(withLooks(line), near) ?? line.source.replace(SECTION, ''))
    else if (line.table) {
      const rows = [line.source]
      while (lines[index + 1]?.table === line.table) rows.push(lines[++index]!.source)
      parts.push(isInTable ? rows.join('') : line.table.opening + rows.join('') + line.table.closing)
    } else if (line.cells && isInTable) parts.push(rowLike(behind!, line.cells))
    else if (line.cells) {
      const rows = [line.cells]
      while (lines[index + 1]?.cells && !lines[index + 1]!.source) rows.push(lines[++index]!.cells!)
      parts.push(table({ rows: rows.map(cells => cells.map(cell => emphasisRuns(cell))), alignments: [], size: 21 }))
    } else parts.push(paragraphLike(line, near) ?? plainParagraph(line))
  }
  return parts.join('')
}

/** What holds more than text, and code, keeps the look that it has come with. */
const HOLDS_MORE =
  /<(?:w:(?:drawing|pict|object|footnoteReference|endnoteReference|commentReference|hyperlink|fldSimple|fldChar|sdt)|m:oMath)\b|<w:pStyle w:val="[^"]*(?:Code|Quote|Caption)/

/** Of another Word file: its text with what is bold there, and with the number that Word puts before it. */
function withLooks(line: NewLine): NewLine | undefined {
  if (HOLDS_MORE.test(line.source!)) return undefined
  const words = runsIn(line.source!).map(run => ({
    text: wordsIn(run),
    isBold: /<w:b(?:\/|\s(?![^<>]*(?:"0"|"false")))/.test(childIn(run, 'w:rPr')),
  }))
  const isMixed = words.some(({ isBold }) => isBold) && !words.every(({ isBold, text }) => isBold || !text.trim())
  const text = isMixed
    ? words.map(({ text, isBold }) => (isBold && text.trim() ? `**${text}**` : text)).join('')
    : line.text
  const isCounted = /[\d一二三四五六七八九十]/.test(line.number ?? '')
  return {
    level: line.level,
    text: isCounted ? `${line.number!.trim()} ${text}` : text,
    ...(!isCounted && line.number && { number: line.number }),
  }
}

const runsIn = (source: string): string[] =>
  elementsIn(source)
    .flatMap(paragraph => elementsIn(paragraph.source.slice(...paragraph.inner)))
    .flatMap(({ name, source: run }) => (name === 'w:r' ? run : []))

const plainParagraph = ({ text, level }: Line): string =>
  paragraph(emphasisRuns(text), level > 0 ? { style: `Heading${level}` } : {})

function rowLike({ source, lines: [line] }: Piece, cells: readonly string[]): string {
  // Backtracks, but each row has its end.
  const row = /<w:tr\b.*<\/w:tr>/s.exec(source)![0].replace(/<w:tblHeader\b[^<>]*\/>/, '')
  const [, , end = ''] = /^(.*?)(<\/w:tr>)$/s.exec(row)!
  const [opening = ''] = /^<w:tr\b[^>]*>(?:<w:(?:tblPrEx|trPr)\b.*?<\/w:(?:tblPrEx|trPr)>)*/s.exec(row) ?? []
  const own = elementsIn(row.slice(opening.length, row.length - end.length)).filter(({ name }) => name === 'w:tc')
  const said = (line!.typed ?? line!.text).split('\t')
  const filled = cells.map((text, index) => {
    const cell = own[Math.min(index, own.length - 1)]!
    const merged = /<w:vMerge\b[^<>]*\/>/
    const look = childIn(cell.source, 'w:tcPr')
    // It goes on with the cell above where it says the same.
    if (merged.test(look) && (!text.trim() || text.trim() === said[index]?.trim()))
      return `<w:tc>${look.replace(merged, '<w:vMerge/>')}<w:p/></w:tc>`
    const properties = look.replace(merged, '')
    const like = elementsIn(cell.source.slice(...cell.inner)).find(({ name }) => name === 'w:p')
    return `<w:tc>${properties}${paragraphFrom(like?.source ?? '<w:p/>', text)}</w:tc>`
  })
  return opening + filled.join('') + end
}

/** Nothing where there is none of its kind. */
function paragraphLike(line: NewLine | undefined, near: readonly Piece[]): string | undefined {
  if (!line) return undefined
  const label = labelOf(line)
  const kind = kindOf(line)
  const isLike = ({ lines: [other], source }: Piece) =>
    other !== undefined && !other.cells && !other.isFixed && other.text.trim() !== '' && /<w:r\b/.test(source)
  const likes = near.filter(isLike)
  const isSameKind = ({ lines: [other] }: Piece) => kindOf(other!) === kind
  const sameLevel = likes.filter(({ lines: [other] }) => other!.level === line.level)
  // Models begin with any level of heading.
  const headings = line.level > 0 ? likes.filter(({ lines: [other] }) => other!.level > 0) : []
  // Whoever writes without marks still numbers a chapter like the others. A sentence heads none.
  const isTitle = /^第|\./.test(kind) && !/[。；;]$/.test(line.text.trim())
  const sameCount = isTitle ? likes.filter(isSameKind) : []
  const like = sameLevel.find(isSameKind) ?? sameCount[0] ?? sameLevel.find(isPlain) ?? sameLevel[0] ?? headings[0]
  if (!like) return undefined
  const { text: likeText, number } = like.lines[0]!
  // Where no list is at hand, an item keeps a sign of its own.
  const text = (line.number && !number && !label ? '• ' : '') + line.text.slice(label.length)
  return paragraphFrom(like.source, number ? text : countedLike(label, numberAt(likeText).label) + text)
}

/** How a line is counted: "第#章" for "第五章", "•" for an item of a list, and nothing for most lines. */
function kindOf(line: Line): string {
  return numberOf(line).replace(/\d+/g, '#') || (line.number ? '•' : '')
}

const isPlain = ({ lines: [line] }: Piece): boolean => line!.number === undefined

/** "第 5 章" stands as "第五章" among such. */
function countedLike(label: string, other: string): string {
  const [, count] = /^第\s*(\d+)\s*[章节篇条]/.exec(label) ?? []
  const isSameKind = label.replace(/[\s\d]/g, '') === other.replace(/\s|(?<=第).{1,20}(?=[章节篇条])/g, '')
  return count && isSameKind && !/\d/.test(other)
    ? other.replace(/(第\s*)[^\s章节篇条]+/, `$1${writtenNumber(Number(count), 'chineseCounting')}`)
    : label
}

/** The paragraph's look, and that of most of its text. */
export function paragraphFrom(source: string, text: string): string {
  // Of several that are one, the last has their look.
  const properties = childIn(elementsIn(source).at(-1)!.source, 'w:pPr').replace(OF_ITS_PARAGRAPH, '')
  const [longest] = segmentsOf(source)
    .filter(({ isText }) => isText)
    .sort((one, other) => other.text.length - one.text.length)
  const runAt = Math.max(...['<w:r ', '<w:r>'].map(begin => source.lastIndexOf(begin, longest?.start)))
  const run = longest ? source.slice(runAt) : ''
  const look = childIn(run, 'w:rPr').replace(OF_ITS_PARAGRAPH, '')
  const written = emphasisRuns(text).map(({ text: words, bold }) => {
    const isBold = bold && !/<w:b\/>/.test(look)
    const own = isBold ? `<w:rPr>${withBold(look.replace(/^<w:rPr>|<\/w:rPr>$/g, ''))}</w:rPr>` : look
    return `<w:r>${own}${words.split('\n').map(textOf).join('<w:br/>')}</w:r>`
  })
  return `<w:p>${properties}${written.join('')}</w:p>`
}

/** Word wants it behind the style and the fonts. */
const withBold = (look: string): string => {
  const [first = ''] = /^(?:<w:rStyle\b[^>]*\/>)?(?:<w:rFonts\b[^>]*\/>)?/.exec(look) ?? []
  return `${first}<w:b/><w:bCs/>${look.slice(first.length).replace(/<w:b(?:Cs)?\b[^<>]*\/>/g, '')}`
}

const textOf = (text: string): string => `<w:t xml:space="preserve">${escaped(text)}</w:t>`
