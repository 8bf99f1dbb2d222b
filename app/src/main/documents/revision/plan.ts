/**
 * What a new version changes in a text. The version may be whole or a part, in the text's order or in another one, and
 * may lack what nobody has spoken of. So a line of the text stays unless the version says it otherwise, or the user wants
 * it gone and the version, which has its neighbours, lacks it.
 */
import { ALIKE, type Matches, MOST_COMPARED, matchLines } from './alignment'
import type { Plan } from './changes'
import { type Line, likeness, type Spoken, saysTheSame, shareIn, spokenOf } from './lines'
import { leaveOthers } from './others'
import { isPlaceholder, maybePlaceholder } from './placeholders'
import { endOfText, isChapter, isEmpty, isNext, type Section, sectionsIn } from './sections'
import type { Wish } from './wish'

/** How much of a stretch of the text must be in the version to be taken for all of it. */
const COVERED = 0.5
/** A line whose words stand in new ones to this degree was joined with them. */
const ABSORBED = 0.6

export function planOf(old: readonly Line[], version: readonly Line[], wish: Wish): Plan {
  return new Comparison(old, version, wish).plan()
}

class Comparison {
  private readonly _old: Spoken[]
  private readonly _new: Spoken[]
  private readonly _matches: Matches
  private readonly _sections: readonly Section[]
  /** The places of the version's lines, by those of the text. */
  private readonly _placeOf: Map<number, number>
  /** Lines that the version lacks between others that it has, place by place. */
  private readonly _missing: number[][] = []
  private readonly _placeholders = new Set<number>()
  /** New lines that look like others, by these lines of the text. */
  private readonly _similar = new Map<number, number>()
  private readonly _plan: Plan = {
    reworded: new Map(),
    removed: new Set(),
    added: new Map(),
    order: undefined,
    unplaced: [],
    known: 0,
    kept: [],
  }

  constructor(
    private readonly _lines: readonly Line[],
    private readonly _version: readonly Line[],
    private readonly _wish: Wish,
  ) {
    this._old = _lines.map(spokenOf)
    this._new = _version.map(spokenOf)
    this._sections = sectionsIn(_lines, this._old)
    const known = new Set(this._old.map(({ words }) => words))
    for (const [at, { text }] of _version.entries()) {
      if (maybePlaceholder(text) && !known.has(this._new[at]!.words)) this._placeholders.add(at)
    }
    const compared = this._new.flatMap((_, at) => (this._placeholders.has(at) || isEmpty(this._new[at]!) ? [] : at))
    const found = matchLines(
      this._old,
      compared.map(at => this._new[at]!),
    )
    this._matches = new Map(Array.from(found, ([index, own]) => [compared[index]!, own]))
    this._leaveNewSections()
    if (_wish.isOnlyMore) this._leaveSimilar()
    this._placeOf = new Map(Array.from(this._matches, ([at, own]) => [own, at]))
  }

  /**
   * Chapters that were written after one form, as for two buildings, share most of their words. What stands below a new
   * heading is new, unless somebody has only put that heading above known lines.
   */
  private _leaveNewSections(): void {
    const heads = this._new.flatMap((line, at) => {
      const own = this._matches.get(at)
      const isHead =
        this._version[at]!.level > 0 || (own !== undefined && this._lines[own]!.level > 0) || isChapter(line)
      return isHead ? at : []
    })
    for (const [index, head] of heads.entries()) {
      if (this._matches.has(head)) continue
      const below: number[] = []
      for (let at = head + 1; at < (heads[index + 1] ?? this._new.length); at++) below.push(at)
      const isKnown = (at: number) => {
        const own = this._matches.get(at)
        return own !== undefined && saysTheSame(this._new[at]!, this._old[own]!)
      }
      if (2 * below.filter(isKnown).length < below.length) for (const at of below) this._matches.delete(at)
    }
  }

  /** "夜班值班员…" is one more line beside "早班值班员…", and no other wording of that. */
  private _leaveSimilar(): void {
    for (const [at, own] of this._matches) {
      if (this._isExtended(own, at)) continue
      this._matches.delete(at)
      this._similar.set(at, own)
    }
  }

  /** Whether a line still says all that it said. A row is known by its name, for its figures may be sums. */
  private _isExtended(own: number, at: number): boolean {
    const [line, now] = [this._old[own]!, this._new[at]!]
    if (saysTheSame(line, now)) return true
    const [cells, others] = [this._lines[own]!.cells, this._version[at]!.cells]
    if (cells && others) return nameOf(cells) === nameOf(others)
    return isWithin(line.words, now.words)
  }

  plan(): Plan {
    const said = this._new.filter((line, at) => !isEmpty(line) && !this._placeholders.has(at)).length
    this._plan.known = this._matches.size / Math.max(1, said)
    for (const at of this._placeholders) {
      if (!isPlaceholder(this._version[at]!.text) && !this._standsForText(at)) this._placeholders.delete(at)
    }
    if (this._matches.size === 0) this._placeAlone()
    else {
      for (const stretch of this._stretches()) this._changeStretch(stretch)
      this._removeMissing()
      if (this._wish.isShorter) this._tellOfOthers()
      this._addNewLines()
      this._removeNamed()
      this._removeEnd()
      this._plan.order = this._newOrder()
    }
    this._rewordMatched()
    leaveOthers(this._plan, this._old, this._new, this._sections, this._wish)
    return this._plan
  }

  /** Notes and pictures are what versions lack. */
  private _counts(own: number): boolean {
    return !isEmpty(this._old[own]!) && !this._lines[own]!.isFixed
  }

  /** The text has more between the neighbours of such a line, or it is the line of somebody who means what it says. */
  private _standsForText(at: number): boolean {
    const before = this._ownBefore(at)
    const behind = this._ownBehind(at)
    for (let own = before + 1; own < behind; own++) if (!this._placeOf.has(own) && this._counts(own)) return true
    return behind <= before
  }

  private _ownBefore(at: number): number {
    for (let before = at - 1; before >= 0; before--) if (this._matches.has(before)) return this._matches.get(before)!
    return -1
  }

  private _ownBehind(at: number): number {
    for (let behind = at + 1; behind < this._new.length; behind++)
      if (this._matches.has(behind)) return this._matches.get(behind)!
    return this._old.length
  }

  /** Parts of the text that the version has as a whole: between them it has left out what it doesn't speak of. */
  private _stretches(): [first: number, last: number][] {
    const found = [...this._placeOf.keys()].sort((one, other) => one - other)
    const split = (from: number, to: number): [number, number][] => {
      const [first, last] = [found[from]!, found[to]!]
      if (from === to || this._isCovered(first, last)) return [[first, last]]
      let widest = from
      for (let index = from; index < to; index++) {
        if (found[index + 1]! - found[index]! > found[widest + 1]! - found[widest]!) widest = index
      }
      return [...split(from, widest), ...split(widest + 1, to)]
    }
    return split(0, found.length - 1)
  }

  private _isCovered(first: number, last: number): boolean {
    const share = (isMeant: (own: number) => boolean) => {
      let [all, found] = [0, 0]
      for (let own = first; own <= last; own++) {
        if (!isMeant(own)) continue
        all++
        if (this._placeOf.has(own)) found++
      }
      return all > 1 ? found / all : 0
    }
    const isHeading = (own: number) => this._lines[own]!.level > 0
    return share(own => this._counts(own)) >= COVERED || share(isHeading) > COVERED
  }

  /** Whoever shortens a text, or a part of it, and gives back only some of that may have meant this to be all. */
  private _tellOfOthers(): void {
    const found = [...this._placeOf.keys()]
    const all = { head: Math.min(...found), end: Math.max(...found) }
    const { kept, removed } = this._plan
    for (const { head, end } of this._namedSections().length > 0 ? this._namedSections() : [all]) {
      for (let own = head; own < end; own++) {
        const isLeft = this._counts(own) && !this._placeOf.has(own) && !removed.has(own) && !kept.includes(own)
        if (isLeft && !this._isLeftOut(own, own)) kept.push(own)
      }
    }
  }

  private _hasPlaceholder(from: number, to: number): boolean {
    for (let at = from + 1; at < to; at++) if (this._placeholders.has(at)) return true
    return false
  }

  /** What is missing between two lines that the version has. */
  private _changeStretch([first, last]: [number, number]): void {
    let own = first
    while (own <= last) {
      if (this._placeOf.has(own)) {
        own++
        continue
      }
      const from = own
      while (own <= last && !this._placeOf.has(own)) own++
      this._changeGap(from, own)
    }
  }

  /** `from` and `to` are the first line that is missing and the one behind the last. */
  private _changeGap(from: number, to: number): void {
    const gone: number[] = []
    for (let own = from; own < to; own++) if (this._counts(own)) gone.push(own)
    const [start, end] = [this._placeOf.get(from - 1)!, this._placeOf.get(to)!]
    if (this._hasPlaceholder(start, end)) return
    const between: number[] = []
    for (let at = start + 1; at < end; at++) {
      if (!this._matches.has(at) && !isEmpty(this._new[at]!)) between.push(at)
    }
    const left = new Set(gone)
    const pair = (own: number, at: number) => {
      left.delete(own)
      this._matches.set(at, own)
      this._placeOf.set(own, at)
    }
    const isSameKind = (own: number, at: number) =>
      !this._lines[own]!.cells === !this._version[at]!.cells && (!this._wish.isOnlyMore || this._isExtended(own, at))
    if (between.length === gone.length) {
      for (const [index, own] of gone.entries()) if (isSameKind(own, between[index]!)) pair(own, between[index]!)
    } else if (between.length * gone.length <= MOST_COMPARED) {
      const likest = between
        .flatMap(at => gone.map(own => ({ own, at, common: likeness(this._old[own]!, this._new[at]!) })))
        .filter(({ own, at, common }) => common > 0.15 && isSameKind(own, at))
        .sort((one, other) => other.common - one.common)
      for (const { own, at } of likest) if (left.has(own) && !this._matches.has(at)) pair(own, at)
    }
    // What stands there as before has taken in nothing.
    const written = [start, ...between, end].flatMap(at => {
      const [line, own] = [this._new[at], this._matches.get(at)]
      return line && (own === undefined || !saysTheSame(line, this._old[own]!)) ? line : []
    })
    const missing = [...left].filter(own => {
      const isAbsorbed = shareIn(this._old[own]!, written) >= ABSORBED
      if (isAbsorbed) this._plan.removed.add(own)
      return !isAbsorbed
    })
    if (missing.length > 0) this._missing.push(missing)
  }

  /** Whoever wants one thing gone may get a version that lacks others too. It goes where the wish speaks of it most. */
  private _removeMissing(): void {
    const shared = this._missing.map(gap => Math.max(...gap.map(own => this._wish.sharedWith(this._old[own]!))))
    const most = Math.max(...shared)
    const isAnyOther = this._wish.isShorter || this._wish.isAnew || this._wish.isOnly
    for (const [index, gap] of this._missing.entries()) {
      const isMeant = isAnyOther || this._missing.length === 1 || (most > 0 && shared[index]! >= Math.min(most, 2))
      for (const own of gap) {
        if (isMeant && this._mayGo(own)) this._plan.removed.add(own)
        else this._plan.kept.push(own)
      }
    }
  }

  /** Where the wish names places, only what stands there may go. */
  private _mayGo(own: number): boolean {
    if (this._wish.isOnly) return true
    if (!this._wish.isLess && !this._wish.isAnew) return false
    const named = this._namedSections()
    return named.length === 0 || named.some(({ head, end }) => own >= head && own < end)
  }

  private _namedSections(): Section[] {
    this._knownNamed ??= this._sections.filter(({ head }) => this._wish.names(this._old[head]!))
    return this._knownNamed
  }

  private _knownNamed: Section[] | undefined

  /** Whole sections that the wish names and the version lacks, though it has what stands before them. */
  private _removeNamed(): void {
    const { isLess, isOnly } = this._wish
    const first = Math.min(...this._placeOf.keys())
    const last = Math.max(...this._placeOf.keys())
    if (isOnly) {
      for (const own of this._lines.keys()) if (!this._placeOf.has(own)) this._plan.removed.add(own)
      this._plan.kept = []
      return
    }
    if (!isLess) return
    for (const { head, end } of this._sections) {
      const isMissing = !this._lines.slice(head, end).some((_, index) => this._placeOf.has(head + index))
      const isAround = this._placeOf.has(end) || (head > first && (end <= last || this._isCovered(0, last)))
      if (!isMissing || !isAround || this._isLeftOut(head, end) || !this._wish.names(this._old[head]!)) continue
      for (let own = head; own < end; own++) this._plan.removed.add(own)
    }
    this._plan.kept = this._plan.kept.filter(own => !this._plan.removed.has(own))
  }

  /** Whether a line of the version stands for these of the text. */
  private _isLeftOut(from: number, to: number): boolean {
    const before = this._lines.findLastIndex((_, own) => own < from && this._placeOf.has(own))
    const behind = this._lines.findIndex((_, own) => own >= to && this._placeOf.has(own))
    return this._hasPlaceholder(this._placeOf.get(before) ?? -1, this._placeOf.get(behind) ?? this._new.length)
  }

  /** A version that has all but the beginning or the end, and the wish to take something out, mean the same. */
  private _removeEnd(): void {
    const { removed, added } = this._plan
    const isOther = [...this._matches].some(([at, own]) => !saysTheSame(this._new[at]!, this._old[own]!))
    if (!this._wish.isLess || isOther || removed.size + added.size + this._placeholders.size > 0) return
    const missing = this._lines.flatMap((_, own) => (this._counts(own) && !this._placeOf.has(own) ? own : []))
    const isOnePlace = missing.every((own, index) => index === 0 || !this._hasBetween(missing[index - 1]!, own))
    const isMeant = isOnePlace && missing.every(own => this._mayGo(own))
    if (isMeant && missing.length <= this._placeOf.size / 4 + 1) for (const own of missing) removed.add(own)
  }

  private _hasBetween(own: number, other: number): boolean {
    for (let at = own + 1; at < other; at++) if (this._placeOf.has(at)) return true
    return false
  }

  /** Behind the line that they stand behind in the version, or before the one that they stand before. */
  private _addNewLines(): void {
    for (let at = 0; at < this._new.length; at++) {
      if (this._matches.has(at) || this._placeholders.has(at) || isEmpty(this._new[at]!)) continue
      const lines = [at]
      while (at + 1 < this._new.length && !this._matches.has(at + 1) && !this._placeholders.has(at + 1))
        lines.push(++at)
      // Parts that somebody names by their neighbours may share one of these.
      const isRepeated = (line: number) => this._placeholders.size > 0 && this._isOld(line)
      const added = lines.filter(line => !isEmpty(this._new[line]!) && !isRepeated(line))
      if (added.length > 0) this._add(this._placeFor(added[0]!, added.at(-1)!), added)
    }
  }

  private _isOld(at: number): boolean {
    return this._old.some(line => saysTheSame(line, this._new[at]!))
  }

  private _placeFor(first: number, last: number): number {
    const isBehindPlaceholder = this._placeholders.has(first - 1)
    const behind = this._ownBehind(last)
    const before = isBehindPlaceholder ? -1 : this._ownBefore(first)
    if (before < 0) return behind < this._old.length ? behind - 1 : endOfText(this._lines)
    const section = this._sections.find(({ head }) => head === before)
    // A heading that comes with a new text alone says where that belongs: behind what the section has already.
    const hasOthers = section && behind > before + 1 && behind >= section.end && !this._placeOf.has(before + 1)
    return hasOthers ? section.end - 1 : before
  }

  /** Whoever names single places names them in any order. Only a version that has all between them has moved something. */
  private _newOrder(): number[] | undefined {
    const found = [...this._matches].sort(([one], [other]) => one - other).map(([, own]) => own)
    if (found.every((own, index) => index === 0 || own > found[index - 1]!)) return undefined
    const [first, last] = [Math.min(...found), Math.max(...found)]
    if (!this._isCovered(first, last)) return undefined
    const end = this._sections.find(({ head }) => head === last)?.end ?? last + 1
    const order = Array.from({ length: first }, (_, own) => own)
    for (const head of found) {
      order.push(head)
      // What the version doesn't speak of goes with the line before it.
      for (let own = head + 1; own < end && !this._placeOf.has(own); own++) order.push(own)
    }
    for (let own = end; own < this._lines.length; own++) order.push(own)
    return order
  }

  private _add(behind: number, lines: readonly number[]): void {
    this._plan.added.set(behind, [...(this._plan.added.get(behind) ?? []), ...lines])
  }

  /** Nothing of the text is in the version. */
  private _placeAlone(): void {
    const lines = this._new.flatMap((line, at) => (isEmpty(line) || this._placeholders.has(at) ? [] : at))
    if (lines.length === 0) return
    const { number } = this._new[lines[0]!]!
    const before = number ? this._old.findLastIndex(line => isNext(line.number, number)) : this._likeFor(lines[0]!)
    const section = this._sections.find(({ head }) => head === before)
    const named = this._namedSections().at(-1)
    const sizeOf = (spoken: readonly Spoken[]) => spoken.reduce((sum, { size }) => sum + size, 0)
    if (before >= 0) this._add(section ? section.end - 1 : before, lines)
    else if (this._wish.isMore) {
      this._add(!named ? endOfText(this._lines) : this._wish.isBefore ? named.head - 1 : named.end - 1, lines)
    } else if (sizeOf(lines.map(at => this._new[at]!)) >= sizeOf(this._old)) this._replaceAll(lines)
    else this._plan.unplaced.push(...lines)
  }

  /** The last of those that a new line looks like, or the last row that it would fit below; -1 where there is none. */
  private _likeFor(at: number): number {
    const { cells } = this._version[at]!
    const filled = (texts: readonly string[] = []) => texts.filter(text => text.trim()).length
    let own = this._similar.get(at)
    if (own === undefined) return cells ? this._lines.findLastIndex(line => filled(line.cells) >= filled(cells)) : -1
    while (own + 1 < this._old.length && likeness(this._old[own + 1]!, this._new[at]!) >= ALIKE) own++
    return own
  }

  /** Somebody has written all of it anew. */
  private _replaceAll(lines: readonly number[]): void {
    const own = this._lines.flatMap((_, at) => (this._counts(at) ? at : []))
    for (const [index, at] of lines.entries()) if (own[index] !== undefined) this._matches.set(at, own[index])
    for (const gone of own.slice(lines.length)) this._plan.removed.add(gone)
    if (lines.length > own.length) this._add(own.at(-1) ?? -1, lines.slice(own.length))
  }

  private _rewordMatched(): void {
    const { reworded, removed, added } = this._plan
    const marks: [number, number][] = []
    for (const [at, own] of this._matches) {
      const [line, now] = [this._old[own]!, this._new[at]!]
      if (!saysTheSame(line, now)) reworded.set(own, at)
      else if (line.exact !== now.exact || line.number !== now.number) marks.push([own, at])
    }
    // Models are careless with marks: these count when they are all that has changed. Numbers follow what was taken out.
    const isAll = reworded.size + removed.size + added.size === 0
    const isWhole = this._isCovered(0, this._lines.length - 1)
    const isCounted = ([own, at]: [number, number]) =>
      this._old[own]!.number !== this._new[at]!.number && this._new[at]!.number !== '' && !this._lines[own]!.number
    const renumbered = new Set(marks.filter(isCounted).map(([own]) => own))
    for (const [own, at] of marks) {
      const isFree = () => {
        const holder = this._nearest(own, this._new[at]!.number)
        return holder === undefined || removed.has(holder) || renumbered.has(holder)
      }
      if (isAll || (renumbered.has(own) && (isWhole || isFree()))) reworded.set(own, at)
    }
  }

  /** The line with a number that stands nearest to another. */
  private _nearest(own: number, number: string): number | undefined {
    for (let far = 1; far < this._old.length; far++) {
      for (const other of [own - far, own + far]) if (this._old[other]?.number === number) return other
    }
    return undefined
  }
}

/** Of a row: its first cell that isn't a count. */
const nameOf = (cells: readonly string[]): string =>
  cells.find(text => text.trim() && !/^\d{1,3}$/.test(text.trim())) ?? ''

/** Whether a text still has all characters of another, in their order. */
function isWithin(text: string, longer: string): boolean {
  let at = -1
  return Array.from(text).every(character => {
    at = longer.indexOf(character, at + 1)
    return at >= 0
  })
}
