/** The lines of a cell in a Word table, and what each says now. */
import { withoutEmphasis } from '../emphasis'
import { withoutShown } from '../revision/lines'
import { hasPicture } from '../word-writer'
import { withBoldAsMarked } from './asked-looks'
import { inSizeOf, isBare, isInBold, type Sources } from './cell-looks'
import { paragraphFrom } from './new-paragraph'
import { withWords, wordsIn } from './paragraph-words'
import type { Cell, CellLine } from './word-cells'

export const linesSaying = ({ lines }: Cell): readonly CellLine[] => lines.filter(({ text }) => text)

/** Where the text of a row has a blank between two lines of a cell. */
export function breaksIn(cells: readonly Cell[]): number[] {
  let start = 0
  return cells.flatMap(cell => {
    const lines = linesSaying(cell).map(({ text }) => text)
    const isRead = lines.join(' ') === cell.text
    const ends = lines.slice(1).map((_, index) => start + lines.slice(0, index + 1).join(' ').length)
    start += cell.text.length + cell.width
    return isRead ? ends : []
  })
}

/** The cell with another text; nothing where it can't be brought in. `beside` are the cells of its row. */
export function withText(
  cell: Cell,
  wanted: string,
  near: Sources,
  beside: readonly Cell[],
  isQuoted?: true,
): string | undefined {
  const words = withoutEmphasis(wanted).trim()
  const wasPicture = cell.text.trim().length === 1 && hasPicture(cell.text) && !hasPicture(wanted)
  if (!cell.text.trim() || wasPicture)
    return withNewText(cell, isInBold(words, beside) ? `**${words}**` : words, near, beside)
  const inLines = withLines(cell, wanted, near, isQuoted)
  return inLines || cell.lines.some(({ number }) => number)
    ? inLines
    : withWords(cell.source, cell.text, words.replaceAll('\v', ' '), isQuoted)
}

/** The cell whose lines are known apart. "\v" ends each of them, and "\n" begins a new one. */
function withLines(cell: Cell, wanted: string, near: Sources, isQuoted?: true): string | undefined {
  const lines = linesSaying(cell)
  const counted = lines.find(({ number }) => number)
  const isOne = !/[\v\n]/.test(wanted)
  // Some write several lines in one. With words of only one of them, or a single number, a text is one line.
  const isMore = counted
    ? lines.slice(1).some(({ number }) => wanted.includes(` ${number}`))
    : /\s/.test(wanted) &&
      (lines.filter(line => hasWordsOf(wanted, wordsOf(line))).length > 1 ||
        (HAN.test(wanted) && wanted.trim().split(/\s+/).length === lines.length))
  if (lines.length === 0 || (isOne && (lines.length === 1 ? !counted : isMore))) return undefined
  const [broken] = lines.length === 1 ? lines : []
  const old = broken ? wordsIn(broken.source) : ''
  if (broken && old.includes('\n')) {
    const now = withWords(broken.source, old, withoutEmphasis(wanted).replaceAll('\v', '\n'), isQuoted)
    return now && cell.source.replace(broken.source, () => now)
  }
  const own = lines.map(wordsOf)
  const said = wanted.split('\v')
  // An opinion above the place to sign: with as many texts as there are lines, free ones are meant, too.
  const isInAll = !counted && said.length > own.length && said.length === cell.lines.length
  const texts = isInAll
    ? said
    : said.length === own.length
      ? said.map((text, place) => withoutItsNumber(text, lines[place]))
      : inPlaces(own, withoutItsNumber(wanted.replaceAll('\v', '\n'), counted).split('\n'))
  let changed = ''
  let more: string[] = []
  // A new line looks like the one that it comes behind.
  let like = ''
  for (const line of cell.lines) {
    const { source } = line
    const text = wordsOf(line)
    if (!line.text) {
      // A free line is there to be written on.
      const next = isInAll ? texts.shift() : more.shift()
      changed += next === undefined ? source : writtenOn(source, next, near)
      continue
    }
    changed += more.map(line => paragraphFrom(like, line)).join('')
    const [own, ...others] = texts
      .shift()!
      .split('\n')
      .filter(line => line.trim())
    more = others
    like = source
    if (!text) changed += own === undefined ? source : paragraphFrom(source, own)
    else if (own !== undefined)
      changed +=
        own === text
          ? source
          : withBoldAsMarked(withWords(source, text, withoutEmphasis(own).trim(), isQuoted) ?? source, text, own)
  }
  changed += more.map(line => paragraphFrom(like, line)).join('')
  const [first] = cell.lines
  const start = cell.source.indexOf(first!.source, cell.inner[0])
  return cell.source.slice(0, start) + (changed || '<w:p/>') + cell.source.slice(cell.inner[1])
}

/** Only there a blank parts more than words. */
const HAN = /\p{Script=Han}/u

const hasWordsOf = (text: string, line: string): boolean =>
  line.match(/\p{Script=Han}{2}|[^\s\p{Script=Han}]{3,}/gu)?.some(word => text.includes(word)) ?? false

const wordsOf = ({ text, number }: CellLine): string => text.slice(number.length).trim()

/** What is to stand in lines like this one. An item that says nothing yet is known by its number alone. */
export function withoutItsNumber(said: string, line: CellLine | undefined): string {
  if (!line?.number) return said
  const text = wordsOf(line)
  const textOf = (own: string) => withoutShown(own.trim(), { text, number: line.number, level: 0 })
  return said.replace(/[^\v\n]+/g, own => (text || /\p{L}/u.test(textOf(own)) ? textOf(own) : ''))
}

/** More or fewer lines in the places of a cell's own: those that stay keep theirs. */
function inPlaces(own: readonly string[], wanted: readonly string[]): string[] {
  const least = Math.min(own.length, wanted.length)
  const isSame = (place: number) => own.at(place) === wanted.at(place)?.trim()
  let start = 0
  while (start < least && isSame(start)) start++
  let end = 0
  while (end < least - start && isSame(-1 - end)) end++
  const [middle, last] = [wanted.slice(start, wanted.length - end), own.length - end - 1]
  const texts = own.map((text, place) => (place < start || place > last ? text : (middle[place - start] ?? '')))
  const more = middle.slice(Math.max(0, last + 1 - start))
  if (more.length === 0) return texts
  return last < 0
    ? [[...more, texts[0]].join('\n'), ...texts.slice(1)]
    : texts.with(last, [texts[last], ...more].join('\n'))
}

/** For a cell that says nothing yet, or has held a picture. Several lines look like those of a cell beside it. */
function withNewText(cell: Cell, text: string, near: Sources, beside: readonly Cell[]): string | undefined {
  const [free] = cell.lines
  if (!free) return undefined
  const texts = text.split('\v')
  const like =
    (isBare(cell.source) || hasPicture(cell.text)) && texts.length > 1
      ? beside.map(linesSaying).find(lines => lines.length === texts.length)
      : undefined
  const written = texts.map((line, place) =>
    like ? paragraphFrom(like[place]!.source, line) : writtenOn((cell.lines[place] ?? free).source, line, near),
  )
  const left = cell.lines.slice(texts.length).map(({ source }) => source)
  const start = cell.source.indexOf(free.source, cell.inner[0])
  return cell.source.slice(0, start) + [...written, ...left].join('') + cell.source.slice(cell.inner[1])
}

/** Programs leave free lines without a look: what is written there is as large as the text near it. */
const writtenOn = (free: string, text: string, near: Sources): string =>
  isBare(free) ? inSizeOf(near, paragraphFrom(free, text)) : paragraphFrom(free, text)
