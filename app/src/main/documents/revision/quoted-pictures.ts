/**
 * A model reads where the pictures of a Word file stand: each is a line such as "〔图片：塔吊〕" to it. It may quote that like
 * any other line, so that a name gets below its picture.
 */
import { type Change, linesOf, type Place } from './changed-lines'
import type { Line } from './lines'
import type { Passage } from './passage-forms'

interface Quoted extends Pick<Change, 'quoted' | 'isMore'> {
  places: Place[]
  /** What is to stand there, or to come behind it. */
  now: string
}

/** Of a quotation that ends with a picture. */
export function pictureQuoted(lines: readonly Line[], { old, now, isMore }: Passage): Quoted | undefined {
  const last = linesOf(old).at(-1)
  const drawn = lines.flatMap((line, own) => (line.drawn && line.drawn === last ? own : []))
  if (drawn.length === 0) return undefined
  const found = { quoted: [lines[drawn[0]!]!], places: drawn.map(own => ({ lines: [own] })) }
  if (isMore) return { ...found, now, isMore }
  if (!now) return { ...found, now: '' }
  const behind = linesOf(now)
  const at = behind.indexOf(last!)
  return at < 0 ? undefined : { ...found, now: behind.slice(at + 1).join('\n'), isMore: true }
}

/** What comes in the place of a picture comes behind it, and it goes. One that is quoted with its name goes with that. */
export function withOthersBehind(lines: readonly Line[], passage: Passage): Passage[] {
  const [quoted, now] = [linesOf(passage.old), linesOf(passage.now)]
  const gone = quoted.filter(line => lines.some(({ drawn }) => drawn === line) && !now.includes(line))
  if (passage.isMore || gone.length === 0 || (quoted.length === 1 && !passage.now)) return [passage]
  const isInPlace = passage.now !== '' && gone.includes(quoted.at(-1)!)
  return [isInPlace ? { ...passage, isMore: true } : passage, ...gone.map(old => ({ old, now: '' }))]
}

/** A picture between the lines that somebody quotes is no text. */
export const withoutDrawn = (lines: readonly Line[], text: string): string =>
  lines.some(({ drawn }) => drawn && text.includes(drawn))
    ? text
        .split('\n')
        .filter(said => !lines.some(({ drawn }) => drawn === said.trim()))
        .join('\n')
    : text

/** Whoever writes the whole text again names them, too. Each is the next one of that name. */
export function withOwnPictures(lines: readonly Line[], text: string): string {
  return lines.reduce((said, line) => (line.drawn ? said.replace(line.drawn, () => line.text) : said), text)
}
