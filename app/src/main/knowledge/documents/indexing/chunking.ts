/** A text is cut at its headings, and each section into pieces that overlap by whole sentences. */
import { tableBodies } from '../../../documents/table-heads'
import { type Clause, clausesOf, wordsOfClause } from './clauses'

export const CHUNK_SIZE = 500
const CHUNK_OVERLAP = 80
/** A piece ends at its last break only when that lies beyond this place. */
const CUT_THRESHOLD = 0.6 * CHUNK_SIZE
/** So far back a piece may begin to have its first sentence whole. */
const LONGEST_OVERLAP = 200
const BREAKS = ['\n', '。', '！', '？']
const CLOSING = '”’」』）》'
/** Where a sentence is cut that is too long, so that its words stay whole. */
const PAUSES = '；，、;, '

export interface Heading {
  offset: number
  level: number
  title: string
}

/** What a reader has made of a file, and where it was cut. */
export interface CutText {
  text: string
  headings: Heading[]
  /** The beginning and the end of each piece, one after the other. */
  cuts: number[]
}

export interface KbChunk {
  text: string
  /** 0 outside headings. */
  level: number
  heading: string
  /** The titles from the outermost heading down to its own. */
  path: string[]
  /** What the text needs beside it to be understood: the number of the article that it goes on with, a table's heads. */
  lead: string
  /** Counts for keywords as if it stood in the text. */
  besides: string
}

/** Headings that the file itself marks come from its reader; others are written as in Markdown. */
export function cutText(raw: string, marked: readonly Heading[] = []): CutText {
  const text = raw.replaceAll('\r\n', '\n').replaceAll('\0', '')
  const headings = marked.length > 0 ? marked.filter(({ offset }) => offset < text.length) : markdownHeadings(text)
  const cuts: number[] = []
  let start = 0
  for (const { offset } of headings) {
    pushCuts(cuts, text, start, offset)
    start = offset
  }
  pushCuts(cuts, text, start, text.length)
  return { text, headings: [...headings], cuts }
}

export function markdownHeadings(text: string): Heading[] {
  const headings: Heading[] = []
  for (const { 1: signs = '', 2: written = '', index } of text.matchAll(/^(#{1,6})[ \t](.*)/gm)) {
    const title = written
      .trimEnd()
      .replace(/(?<!#)#+$/, '')
      .trim()
    if (title) headings.push({ offset: index, level: signs.length, title })
  }
  return headings
}

function pushCuts(cuts: number[], text: string, from: number, end: number): void {
  for (let start = from; start < end; ) {
    const piece = text.slice(start, Math.min(start + CHUNK_SIZE, end))
    if (start + piece.length === end) {
      cuts.push(start, end)
      return
    }
    let length = piece.length
    while (length > 0 && !BREAKS.includes(piece[length - 1]!) && !isEnglishStart(piece, length)) length--
    const isWhole = length > CUT_THRESHOLD + 1
    if (!isWhole) length = lastPause(piece)
    while (isWhole && length < piece.length && CLOSING.includes(piece[length]!)) length++
    cuts.push(start, start + length)
    start += nextStart(piece.slice(0, length), isWhole)
  }
}

/** Where in a piece the next one begins: with the first sentence of the overlap, or with one that was cut. */
function nextStart(piece: string, isWhole: boolean): number {
  const overlap = piece.length - CHUNK_OVERLAP
  for (let place = overlap; place < piece.length; place++) if (isSentenceStart(piece, place)) return place
  if (isWhole) return piece.length
  for (let place = overlap; place >= piece.length - LONGEST_OVERLAP; place--) {
    if (isSentenceStart(piece, place)) return place
  }
  for (let place = overlap; place <= piece.length; place++) if (PAUSES.includes(piece[place - 1]!)) return place
  return overlap
}

/** What follows "No." or "e.g." is no new sentence. */
const isEnglishStart = (text: string, place: number): boolean =>
  text[place - 1] === ' ' &&
  /[.!?]["')\]]* $/.test(text.slice(Math.max(0, place - 5), place)) &&
  /^["'([]?[A-Z]/.test(text.slice(place, place + 2))

function isSentenceStart(text: string, place: number): boolean {
  if (isEnglishStart(text, place)) return true
  if (BREAKS.includes(text[place]!) || CLOSING.includes(text[place]!)) return false
  let before = place - 1
  while (CLOSING.includes(text[before]!)) before--
  return BREAKS.includes(text[before]!)
}

function lastPause(piece: string): number {
  const place = Math.max(...[...PAUSES].map(sign => piece.lastIndexOf(sign))) + 1
  return place > piece.length - CHUNK_OVERLAP ? place : piece.length
}

/** `file` is its name. The cuts may be an earlier version's, whose vectors still hold. */
export function chunksOf({ text, headings, cuts }: CutText, file: string): KbChunk[] {
  const name = file.replace(/\.\w+$/, '')
  const sections = sectionsIn(headings)
  const clauses = clausesOf(text)
  const tables = tableBodies(text, /\.csv$/i.test(file))
  let [section, clause, table] = [0, 0, 0]
  return Array.from({ length: cuts.length / 2 }, (_, piece) => {
    const [start, end] = [cuts[2 * piece]!, cuts[2 * piece + 1]!]
    while ((sections[section]?.offset ?? end) <= start) section++
    while ((clauses[clause]?.offset ?? end) < start) clause++
    while ((tables[table]?.end ?? end) <= start) table++
    const { offset = 0, level = 0, title: heading = '', path = [] } = sections[section - 1] ?? {}
    const own: Clause[] = []
    for (let at = clause; (clauses[at]?.offset ?? end) < end; at++) own.push(clauses[at]!)
    const above = clauses[clause - 1]
    const goesOn = above && above.offset >= offset && !(own[0] && own[0].lineStart <= start)
    const number = goesOn ? above.number : ''
    const head = (tables[table]?.start ?? end) <= start ? tables[table]!.head : ''
    const articles = [number, ...own.map(clause => clause.number)].flatMap(wordsOfClause)
    return {
      text: text.slice(start, end),
      level,
      heading,
      path,
      lead: [number && `${number} …`, head].filter(Boolean).join('\n'),
      besides: [name, ...path, head, ...articles].join(' '),
    }
  })
}

function sectionsIn(headings: readonly Heading[]): (Heading & { path: string[] })[] {
  const open: Heading[] = []
  return headings.map(heading => {
    while ((open.at(-1)?.level ?? 0) >= heading.level) open.pop()
    open.push(heading)
    return { ...heading, path: open.map(({ title }) => title) }
  })
}
