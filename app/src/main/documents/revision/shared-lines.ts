/** How much two texts have in common, line by line. Quick enough for whole books. */
import { likeness, spokenOf, withoutNumber } from './lines'

/** Only what is said counts: no marks, no blanks, no widths of signs and no numbers of chapters. */
const spokenLines = (text: string): string[] =>
  text
    .split('\n')
    .map(line =>
      withoutNumber(line.replace(/^[#*>\s]+/, ''))
        .normalize('NFKC')
        .toLowerCase()
        .replace(/[^\p{L}\p{N}]+/gu, ''),
    )
    .filter(Boolean)

/** From 0 to 1: how much of a text stands in another, each line as often as there. */
export function shareOfLines(text: string, other: string): number {
  const counts = new Map<string, number>()
  for (const line of spokenLines(other)) counts.set(line, (counts.get(line) ?? 0) + 1)
  let [all, found] = [0, 0]
  for (const line of spokenLines(text)) {
    const left = counts.get(line) ?? 0
    all += line.length
    if (left > 0) found += line.length
    counts.set(line, left - 1)
  }
  return found / Math.max(1, all)
}

/** Whether another text is the same one gone over, and not one that was written after the same form. */
export function holdsVersionOf(text: string, other: string): boolean {
  const [title = ''] = spokenLines(text)
  return spokenLines(other).includes(title) && shareOfLines(text, other) >= 0.5
}

const REWORDED = 0.6

/** Whether a line is one of a text, perhaps in other words. */
export function isLineOf(text: string, line: string): boolean {
  const said = spokenOf({ text: line, level: 0 })
  return text.split('\n').some(other => likeness(said, spokenOf({ text: other, level: 0 })) >= REWORDED)
}
