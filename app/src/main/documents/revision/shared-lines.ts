/** How much two texts have in common, line by line. Quick enough for whole books. */
import { likeness, type Spoken, spokenOf, withoutNumber } from './lines'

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

/** In characters. */
const BEGINNING = 20_000
/** A letter that tells the same facts has less. */
const POLISHED = 0.55

/** Whether a text is another one in other words: whoever goes over a short one may leave no line as it was. */
export function isRewordingOf(text: string, other: string): boolean {
  const beginningOf = (whole: string) => spokenOf({ text: whole.slice(0, BEGINNING), level: 0 })
  return likeness(beginningOf(text), beginningOf(other)) >= POLISHED
}

const REWORDED = 0.6

/** Whether a line is one of a text, perhaps in other words. */
export function isLineOf(text: string, line: string): boolean {
  const said = spokenOf({ text: line, level: 0 })
  return text.split('\n').some(other => likeness(said, spokenOf({ text: other, level: 0 })) >= REWORDED)
}

/** What a careful hand changes in a line that it only corrects. */
const CORRECTED = 0.85

/**
 * Whether a text has every line of others, almost word by word and with all figures, one text after the other. A line
 * stands for one of them only, unless they are equal word for word.
 */
export function holdsAllOf(texts: readonly string[], whole: string): boolean {
  const spokenIn = (text: string) => text.split('\n').map(line => spokenOf({ text: line, level: 0 }))
  const lettersOf = (line: Spoken) => spokenLines(line.exact).join('')
  const lines = spokenIn(whole)
  const letters = lines.map(lettersOf)
  const all = letters.join('')
  const taken = new Set<number>()
  const wanted = texts.flatMap(spokenIn).filter(line => {
    const said = lettersOf(line)
    for (const [at, other] of letters.entries()) if (said && other.includes(said)) taken.add(at)
    return !all.includes(said)
  })
  const isCorrected = (line: Spoken) => {
    const figures = line.words.match(/\d{2,}/g) ?? []
    const [likest] = lines
      .flatMap((other, at) => {
        const common = taken.has(at) ? 0 : likeness(line, other)
        return common >= CORRECTED && figures.every(figure => other.words.includes(figure)) ? { at, common } : []
      })
      .sort((one, other) => other.common - one.common)
    if (likest) taken.add(likest.at)
    return likest !== undefined
  }
  const places = texts.map(text => all.indexOf(spokenLines(text)[0] ?? ''))
  return (
    wanted.every(isCorrected) && places.every((place, index) => index === 0 || place < 0 || place >= places[index - 1]!)
  )
}
