/**
 * One line may hold several entries: "甲方（盖章）：　　签字日期：2027年3月1日". Whoever quotes the label of one
 * alone means what stands behind that, too.
 */
import { type Line, numberAt } from './lines'
import type { Passage } from './passage-forms'

const GAP = /[^\S\n]{2,}|[\t\u3000]/

const entriesIn = (lines: readonly Line[]): string[][] =>
  lines.flatMap(({ text, cells }) => (cells ? [] : [text.split(GAP).filter(Boolean)]))

const only = <Item>(found: readonly Item[]): Item | undefined => (found.length === 1 ? found[0] : undefined)

/** "签字日期" that becomes "签字日期：3月4日" where another date stands behind it. */
export function withWholeEntry(lines: readonly Line[], passage: Passage): Passage {
  const { old, now, isMore } = passage
  const isLabelOf = (entry: string) => entry.startsWith(old) && /^[：:]\s*\S/.test(entry.slice(old.length))
  const found = !isMore && isLabelOf(now) ? only(entriesIn(lines).flat().filter(isLabelOf)) : undefined
  return found === undefined ? withItsNumber(passage) : { ...passage, old: found }
}

/** "②", "B." and "- " begin an item, too. */
const OTHER_MARK = /^(?:[-*+#>|•●①-⑳]|[(（]?\w{1,3}[.)）、])/

/** "4. 赵敏" that becomes "周涛" is still the fourth. Whoever wants no number writes the same words without it. */
function withItsNumber(passage: Passage): Passage {
  const { old, now, isMore } = passage
  const { label } = numberAt(old)
  const isItem = label !== '' && !/\d$/.test(label) && !/\n/.test(old + now)
  const isOther =
    now !== '' &&
    !/^\d/.test(now) &&
    !numberAt(now).label &&
    !OTHER_MARK.test(now) &&
    !now.includes(label.trim()) &&
    !old.endsWith(now)
  return isItem && isOther && !isMore ? { ...passage, now: label + now } : passage
}
