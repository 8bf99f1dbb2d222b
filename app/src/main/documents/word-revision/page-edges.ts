/**
 * Headers and footers. Models read them behind the text, each in a line that says what it is. A new version may have these
 * lines too, and pairs of passages may quote them like anything else.
 */

import type { Changed } from '../revision/body'
import { type Passage, passagesIn } from '../revision/passage-forms'
import { TABS } from '../word-file/text'
import type { NewPackage } from '../word-joining/new-package'
import type { PartText } from '../word-joining/part-text'
import { escaped } from '../word-writer'
import { withWords, wordsIn as wordsWithTabs } from './paragraph-words'

const LABEL = /^【页[眉脚]】/
export const isPageEdge = (line: string): boolean => LABEL.test(line)
const wordsOf = (passage: string): string => passage.replace(LABEL, '').trim()
/** As models read them. */
const wordsIn = (source: string): string => wordsWithTabs(source).replace(TABS, ' ')
const bare = (text: string): string => text.replace(/\s/g, '')

type Outcome = Omit<Changed, 'content'>

/** A whole version as the text has it. */
export const withoutPageEdges = (version: string): string =>
  passagesIn(version).length > 0
    ? version
    : version
        .split('\n')
        .filter(line => !isPageEdge(line))
        .join('\n')

/** Writes there what a version says of them. `body` is the document's from before. */
export async function withPageEdges(
  file: NewPackage,
  version: string,
  body: string,
  outcome: Outcome,
): Promise<Outcome> {
  const lines = version.split('\n').filter(isPageEdge)
  if (outcome.unplaced.length + lines.length === 0) return outcome
  const headers = await file.texts('header')
  const edges = [...headers, ...(await file.texts('footer'))]
  const linesIn = ({ content }: PartText) => partsOf(content).flatMap(part => wordsIn(part).trim() || [])
  const passages = passagesIn(version)
  const isNew = (line: string) => !bare(edges.flatMap(linesIn).join('')).includes(bare(wordsOf(line)))
  /** Of several lines, nobody can tell which one is meant. */
  const replacedBy = (line: string): string => {
    const own = edges.filter(edge => headers.includes(edge) === line.startsWith('【页眉】')).flatMap(linesIn)
    return new Set(own).size === 1 ? own[0]! : ''
  }
  const wanted: Passage[] =
    passages.length > 0
      ? passages.filter(passage => isQuotedFrom(passage, body, outcome))
      : lines.filter(isNew).map(line => ({ old: replacedBy(line), now: line }))
  const placed = new Set<Passage>()
  const own = edges.flatMap(linesIn)
  const changed = (paragraph: string): string =>
    wanted.reduce((source, passage) => {
      const said = wordsIn(source)
      const { old, now: wish } = inCellOf(own, passage)
      const now = old && said.replace(wordsOf(old), own => (passage.isMore ? own : '') + wordsOf(wish))
      const reworded = now && now !== said ? withWords(source, said, now) : undefined
      if (reworded !== undefined) placed.add(passage)
      return reworded ?? source
    }, paragraph)
  for (const edge of wanted.length > 0 ? edges : []) edge.content = partsOf(edge.content).map(changed).join('')
  const left = wanted.filter(passage => !placed.has(passage)).map(({ old, now }) => now || old)
  const others = outcome.unplaced.filter(each => !wanted.some(({ old, now }) => each === (now || old)))
  return { ...outcome, changes: outcome.changes + placed.size, unplaced: [...others, ...left] }
}

/** "版本 A/0" may stand in two cells. What changes is one of them then. */
function inCellOf(lines: readonly string[], passage: Passage): Passage {
  if (passage.isMore || lines.some(line => line.includes(wordsOf(passage.old)))) return passage
  const [old, now] = [wordsOf(passage.old).split(/\s+/), wordsOf(passage.now).split(/\s+/)]
  const start = old.findIndex((word, at) => word !== now[at])
  const end = old.toReversed().findIndex((word, at) => word !== now.at(-1 - at))
  const own = old.slice(start, old.length - end).join(' ')
  return lines.includes(own) ? { ...passage, old: own, now: now.slice(start, now.length - end).join(' ') } : passage
}

/** Not from the text. What stands in both places was meant there. */
function isQuotedFrom({ old, now }: Passage, body: string, { unplaced }: Outcome): boolean {
  const words = escaped(wordsOf(old))
  return unplaced.includes(now || old) && words !== '' && !body.replace(/<[^<>]*>/g, '').includes(words)
}

/** Each paragraph apart, and what stands before it. */
const partsOf = (content: string): string[] => content.split(/(?=<w:p[ >])|(?<=<\/w:p>)/)
