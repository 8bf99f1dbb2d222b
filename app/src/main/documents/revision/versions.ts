/**
 * What has become of a text in a new version: what it has lost, for whoever decides what becomes of the earlier one, and
 * whether another's changes are still in it.
 */
import { matchLines } from './alignment'
import { saysTheSame, spokenOf } from './lines'
import { planOf } from './plan'
import { linesIn } from './text-body'
import { Wish } from './wish'
import { type Difference, differencesIn } from './wording'

/** `little` was said otherwise, or wasn't wanted any more; `more` is gone than was asked for. */
export type Loss = 'nothing' | 'little' | 'more'

/** `wish` is what the user wants changed. */
export function lossIn(earlier: string, now: string, wish: string): Loss {
  if (hasAllLines(earlier, now)) return 'nothing'
  const [old, version] = [linesIn(withEnds(earlier)), linesIn(withEnds(now))]
  const { reworded, removed } = planOf(old, version, new Wish(wish, old))
  const found = new Set(matchLines(old.map(spokenOf), version.map(spokenOf)).values())
  // Where only its ends are the same, it is another text, and none of its lines is another wording.
  if (found.size <= ENDS) return 'more'
  return old.every((_line, at) => found.has(at) || reworded.has(at) || removed.has(at)) ? 'little' : 'more'
}

/** Lines that both have: what is new before the first known line stands in the place of what stood there. */
const ENDS = 2
const withEnds = (text: string): string => `＜ beginning ＞\n${text}\n＜ end ＞`

/** As often as they stood there: two similar tables may share their heading. */
function hasAllLines(earlier: string, now: string): boolean {
  const counts = new Map<string, number>()
  for (const line of now.split('\n')) counts.set(line.trim(), (counts.get(line.trim()) ?? 0) + 1)
  return earlier.split('\n').every(each => {
    const line = each.trim()
    const left = counts.get(line) ?? 0
    counts.set(line, left - 1)
    return line === '' || left > 0
  })
}

/** Characters between two differences that belong together. */
const ONE_PLACE = 2

/**
 * Others may have changed the same places on purpose, but nobody who knows them writes there what stood there before.
 * `theirs` is what somebody has made of `base`, `now` what has become of that, and `wish` what was to be changed in it. */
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
