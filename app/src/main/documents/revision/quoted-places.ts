/**
 * What a pair of passages means: where its quotation stands, which of several places is meant, and whether its new text
 * takes the place of that or comes behind it. `quoted-text.ts` and `passages.ts` carry it out.
 */
import { withoutEmphasis } from '../emphasis'
import { type Line, likeness, numberAt, numberOf, spokenOf, withoutNumber } from './lines'
import type { Passage } from './passage-forms'
import { sectionsIn } from './sections'
import { type Wanted, wordsOf } from './wish'

/** A pair as lines. */
export interface Quotation {
  passage: Passage
  quoted: readonly Line[]
  now: readonly Line[]
  /** The first line that it quotes; nothing where it quotes a part of one. */
  own?: Line | undefined
}

export class Decisions {
  private readonly _words: string
  /** Its author has been asked already. */
  private readonly _isSure: boolean
  /** Those that pairs give to other lines. What had one of them before has another now. */
  private readonly _numbers: ReadonlySet<string>

  constructor(wanted: Wanted, passages: readonly Passage[]) {
    const numbersIn = (text: string) =>
      withoutEmphasis(text)
        .split('\n')
        .flatMap(line => numberAt(line).number || [])
    this._numbers = new Set(
      passages.flatMap(({ old, now }) => numbersIn(now).filter(each => each !== numbersIn(old)[0])),
    )
    this._words = wordsOf(wanted)
    this._isSure = typeof wanted !== 'string' && wanted.isAll === true
  }

  /** Whoever gives a name alone means it wherever it stands, and whoever means one place quotes its sentence. */
  isEverywhere({ passage, own }: Quotation): boolean {
    return this.isForAll(passage) || (isName(passage) && !own)
  }

  isForAll({ old, isMore }: Passage): boolean {
    return !isMore && EVERYWHERE.test(this._words) && this._words.includes(old)
  }

  /** Whether its new text comes behind what it quotes. */
  isMore({ passage, quoted, now, own }: Quotation): boolean {
    if (passage.isMore) return true
    const isAnother = own !== undefined && now.length > 0 && !this._isSure && !this._numbers.has(numberOf(own))
    return isAnother && isNextClause(own, quoted, now)
  }
}

/**
 * What one pair takes out and another puts in has moved. One without the other would lose it, or double it, so neither is
 * done where only one of them has found its place.
 */
export function withoutHalves(quotations: readonly Quotation[], isFound: (index: number) => boolean): boolean[] {
  const saidIn = (lines: readonly Line[]) => lines.map(line => spokenOf(line).words).filter(words => words.length > 1)
  const changed = quotations.map(({ passage, quoted, now }) => {
    const [gone, come] = [passage.isMore ? [] : saidIn(quoted), saidIn(now)]
    return [...gone.filter(words => !come.includes(words)), ...come.filter(words => !gone.includes(words))]
  })
  const lost = new Set(changed.flatMap((words, index) => (isFound(index) ? [] : words)))
  return changed.map((words, index) => isFound(index) && !words.some(each => lost.has(each)))
}

/** Each pair of patterns says what ends before a place, and what begins behind it, where one word or figure goes over it. */
const JOINED = [
  [/\d$/, /^(?:\d|\.\d|,\d{3})/],
  [/\d[.,]$/, /^\d/],
  [/[零一二三四五六七八九十百千]$/, /^[零一二三四五六七八九十百千]/],
  [/[\p{Script=Latin}\p{Script=Cyrillic}_]$/u, /^[\p{Script=Latin}\p{Script=Cyrillic}_]/u],
] as const

/** "8080" is no part of "18080". */
function isWithinWord(text: string, at: number): boolean {
  const [before, behind] = [text.slice(Math.max(0, at - 2), at), text.slice(at, at + 4)]
  return JOINED.some(([end, start]) => end.test(before) && start.test(behind))
}

/** Blanks that don't break are read as others. */
const plainBlanks = (text: string): string => text.replace(/[\u00a0\u202f]/g, ' ')

export function placesOf(written: string, said: string): number[] {
  const [text, quoted] = [plainBlanks(written), plainBlanks(said)]
  const places: number[] = []
  for (let at = quoted ? text.indexOf(quoted) : -1; at >= 0; ) {
    const isOther = isWithinWord(text, at) || isWithinWord(text, at + quoted.length)
    if (!isOther) places.push(at)
    at = text.indexOf(quoted, at + (isOther ? 1 : quoted.length))
  }
  return places
}

const EVERYWHERE = /统一|全部|所有|一律|[每各]处|都|\b(?:all|every|each|everywhere|throughout)\b/i

const isName = ({ old, now, isMore }: Passage): boolean =>
  !isMore && old.length <= 16 && !/[\d一二三四五六七八九十\t|\n]/.test(old) && /^[^。！？；\n]{1,40}$/.test(now)

/** Whether a quotation is part of what is wanted there already: of "甲方" and "甲方（买方）", both may stand in a text. */
export const isSaid = (text: string, at: number, { old, now }: Passage): boolean =>
  placesOf(now, old).some(within => within <= at && text.startsWith(now, at - within))

/**
 * Pairs stand in the order of the text. One that is given as often as its quotation stands there means each place once, and
 * else the place between those of its neighbours is meant. `all` has the places of each pair; nothing where nobody knows.
 */
export function placeAmong(all: readonly (readonly number[])[], index: number): number | undefined {
  const places = all[index]!
  if (places.length < 2) return places[0]
  const same = all.flatMap((each, at) => (each.length === places.length && each[0] === places[0] ? at : []))
  if (same.length === places.length) return places[same.indexOf(index)]
  const before = all.slice(0, index).findLast(each => each.length === 1)?.[0] ?? -1
  const behind = all.slice(index + 1).find(each => each.length === 1)?.[0] ?? Number.POSITIVE_INFINITY
  const between = places.filter(place => place >= before && place <= behind)
  return between.length === 1 ? between[0] : undefined
}

/**
 * A page may hold the same slip twice. Whoever fills in several lines that stand in each of them means the first, if nothing
 * tells them apart. `all` has the lines that each pair may be.
 */
export function lineInFirstForm(
  lines: readonly Line[],
  all: readonly (readonly number[])[],
  index: number,
): number | undefined {
  const places = all[index]!
  // Of equal lines below each other, such as cards to fill in, each pair means the next.
  if (
    places.length > 1 &&
    places.every((own, at) => own === places[0]! + at && lines[own]!.text === lines[places[0]!]!.text)
  )
    return places[all.slice(0, index).filter(each => each.join() === places.join()).length]
  const [starts = [], ends = []] = [all[0], all.at(-1)]
  const isInOrder = (places: readonly number[], at: number) =>
    places.length === starts.length && places.every((place, form) => at === 0 || place > all[at - 1]![form]!)
  const isLikeFirst = (start: number, form: number) => {
    if (form === 0) return true
    if (start <= ends[form - 1]!) return false
    let back = 1
    while (lines[starts[0]! - back]?.text === lines[start - back]!.text) back++
    return starts[0]! < back || !says(lines[start - back]!.text)
  }
  const isForm = all.length > 1 && starts.length > 1 && all.every(isInOrder) && starts.every(isLikeFirst)
  return isForm ? all[index]![0] : undefined
}

export const says = (text: string): boolean => /[\p{L}\p{N}]|[_＿.…]{2}/u.test(text)

/** Whether a quotation is all that its line says, but for a number. `head` and `tail` are what stands around it there. */
export const isAlone = (head: string, tail: string): boolean => !says(withoutNumber(head)) && !says(tail)

/** A sentence goes on in the paragraph whose sentence is quoted before it. Whatever else is new has lines of its own. */
export const goesOn = (old: string, now: string): boolean =>
  !/\n|^[|#>*-]/.test(now) && !numberAt(now).number && (/\p{P}$/u.test(old) || /^\p{P}/u.test(now))

/** Chinese has no blank between sentences. */
export const continued = (old: string, now: string): string =>
  /[a-z\d)%][.,;:!?]$/i.test(old) && !/^\p{Script=Han}/u.test(now) ? ` ${now}` : now

/** A mark that the quotation lacks stands behind it already. */
export const withoutDoubleMark = (now: string, old: string, next = ''): string =>
  /[，。；：、,.;:]/.test(next) && now.at(-1) === next && old.at(-1) !== next ? now.slice(0, -1) : now

/** The line that a new one comes behind: a clause that is counted like the quoted one stands behind all that belongs to that. */
export function lineBefore(lines: readonly Line[], own: number, added: Line): number {
  const spoken = lines.map(spokenOf)
  const section = sectionsIn(lines, spoken).find(({ head }) => head === own)
  const kindOf = (line: Line) => (line.level > 0 ? '#' : numberOf(line).replace(/\d+/g, '0'))
  if (!section || kindOf(added) !== kindOf(lines[own]!) || isTitleOfAll(lines, own)) return own
  if (lines[own]!.level > 0 || /^第/.test(spoken[own]!.number)) return section.end - 1
  const next = lines.findIndex((line, at) => at > own && (at === section.end || line.cells || numberOf(line) === ''))
  return (next < 0 ? lines.length : next) - 1
}

/** The one heading of its level, above all others. */
function isTitleOfAll(lines: readonly Line[], own: number): boolean {
  const others = lines.flatMap(({ level }, at) => (level > 0 && at !== own ? { level, at } : []))
  return others.length > 0 && others.every(({ level, at }) => at > own && level > lines[own]!.level)
}

/** Of one clause that has another number now. A new one after the form of others has less in common with them. */
const RENUMBERED = 0.65

/** Some write a new clause alone in the place of the one that it comes behind. Its number says so. */
function isNextClause(own: Line, quoted: readonly Line[], now: readonly Line[]): boolean {
  const [before, number] = [spokenOf(own).number, spokenOf(now[0]!).number]
  const saidIn = (lines: readonly Line[]) => lines.map(line => ({ ...spokenOf(line), number: '' }))
  const isKnown = saidIn(quoted).some(line => saidIn(now).some(other => likeness(line, other) >= RENUMBERED))
  if (!before || !number || own.cells || isKnown) return false
  const kindOf = (text: string) => text.replace(/\d+/g, '0')
  const countOf = (text: string) => Number(text.match(/\d+/g)?.at(-1))
  return kindOf(before) !== kindOf(number) || countOf(number) > countOf(before)
}
