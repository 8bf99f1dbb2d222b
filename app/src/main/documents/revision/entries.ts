/**
 * One line may hold several entries: "甲方（盖章）：　　签字日期：2027年3月1日". Whoever writes one of them anew means that one, and
 * whoever quotes its label alone means what stands behind that, too.
 */
import type { Line } from './lines'
import type { Passage } from './passage-forms'

const GAP = /[^\S\n]{2,}|[\t\u3000]/
const LABEL = /^[^：:\n]{1,20}[：:]/
const figuresMasked = (text: string): string => text.replace(/\d+/g, '#')

const entriesIn = (lines: readonly Line[]): string[][] =>
  lines.flatMap(({ text, cells }) => (cells ? [] : [text.split(GAP).filter(Boolean)]))

const only = <Item>(found: readonly Item[]): Item | undefined => (found.length === 1 ? found[0] : undefined)

/** Of an answer that is one line, as a pair. Nothing where it isn't just one of several entries. */
export function entryAnswered(lines: readonly Line[], answer: string): Passage | undefined {
  const now = answer.trim()
  if (!now || now.includes('\n') || GAP.test(now)) return undefined
  const entries = entriesIn(lines).flatMap(each => (each.length > 1 ? each : []))
  const [label] = LABEL.exec(now) ?? []
  if (label) {
    const same = only(entries.filter(entry => entry.startsWith(label)))
    return same === undefined ? undefined : { old: same, now }
  }
  const values = entries.map(entry => entry.replace(LABEL, '').trim())
  const old = /\d/.test(now) ? only(values.filter(value => figuresMasked(value) === figuresMasked(now))) : undefined
  return old === undefined ? undefined : { old, now }
}

/** "签字日期" that becomes "签字日期：3月4日" where another date stands behind it. */
export function withWholeEntry(lines: readonly Line[], passage: Passage): Passage {
  const { old, now, isMore } = passage
  const isLabelOf = (entry: string) => entry.startsWith(old) && /^[：:]\s*\S/.test(entry.slice(old.length))
  const found = !isMore && isLabelOf(now) ? only(entriesIn(lines).flat().filter(isLabelOf)) : undefined
  return found === undefined ? passage : { ...passage, old: found }
}
