/**
 * Whoever takes "〔图片：塔吊〕" out in one place and puts it in at another has moved the picture. No text can hold it, so it
 * goes after the words: above the line that follows it there, or below the one before it.
 */
import type { Body } from '../revision/body'
import { passagesIn } from '../revision/passage-forms'

interface Moved {
  content: string
  changes: number
}

const plain = (words: string): string => words.replace(/[\s*#]|<[^<>]*>/g, '')
const linesOf = (text: string): string[] => text.split('\n').flatMap(line => line.trim() || [])

/** `before` is the body as the answer quotes it, and `content` has its words already. */
export function withMovedPictures(
  content: string,
  before: string,
  answer: string,
  bodyOf: (content: string) => Body,
): Moved {
  const passages = passagesIn(answer).map(({ old, now, isMore }) => ({ old: linesOf(old), now: linesOf(now), isMore }))
  const isGone = (mark: string) =>
    passages.some(({ old, now, isMore }) => !isMore && old.includes(mark) && !now.includes(mark))
  const wanted = passages.flatMap(({ old, now }) =>
    now.flatMap((mark, at) =>
      /^〔.+〕$/.test(mark) && !old.includes(mark) && isGone(mark)
        ? { mark, next: now[at + 1], last: now[at - 1] ?? old.at(-1) }
        : [],
    ),
  )
  if (wanted.length === 0) return { content, changes: 0 }
  const pictures = bodyOf(before).pieces
  const { pieces, end = '' } = bodyOf(content)
  const sources = pieces.map(({ source, lines: [line] }) => ({
    source,
    says: plain(line?.text ?? ''),
    drawn: line?.drawn,
  }))
  let changes = 0
  for (const { mark, next, last } of wanted) {
    const picture = pictures.find(({ lines: [line] }) => line?.drawn === mark)
    const placeOf = (line: string | undefined) =>
      line ? sources.findLastIndex(({ says }) => says === plain(line)) : -1
    const [above, below] = [placeOf(next), placeOf(last)]
    if (!picture || (above < 0 && below < 0)) continue
    const anchor = sources[above < 0 ? below : above]!
    const own = sources.findIndex(({ drawn }) => drawn === mark)
    if (own >= 0) sources.splice(own, 1)
    sources.splice(sources.indexOf(anchor) + (above < 0 ? 1 : 0), 0, { source: picture.source, says: '', drawn: mark })
    changes++
  }
  return { content: sources.map(({ source }) => source).join('') + end, changes }
}
