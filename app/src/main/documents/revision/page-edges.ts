/** Headers and footers. Models read them behind the text, and pairs of passages may quote them like anything else. */
import type { NewPackage } from '../word-joining/new-package'
import type { Changed } from './body'
import { escaped, segmentsOf, withWords } from './paragraph-words'
import { passagesIn } from './passage-forms'

/** What stands before them as they are read. */
const LABEL = /^【页[眉脚]】/
const wordsOf = (passage: string): string => passage.replace(LABEL, '').trim()

type Outcome = Omit<Changed, 'content'>

/** Writes there what an answer quotes from there alone. `body` is the document's from before. */
export async function withPageEdges(
  file: NewPackage,
  answer: string,
  body: string,
  outcome: Outcome,
): Promise<Outcome> {
  if (outcome.unplaced.length === 0) return outcome
  const text = body.replace(/<[^<>]*>/g, '')
  const left = passagesIn(answer).filter(
    ({ old, now }) => outcome.unplaced.includes(now || old) && wordsOf(old) && !text.includes(escaped(wordsOf(old))),
  )
  const placed = new Set<string>()
  const changed = (paragraph: string): string =>
    left.reduce((source, { old, now }) => {
      const said = textOf(source)
      const wanted = said.replace(wordsOf(old), () => wordsOf(now))
      const reworded = wanted === said ? undefined : withWords(source, said, wanted)
      if (reworded !== undefined) placed.add(now || old)
      return reworded ?? source
    }, paragraph)
  for (const edge of left.length > 0 ? await file.texts('header', 'footer') : []) {
    const parts = edge.content.split(/(?<=<\/w:p>)/).map(part => {
      const start = Math.max(part.lastIndexOf('<w:p>'), part.lastIndexOf('<w:p '))
      return start < 0 ? part : part.slice(0, start) + changed(part.slice(start))
    })
    edge.content = parts.join('')
  }
  return {
    ...outcome,
    changes: outcome.changes + placed.size,
    unplaced: outcome.unplaced.filter(each => !placed.has(each)),
  }
}

const textOf = (paragraph: string): string =>
  segmentsOf(paragraph)
    .map(({ text }) => text)
    .join('')
