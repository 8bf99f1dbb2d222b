/**
 * Which lines of a new version are which lines of the old text: those that are worth most together, in the order of both.
 * A pair beside another is worth more, so that of several lines that say the same the one among its neighbours is meant.
 */
import { likeness, type Spoken, saysTheSame } from './lines'

/** From the places in the version to those in the old text. */
export type Matches = Map<number, number>

/** What it is worth that a line of the text and one of the version are the same; 0 where they aren't. */
export type Worth = (own: number, at: number) => number

/** Less than this in common is another line on the same subject. */
export const ALIKE = 0.4
/** More pairs of lines would take too long. */
export const MOST_COMPARED = 400_000
/** Of two pairs that follow each other. */
const BESIDE = 0.1

export function worthIn(old: readonly Spoken[], version: readonly Spoken[]): Worth {
  const countsAlone = kindsOfSingleItems(old, version)
  return (own, at) => {
    const [line, now] = [old[own]!, version[at]!]
    const kind = kindOfItem(now)
    // What says now what the item before it said has moved on by one.
    if (kind && version.length > 1 && line.words !== now.words && old[own - 1]?.words === now.words) return 0
    if (countsAlone.has(kind) && line.number !== now.number) return 0
    if (saysTheSame(line, now)) return line.number === now.number ? 2 : 1.5
    const common = likeness(line, now)
    return common >= ALIKE ? common : 0
  }
}

const SHORT = 12

/** Such as a name in a rota. Empty for all other lines. */
export const kindOfItem = ({ number, words, exact }: Spoken): string =>
  words.length <= SHORT && !/[。；;]$/.test(exact) ? number.replace(/\d+/g, '#') : ''

/**
 * Whoever gives back single items of a list means them by their numbers: in "4. 张三", that name may stand at another place,
 * too. A list that is given back has items that are still the same, or most of them.
 */
function kindsOfSingleItems(old: readonly Spoken[], version: readonly Spoken[]): ReadonlySet<string> {
  const itemsOf = (lines: readonly Spoken[], kind: string) => lines.filter(line => kindOfItem(line) === kind)
  const kinds = new Set(version.map(kindOfItem).filter(Boolean))
  return new Set(
    [...kinds].filter(kind => {
      const [own, said] = [itemsOf(old, kind), itemsOf(version, kind)]
      const isSame = (item: Spoken) => own.some(({ number, words }) => number === item.number && words === item.words)
      return 2 * said.length < own.length && !said.some(isSame)
    }),
  )
}

/** `said` are the lines of the version that may be some of the text. */
export function matchLines(
  old: readonly Spoken[],
  version: readonly Spoken[],
  worthOf: Worth = worthIn(old, version),
  said: readonly number[] = [...version.keys()],
): Matches {
  const matches: Matches = new Map()
  let [left, right] = [[...old.keys()], said]
  for (;;) {
    const found = aligned(old, version, left, right, worthOf)
    const isSame = found.some(([at, own]) => saysTheSame(version[at]!, old[own]!) && version[at]!.words.length > 1)
    // The second time, only what stands elsewhere as a whole has moved. A likeness alone would be chance.
    if (found.length === 0 || (matches.size > 0 && !isSame)) return matches
    for (const [at, own] of found) matches.set(at, own)
    const taken = new Set(matches.values())
    left = left.filter(own => !taken.has(own))
    right = right.filter(at => !matches.has(at))
  }
}

type Pair = [at: number, own: number]

/** Lines that stand once in each text part both of them. */
function aligned(
  old: readonly Spoken[],
  version: readonly Spoken[],
  left: readonly number[],
  right: readonly number[],
  worthOf: Worth,
): Pair[] {
  const pairs: Pair[] = []
  let [fromLeft, fromRight] = [0, 0]
  const end: Pair = [right.length, left.length]
  for (const [toRight, toLeft] of [...anchors(old, version, left, right), end]) {
    const [gone, come] = [left.slice(fromLeft, toLeft), right.slice(fromRight, toRight)]
    const count = gone.length * come.length
    if (count > 0 && count <= MOST_COMPARED)
      pairs.push(...between(gone, come, worthOf, [fromLeft > 0, toLeft < left.length]))
    if (toRight < right.length) pairs.push([right[toRight]!, left[toLeft]!])
    ;[fromLeft, fromRight] = [toLeft + 1, toRight + 1]
  }
  return pairs
}

/** Lines that stand once in each text, and in the same order in both. */
function anchors(
  old: readonly Spoken[],
  version: readonly Spoken[],
  left: readonly number[],
  right: readonly number[],
): Pair[] {
  const once = (spoken: readonly Spoken[], places: readonly number[]) => {
    const found = new Map<string, number>()
    for (const [index, place] of places.entries()) {
      const { number, words } = spoken[place]!
      const key = words.length < 4 ? `${number} ${words}`.trim() : words
      found.set(key, found.has(key) ? -1 : index)
    }
    return found
  }
  const own = once(old, left)
  const both: Pair[] = []
  for (const [key, at] of once(version, right)) {
    const place = own.get(key) ?? -1
    if (!key || at < 0 || place < 0) continue
    // Items after one form may say the same but for their numbers.
    const [number, other] = [old[left[place]!]!.number, version[right[at]!]!.number]
    if (!number || !other || number === other) both.push([at, place])
  }
  return longestRising(both.sort(([one], [other]) => one - other))
}

function longestRising(pairs: readonly Pair[]): Pair[] {
  const ends: number[] = []
  const before: number[] = []
  for (const [index, [, own]] of pairs.entries()) {
    let [low, high] = [0, ends.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (pairs[ends[middle]!]![1] < own) low = middle + 1
      else high = middle
    }
    before[index] = low > 0 ? ends[low - 1]! : -1
    ends[low] = index
  }
  const rising: Pair[] = []
  for (let index = ends.at(-1) ?? -1; index >= 0; index = before[index]!) rising.push(pairs[index]!)
  return rising.reverse()
}

/** `isKnown` says whether a pair stands before the first and behind the last of them. */
function between(
  left: readonly number[],
  right: readonly number[],
  worthOf: Worth,
  isKnown: readonly [boolean, boolean],
): Pair[] {
  const [rows, columns] = [right.length, left.length]
  const worths = Float64Array.from({ length: rows * columns }, (_, index) =>
    worthOf(left[index % columns]!, right[Math.floor(index / columns)]!),
  )
  const behind = bestFrom(worths, rows, columns, isKnown[1])
  const width = columns + 1
  const pairs: Pair[] = []
  let isBeside = isKnown[0]
  for (let [at, own] = [0, 0]; at < rows && own < columns; ) {
    const here = at * width + own
    const worth = worths[at * columns + own]!
    const best = isBeside ? behind.beside[here]! : behind.free[here]!
    // Of two that are as good, the first.
    if (worth > 0 && worth + behind.beside[here + width + 1]! + (isBeside ? BESIDE : 0) >= best - 1e-9) {
      pairs.push([right[at++]!, left[own++]!])
      isBeside = true
      continue
    }
    isBeside = false
    if (behind.free[here] === behind.free[here + width]) at++
    else own++
  }
  return pairs
}

/** What the lines from each pair of places on are worth at most: as they are, and right behind another pair. */
function bestFrom(worths: Float64Array, rows: number, columns: number, isKnown: boolean) {
  const width = columns + 1
  const free = new Float64Array((rows + 1) * width)
  const beside = new Float64Array((rows + 1) * width)
  if (isKnown) beside[rows * width + columns] = BESIDE
  for (let at = rows - 1; at >= 0; at--) {
    for (let own = columns - 1; own >= 0; own--) {
      const here = at * width + own
      const worth = worths[at * columns + own]!
      const paired = worth > 0 ? worth + beside[here + width + 1]! : 0
      free[here] = Math.max(free[here + width]!, free[here + 1]!, paired)
      beside[here] = Math.max(free[here]!, worth > 0 ? paired + BESIDE : 0)
    }
  }
  return { free, beside }
}
