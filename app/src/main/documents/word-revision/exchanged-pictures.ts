/**
 * "〔图片：塔吊〕" that becomes "〔图片：配电柜〕" gives its place to another picture of the document. These may be of one size
 * and then look alike to whoever compares lines, so they are exchanged before.
 */
import type { Body, Piece } from '../revision/body'
import { childIn } from './word-elements'

const PAIR = /(【原文】)([^【]*)(【改为】)([^【]*)/g
const MARK = /〔[^〔〕\n]+〕/g

interface Exchanged {
  content: string
  /** It quotes the pictures as they stand then. */
  text: string
  changes: number
}

/** `bodyOf` reads the content, which takes its time. */
export function withExchangedPictures(content: string, text: string, bodyOf: (content: string) => Body): Exchanged {
  const marksOf = (words: string): readonly string[] => words.match(MARK) ?? []
  const isExchange = (old: string, now: string) => {
    const [before, after] = [marksOf(old), marksOf(now)]
    return before.length === after.length && before.some((mark, at) => mark !== after[at])
  }
  if (!Array.from(text.matchAll(PAIR)).some(([, , old = '', , now = '']) => isExchange(old, now)))
    return { content, text, changes: 0 }
  const drawn = bodyOf(content).pieces.filter(({ lines: [line] }) => line?.drawn)
  const pictureOf = (mark: string, others = drawn) => others.find(({ lines: [line] }) => line!.drawn === mark)
  const taken = new Map<Piece, Piece>()
  const quoted = text.replace(PAIR, (pair: string, label: string, old: string, becomes: string, now: string) => {
    const after = marksOf(now)
    if (!isExchange(old, now) || ![...marksOf(old), ...after].every(mark => pictureOf(mark))) return pair
    let at = 0
    const own = old.replace(MARK, mark => {
      const other = after[at++]!
      // Two may have one name.
      const free = drawn.filter(piece => !taken.has(piece))
      const place = pictureOf(mark, free)
      if (place && mark !== other) taken.set(place, pictureOf(other)!)
      return other
    })
    return label + own + becomes + now
  })
  let [exchanged, done] = ['', 0]
  for (const piece of drawn) {
    const start = content.indexOf(piece.source, done)
    const other = taken.get(piece)
    if (!other || start < 0) continue
    exchanged +=
      content.slice(done, start) + openingOf(piece.source) + other.source.slice(openingOf(other.source).length)
    done = start + piece.source.length
  }
  return { content: exchanged + content.slice(done), text: quoted, changes: taken.size }
}

/** Each place keeps its own looks. */
function openingOf(paragraph: string): string {
  const properties = childIn(paragraph, 'w:pPr')
  return properties
    ? paragraph.slice(0, paragraph.indexOf(properties) + properties.length)
    : /^[^<]*<[^<>]*>/.exec(paragraph)![0]
}
