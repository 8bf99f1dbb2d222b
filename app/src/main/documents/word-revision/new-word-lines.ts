/** New lines of a Word file, which look like others of their kind there. */
import { emphasisRuns, withoutEmphasis } from '../emphasis'
import type { NewLine, Piece } from '../revision/body'
import { type Line, labelOf, numberAt } from '../revision/lines'
import { isTitle, kindOf, ListPlaces, type NewList } from '../revision/list-places'
import type { ListPlace } from '../word-file/blocks'
import { writtenNumber } from '../word-file/number-formats'
import { onNewPage, paragraph, textXml } from '../word-writer'
import { formOf, isCounted, likeFor, titleIn } from './alike-lines'
import { atPlace } from './asked-looks'
import { captionLike, isPicture } from './captions'
import { emphasisIn, setsApart } from './emphasis-looks'
import { paragraphFrom } from './new-paragraph'
import { newRow } from './new-rows'
import { newTable } from './new-tables'
import { wordsIn } from './paragraph-words'
import { childIn, elementsIn, SECTION } from './word-elements'

/** What comes behind `source`. New lines look like others of their kind, the nearest ones. */
export function composedLines(
  source: string,
  lines: readonly NewLine[],
  behind: Piece | undefined,
  pieces: readonly Piece[],
  newList: NewList,
): string {
  const at = behind ? pieces.indexOf(behind) : 0
  const near = pieces
    .map((piece, index) => ({ piece, far: Math.abs(index - at) + (index < at ? 0 : 0.5) }))
    .sort((one, other) => one.far - other.far)
    .map(({ piece }) => piece)
  const tables = new Set(pieces.flatMap(({ table, block }) => (table ? block : [])))
  const nearText = near.filter(({ block }) => block === behind?.block || !tables.has(block))
  const isInTable = behind?.lines[0]?.cells !== undefined
  const said = withListsAnew(lines.map(line => (line.source && !line.table ? asWritten(line) : line)))
  const places = new ListPlaces(pieces, behind, said, newList)
  const parts: string[] = []
  for (let index = 0; index < said.length; index++) {
    const line = said[index]!
    if (line.table && !isInTable) {
      const rows = [line.source]
      while (said[index + 1]?.table === line.table) rows.push(said[++index]!.source)
      parts.push(line.table.opening + rows.join('') + line.table.closing)
    } else if (line.cells && isInTable) {
      parts.push(
        line.source && HOLDS_MORE.test(line.source)
          ? line.source
          : newRow(source + parts.join(''), behind, pieces, line.cells, newList),
      )
    } else if (line.cells) {
      const rows = [line.cells]
      while (said[index + 1]?.cells && !said[index + 1]!.source) rows.push(said[++index]!.cells!)
      parts.push(newTable(rows, near))
    } else if (line.alignment === 'center' && isPicture(index > 0 ? said[index - 1] : behind?.lines[0])) {
      parts.push(captionLike(line.text, near, pieces, likeFor(line, nearText, true)?.source))
    } else {
      const isTitle = line.isOnNewPage && line.level > 0 && !labelOf(line)
      // What its author has to place isn't placed by the look of others.
      const isText = line.alignment !== undefined || said.slice(0, index).some(isCounted)
      const like =
        (isTitle && titleIn(near, pieces)) || likeFor({ ...line, text: withoutEmphasis(line.text) }, nearText, isText)
      const list = like?.lines[0]?.list
      const place = list && (isTitle ? NO_LIST : places.placeOf(line, list))
      const own = line.source?.replace(SECTION, '')
      if (own && HOLDS_MORE.test(own)) parts.push(withNumber(own, labelOf(line), place))
      else {
        const written = like ? paragraphLike(like, line, place, nearText) : (own ?? plainParagraph(line))
        // Headings look like others of the document.
        const placed = line.alignment && !isCounted(line) ? atPlace(written, line.alignment) : written
        parts.push(line.isOnNewPage ? onNewPage(placed) : placed)
      }
    }
  }
  return parts.join('')
}

/** What holds more than text, and code, keeps the look that it has come with. */
const HOLDS_MORE =
  /<(?:w:(?:drawing|pict|object|footnoteReference|endnoteReference|commentReference|hyperlink|fldSimple|fldChar|sdt)|m:oMath)\b|<w:pStyle w:val="[^"]*(?:Code|Quote|Caption)/

/** A line of another Word file as somebody would type it: with what is bold there, and with the number that Word puts before it. */
function asWritten(line: NewLine): NewLine {
  const words = runsIn(line.source!).map(run => ({
    text: wordsIn(run),
    isBold: /<w:b(?:\/|\s(?![^<>]*(?:"0"|"false")))/.test(childIn(run, 'w:rPr')),
  }))
  const isMixed = words.some(({ isBold }) => isBold) && !words.every(({ isBold, text }) => isBold || !text.trim())
  const text = isMixed
    ? words.map(({ text, isBold }) => (isBold && text.trim() ? `**${text}**` : text)).join('')
    : line.text
  const { number = '', level, source } = line
  const isCounted = /[\p{L}\p{N}]/u.test(number)
  return {
    level,
    source: source!,
    text: isCounted ? `${number.trim()} ${text}` : text,
    ...(!isCounted && number && { number }),
  }
}

/**
 * In files that programs write, the list of a chapter often counts on from the one before. An item is the first below its
 * title, whatever Word shows there.
 */
function withListsAnew(lines: readonly NewLine[]): NewLine[] {
  const before = new Map<string, number>()
  let isBelowTitle = false
  return lines.map(line => {
    const kind = kindOf(line)
    if (line.level > 0 || isTitle(kind)) {
      before.clear()
      isBelowTitle = true
      return line
    }
    const label = labelOf(line)
    const [count] = /\d+/.exec(label) ?? []
    if (!line.source || !count || !/^\(?#[.)]$/.test(kind)) return line
    if (!before.has(kind)) before.set(kind, isBelowTitle ? Number(count) - 1 : 0)
    const own = String(Number(count) - before.get(kind)!)
    return { ...line, text: label.replace(count, own) + line.text.slice(label.length) }
  })
}

const runsIn = (source: string): string[] =>
  elementsIn(source)
    .flatMap(paragraph => elementsIn(paragraph.source.slice(...paragraph.inner)))
    .flatMap(({ name, source: run }) => (name === 'w:r' ? run : []))

const plainParagraph = ({ text, level }: Line): string =>
  paragraph(emphasisRuns(text), level > 0 ? { style: `Heading${level}` } : {})

function paragraphLike(
  { source, lines: [like] }: Piece,
  line: NewLine,
  place: ListPlace | undefined,
  near: readonly Piece[],
): string {
  const { text: likeText, number } = like!
  const { text: said, stars } = withoutStars(line)
  const label = labelOf({ ...line, text: said })
  // Where no list is at hand, an item keeps a sign of its own.
  const sign = line.number && !number && !label ? '• ' : ''
  const count = number ? '' : countedLike(label, numberAt(likeText).label)
  // The nearest one may have no words that are set apart.
  const form = formOf({ ...line, text: said })
  const isSetApart = ({ source, lines: [other] }: Piece) => other && formOf(other) === form && setsApart(source)
  const emphasis = emphasisIn((line.text.includes('**') && near.find(isSetApart)?.source) || source)
  const written = paragraphFrom(source, stars + count + sign + said.slice(label.length), {
    emphasis,
    isPlaced: line.alignment !== undefined,
  })
  return place && place.id !== like!.list!.id ? withPlace(written, place) : written
}

/** Many set a question in bold together with its number. */
const withoutStars = (line: Line): Line & { stars: string } => {
  const [stars = ''] = /^\*\*(?=\S)/.exec(line.text) ?? []
  return { ...line, text: line.text.slice(stars.length), stars }
}

const NO_LIST: ListPlace = { id: '0', depth: 0 }

/** What stands before a paragraph's list among its properties. */
const BEFORE_LIST =
  /^<w:p\b[^<>]*><w:pPr\b[^<>]*>(?:<w:(?:pStyle|keepNext|keepLines|pageBreakBefore|framePr|widowControl)\b[^<>]*\/>)*/

function withPlace(paragraph: string, { id, depth }: ListPlace): string {
  const free = paragraph.replace(/<w:numPr>(?:(?!<\/?w:numPr\b).)*<\/w:numPr>|<w:numPr\/>/s, '').replace('<w:pPr/>', '')
  const whole = childIn(free, 'w:pPr') ? free : free.replace(/^<w:p\b[^<>]*>/, '$&<w:pPr></w:pPr>')
  return whole.replace(
    BEFORE_LIST,
    before => `${before}<w:numPr><w:ilvl w:val="${depth}"/><w:numId w:val="${id}"/></w:numPr>`,
  )
}

/** Of another Word file, whose lists aren't those of this one. */
function withNumber(paragraph: string, label: string, place: ListPlace | undefined): string {
  if (place || !label) return place ? withPlace(paragraph, place) : paragraph
  const typed = withPlace(paragraph, NO_LIST)
  const properties = childIn(typed, 'w:pPr')
  return typed.replace(properties, () => `${properties}<w:r>${textXml(label)}</w:r>`)
}

/** "第 5 章" stands as "第五章" among such. */
function countedLike(label: string, other: string): string {
  const [, count] = /^第\s*(\d+)\s*[章节篇条]/.exec(label) ?? []
  const isSameKind = label.replace(/[\s\d]/g, '') === other.replace(/\s|(?<=第).{1,20}(?=[章节篇条])/g, '')
  return count && isSameKind && !/\d/.test(other)
    ? other.replace(/(第\s*)[^\s章节篇条]+/, `$1${writtenNumber(Number(count), 'chineseCounting')}`)
    : label
}
