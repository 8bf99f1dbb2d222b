/** What belongs together in a text: a heading, a clause or an item, with all that stands below it. */
import type { Line, Spoken } from './lines'

export interface Section {
  head: number
  /** Behind its last line. */
  end: number
}

export const linesOf = ({ head, end }: Section): number[] => placesBetween(head - 1, end)

/** Without the two themselves. */
export const placesBetween = (from: number, to: number): number[] =>
  Array.from({ length: Math.max(0, to - from - 1) }, (_, index) => from + 1 + index)

/** Below all headings. */
const CLAUSE = 10
/** A heading, a numbered clause or an item with all that belongs to it. */
export function sectionsIn(lines: readonly Line[], spoken: readonly Spoken[]): Section[] {
  const kinds: string[] = []
  const ranks = lines.map(({ level, isFixed, cells }, own) => {
    const { number, words } = spoken[own]!
    if (isFixed || cells) return 0
    if (level > 0) return level
    if (isChapter(spoken[own]!) || (/^附[件录表]\d+/.test(words) && words.length <= 40)) return 1
    if (/^第\d+[条节]/.test(number)) return CLAUSE
    // What is counted within other counted things comes later than these.
    const kind = number.replace(/\d+/g, '#')
    if (kind && !kinds.includes(kind)) kinds.push(kind)
    return kind ? CLAUSE + 1 + kinds.indexOf(kind) : 0
  })
  const end = endOfText(lines)
  return ranks.flatMap((rank, head) => {
    if (rank === 0) return []
    let next = head + 1
    while (next < ranks.length && (ranks[next] === 0 || ranks[next]! > rank)) next++
    // The last clause of a contract isn't signed for itself.
    return { head, end: next === ranks.length && rank >= CLAUSE ? Math.max(head, end) + 1 : next }
  })
}

/** Before the names and dates that letters and notices end with. */
export function endOfText(lines: readonly Line[]): number {
  const isSentence = ({ text }: Line) => /[。；;！!.]$/.test(text.trim())
  const isText = (line: Line) =>
    (line.cells ?? line.number) !== undefined ||
    line.level > 0 ||
    line.text.length > 24 ||
    (line.text.length > 8 && isSentence(line))
  const last = lines.findLastIndex(isText)
  if (last >= 0 && lines[last]!.level === 0) return last
  // Nobody signs below a heading: what stands there is its text, however short.
  const end = lines.findLastIndex(isSentence)
  return end > last ? end : lines.length - 1
}

export const isChapter = ({ number, words }: Spoken): boolean => /^第\d+[章篇编]/.test(number) && words.length <= 40

export const isEmpty = ({ words, number }: Spoken): boolean => words === '' && number === ''

/** "第8章" comes before "第9章". */
export function isNext(number: string, next: string): boolean {
  const partsOf = (text: string) => /^(.*?)(\d{1,4})(\D*)$/.exec(text)?.slice(1) ?? []
  const [before, count, behind] = partsOf(number)
  const [other, following, end] = partsOf(next)
  return Number(count) + 1 === Number(following) && before === other && behind === end
}
