/**
 * The mark of a note belongs to what stands before it. So what a paragraph says between two marks is changed by itself:
 * a sentence that comes behind a note isn't one that the note is on.
 */

import { NOTE_LABEL } from '../revision/lines'
import { textXml } from '../word-writer'
import { childIn, elementsIn } from './word-elements'

const NOTE = /<w:(?:foot|end)noteReference\b/

/** Nothing where a mark is gone or new ones are counted before it. `change` changes a piece without notes. */
export function withWordsAroundNotes(
  source: string,
  read: string,
  now: string,
  change: (piece: string, read: string, now: string) => string | undefined,
): string | undefined {
  const labels = read.match(NOTE_LABEL)
  const [paragraph, ...others] = elementsIn(source)
  if (!labels || !paragraph || others.length > 0) return undefined
  const runs = elementsIn(source.slice(...paragraph.inner)).map(element => element.source)
  const marks = [...runs.keys()].filter(at => NOTE.test(runs[at]!))
  if (marks.length !== labels.length || marks.some(at => !/^<w:r\b(?!.*<w:t\b)/s.test(runs[at]!))) return undefined
  const [before, after] = [partsOf(read, labels), partsOf(now, labels)]
  if (!before || !after) return undefined
  const pieces = before.map((words, at) => {
    const piece = runs.slice((marks[at - 1] ?? -1) + 1, marks[at]).join('')
    if (words === after[at]) return piece
    if (words.trim()) return change(piece, words, after[at]!)
    // Nobody has written anything there yet.
    const own = runs.slice(0, marks[at - 1]).findLast(run => /<w:t\b/.test(run)) ?? ''
    return `${piece}<w:r>${childIn(own, 'w:rPr')}${textXml(after[at]!)}</w:r>`
  })
  if (pieces.includes(undefined)) return undefined
  const content = pieces.map((piece, at) => piece + (runs[marks[at] ?? runs.length] ?? '')).join('')
  return source.slice(0, paragraph.inner[0]) + content + source.slice(paragraph.inner[1])
}

/** What stands before, between and behind the labels; nothing where one isn't there in its order. */
function partsOf(text: string, labels: readonly string[]): string[] | undefined {
  const parts: string[] = []
  let from = 0
  for (const label of labels) {
    const at = text.indexOf(label, from)
    if (at < 0) return undefined
    parts.push(text.slice(from, at))
    from = at + label.length
  }
  return [...parts, text.slice(from)]
}
