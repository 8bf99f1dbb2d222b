/**
 * Whether what somebody has changed in a text is still there after another's work on it. That may have changed the same
 * places on purpose, but nobody who knows them writes there what stood there before.
 */
import { matchLines } from './alignment'
import { saysTheSame, spokenOf } from './lines'
import { linesIn } from './text-body'
import { Wish } from './wish'
import { type Difference, differencesIn } from './wording'

/** Characters between two differences that belong together. */
const ONE_PLACE = 2

/** `theirs` is what somebody has made of `base`, `now` what has become of that, and `wish` what was to be changed in it. */
export function keepsChanges(base: string, theirs: string, now: string, wish: string): boolean {
  const [old, changed, result] = [saidIn(base), saidIn(theirs), saidIn(now)]
  const oldOf = matchLines(spokenIn(old), spokenIn(changed))
  const resultOf = new Map(Array.from(matchLines(spokenIn(changed), spokenIn(result)), ([at, own]) => [own, at]))
  const wanted = new Wish(wish, linesIn(theirs))

  const isKept = (line: Said, at: number) => {
    const before = old[oldOf.get(at) ?? -1]
    if (before && saysTheSame(before.spoken, line.spoken)) return true
    const after = result[resultOf.get(at) ?? -1]
    if (!after) return wanted.isOnly || wanted.names(line.spoken)
    return !before || !hasOldWords(before.text, line.text, after.text)
  }
  const left = new Set(oldOf.values())
  const isBack = ({ spoken }: Said, own: number) =>
    !left.has(own) && spoken.words !== '' && result.some(line => saysTheSame(line.spoken, spoken))
  return changed.every(isKept) && !old.some(isBack)
}

interface Said {
  text: string
  spoken: ReturnType<typeof spokenOf>
}

const saidIn = (text: string): Said[] => linesIn(text).map(line => ({ text: line.text, spoken: spokenOf(line) }))
const spokenIn = (lines: readonly Said[]) => lines.map(({ spoken }) => spoken)

/** At a place that was changed. With its neighbours, because a single character stands in many. */
function hasOldWords(before: string, theirs: string, now: string): boolean {
  return placesIn(before, theirs).some(({ start, end, text }) => {
    const [behind, ahead] = [before.slice(Math.max(0, start - 1), start), before.slice(end, end + 1)]
    return !now.includes(behind + text + ahead) && now.includes(behind + before.slice(start, end) + ahead)
  })
}

/** "三十" and "四十五" differ in two characters, but at one place. */
function placesIn(before: string, theirs: string): Difference[] {
  const places: Difference[] = []
  for (const next of differencesIn(before, theirs)) {
    const last = places.at(-1)
    if (!last || next.start - last.end > ONE_PLACE) places.push({ ...next })
    else Object.assign(last, { end: next.end, text: last.text + before.slice(last.end, next.start) + next.text })
  }
  return places
}
