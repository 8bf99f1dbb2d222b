/**
 * The lines of a text while pairs of passages are worked in. All quotations are looked up in the text as it was, so that
 * what one pair writes is no place for another.
 */
import { withoutBlankEnd } from '../../../shared/row-end'
import { matchLines } from './alignment'
import type { NewLine, Plan } from './body'
import { isSameKind, type Line, numberAt, numberOf, spokenOf, withoutNumber, withoutShown } from './lines'
import { continued, goesOn, isAlone, lineBefore, placesOf, says, withoutDoubleMark } from './quoted-places'
import { type Difference, differencesIn, shifted, withDifferences } from './wording'

/** The lines that a quotation goes over. */
export interface Place {
  lines: number[]
  /** Where it begins in each of them, if it stands there sign for sign. Before a line is the number that Word writes. */
  starts?: number[]
}

/** The first line of a quotation may begin, and the last may end, within one of the text. */
export interface Change {
  quoted: readonly Line[]
  wanted: readonly NewLine[]
  isMore?: true | undefined
}

export class ChangedLines {
  /** Each knows which one it was. */
  private readonly _own: NewLine[]
  private _version: NewLine[]
  private readonly _changes = new Map<number, Difference[]>()
  private readonly _behind = new Map<number, NewLine[]>()
  /** Which line ends now what ended with these. */
  private readonly _ends = new Map<number, NewLine>()
  /** Pictures. Another may have come behind one. */
  private readonly _gone = new Set<NewLine>()
  /** Lines that something was taken out of, with nothing in its place. */
  private readonly _shortened = new Set<number>()
  private readonly _letters: string[]
  /** The same with the numbers that Word puts before them. */
  private readonly _numbered: string[]
  /** Notes and boxes stand between the lines that somebody quotes. */
  private readonly _quotable: number[]

  constructor(private readonly _lines: readonly Line[]) {
    this._own = _lines.map(line => ({ ...line }))
    this._version = [...this._own]
    this._quotable = _lines.flatMap((line, own) => (line.isFixed || lettersOf(line).said === '' ? [] : own))
    this._letters = this._quotable.map(own => lettersOf(_lines[own]!).said)
    this._numbered = this._quotable.map(own => lettersOf({ text: shown(_lines[own]!) }).said)
  }

  /** Sign for sign, also with the numbers that Word writes, and over lines without letters. */
  exactPlaces(passage: string, isAll = false): Place[] {
    const [first = '', ...below] = linesOf(passage)
    const free = this._lines.flatMap(({ isFixed }, own) => (isFixed ? [] : own))
    const found = free.flatMap((own, index) => {
      const { text, number = '' } = this._lines[own]!
      const counted = number ? placesOf(number + text, first).map(at => at - number.length) : []
      const starts = [...placesOf(text, first), ...counted.filter(at => at < 0 && at + first.length > 0)]
      if (starts.length === 0) return []
      const lines = free.slice(index, index + 1 + below.length)
      const others = below.map((said, at) => beginningOf(this._lines[lines[at + 1]!], said))
      const isThere = others.every((line, at) => line && (line.rest === '' || at === below.length - 1))
      return starts.flatMap(at => {
        const rest = text.slice(at + first.length).trim()
        if (!isThere || (rest && below.length > 0)) return []
        const isWhole = !says(text.slice(0, Math.max(0, at))) && !says(others.at(-1)?.rest ?? rest)
        return { isWhole, place: { lines, starts: [at, ...others.map(line => line!.at)] } }
      })
    })
    const whole = isAll ? [] : found.filter(({ isWhole }) => isWhole)
    return (whole.length > 0 ? whole : found).map(({ place }) => place)
  }

  /** Whatever marks it is quoted with. */
  placesOf(quoted: readonly Line[], isAll = false): Place[] {
    const wanted = quoted.map(line => lettersOf(line).said)
    if (wanted.every(text => text === '')) return []
    // Lines that say just that are meant first, then whole words and numbers.
    const isWhole = (said: string, text: string, index: number) => said === text || this._numbered[index] === text
    const isPart = (said: string, text: string) => said.includes(text)
    // Some quote a label with it that stands elsewhere.
    const isMore = (said: string, text: string) => isPart(said, text) || (text.endsWith(said) && said.length > 3)
    const isWord = (said: string, text: string, index: number) =>
      isPart(said, text) &&
      (wanted.length > 1 || standsApart(this._lines[this._quotable[index]!]!.text, quoted[0]!.text.trim()))
    // A part of a figure is another figure.
    const others = quoted.length === 1 && /^\d|\d[%‰]?$/.test(wanted[0]!) ? [isWord] : [isWord, isPart, isMore]
    for (const isSaid of isAll ? others : [isWhole, ...others]) {
      const isAt = (first: number) =>
        wanted.every((text, index) => {
          const said = this._letters[first + index] ?? ''
          return said !== '' && isSaid(said, text, first + index)
        })
      const places = this._letters.flatMap((_, first) =>
        isAt(first) ? { lines: this._quotable.slice(first, first + quoted.length) } : [],
      )
      if (places.length > 0) return places
    }
    return []
  }

  /** Whether a quotation is all that its lines say. */
  isWhole({ lines }: Place, quoted: readonly Line[]): boolean {
    const said = quoted.map(line => lettersOf(line).said).join('')
    return [(line: Line) => line.text, shown].some(
      textOf => lines.map(own => lettersOf({ text: textOf(this._lines[own]!) }).said).join('') === said,
    )
  }

  /** Answers what couldn't be brought in. */
  change(place: Place, { quoted, wanted: said, isMore }: Change): NewLine[] {
    const wanted = this._isInCell(place, quoted) ? asOne(said) : said
    if (isMore) return this._add(place, quoted, wanted)
    if (wanted.length === 0 && place.lines.every(own => this._lines[own]!.drawn)) {
      for (const own of place.lines) this._gone.add(this._own[own]!)
      return []
    }
    // Several items that are a text without numbers now aren't counted any longer.
    const isText = wanted.length < quoted.length && quoted.every(numberOf) && !wanted.some(numberOf)
    const quotedBy = isText ? new Map<number, number>() : quotedIn(quoted, wanted)
    // No paragraph becomes a row of the table that takes its place.
    for (const [at, index] of quotedBy)
      if (/^\s*\|/.test(wanted[at]!.written ?? '') && !this._lines[place.lines[index]!]?.cells) quotedBy.delete(at)
    const unplaced: NewLine[] = []
    const say = (index: number, now: NewLine | undefined): NewLine => {
      const own = place.lines[index]!
      const changes = this._changesIn(own, quoted[index]!.text, now?.text ?? '', place.starts?.[index])
      if (!changes) unplaced.push(now ?? quoted[index]!)
      else if (!now) this._shortened.add(own)
      this._note(own, changes ?? [])
      return this._own[own]!
    }
    const last = this._lines[place.lines.at(-1)!]!
    const result = wanted.map((line, at) => (quotedBy.has(at) ? say(quotedBy.get(at)!, line) : besideTabs(line, last)))
    const left = quoted.flatMap((_, index) => ([...quotedBy.values()].includes(index) ? [] : say(index, undefined)))
    const lines = new Set(place.lines.map(own => this._own[own]!))
    if (left.length + result.length === 1 && lines.size === 1 && result[0] === this._own[place.lines[0]!])
      return unplaced
    const first = this._version.findIndex(line => lines.has(line))
    const others = this._version.slice(first).filter(line => !lines.has(line))
    const placeOf = (line: NewLine) => (lines.has(line) ? this._version.indexOf(line) : -1)
    const known = result.map(placeOf).filter(place => place >= 0)
    const isInOrder = known.every((place, index) => index === 0 || place > known[index - 1]!)
    // Nobody quotes free rows: they stay between the lines that they stand between.
    const between = (line: NewLine) => {
      const next = others.findIndex(other => this._version.indexOf(other) > placeOf(line))
      return isInOrder && next !== 0 ? others.splice(0, next < 0 ? others.length : next) : []
    }
    const written = result.flatMap(line => (lines.has(line) ? [...between(line), line] : line))
    this._version.splice(first, Number.POSITIVE_INFINITY, ...left, ...written, ...others)
    // What comes behind the last line stands behind all of them, in whatever order they are.
    if (written.length > 0) this._ends.set(place.lines.at(-1)!, written.at(-1)!)
    return unplaced
  }

  private _isInCell({ lines: [own] }: Place, quoted: readonly Line[]): boolean {
    const { cells, text } = this._lines[own!]!
    return cells !== undefined && quoted.length === 1 && !quoted[0]!.cells && quoted[0]!.text.trim() !== text.trim()
  }

  private _changesIn(own: number, old: string, now: string, at: number | undefined): Difference[] | undefined {
    const line = this._lines[own]!
    const { cells = [], starts = [] } = line
    const inLines = withBreaks(line).split('\t')
    // A cell that goes over several columns is read as one.
    const columns = [[...cells.keys()], starts].find(
      each =>
        each
          .map(column => cells[column])
          .join('\t')
          .trim() === old.trim(),
    )
    if (columns && now.includes('\t')) {
      const own = columns.map(column => cells[column]!)
      const texts = cellsNow(own, old, now)
      // Only all rows together say which cell is gone.
      if (!texts && own.length === cells.length) return [{ start: 0, end: line.text.length, text: now }]
      if (texts)
        return columns.flatMap((column, place) => {
          const from = cells.slice(0, column).join('\t').length + Math.min(1, column)
          const cell = texts[place]!.includes('\v') ? inLines[column]! : own[place]!
          return differencesIn(cell, texts[place]!, true).map(each => shifted(each, from))
        })
    }
    // Word may have put the number there that was quoted.
    const isCounted = line.level > 0 || (line.number !== undefined && old.trim().startsWith(line.number.trim()))
    const bare = (words: string) => (line.number ? withoutShown(words.trim(), line, isCounted) : withoutNumber(words))
    if (at === undefined) return changesFrom(line.text, old, now) ?? changesFrom(line.text, bare(old), bare(now))
    const start = Math.max(0, at)
    const said = old.slice(start - at)
    const text = start === 0 && line.number ? bare(now) : now
    const next = line.text[start + said.length]
    return differencesIn(said, withoutDoubleMark(text, said, next), true).map(each => shifted(each, start))
  }

  private _add({ lines, starts }: Place, quoted: readonly Line[], more: readonly NewLine[]): NewLine[] {
    const own = lines.at(-1)!
    const wanted = withChapters(more, this._lines.slice(0, own + 1))
    const [added, ...others] = wanted
    const { text, cells } = this._lines[own]!
    const said = quoted.at(-1)!.text
    const [start, end] = [starts?.[0] ?? 0, (starts?.at(-1) ?? text.length) + (starts ? said.length : 0)]
    const isWhole = isAlone(lines.length > 1 ? '' : text.slice(0, Math.max(0, start)), text.slice(end))
    if (!added) return []
    if (!isWhole && others.length === 0 && (cells ? !added.cells : goesOn(said, added.text))) {
      const isLine = cells && isLineOfCell(this._lines[own]!, start, end, added.text)
      this._note(own, [{ start: end, end, text: isLine ? `\n${added.text}` : continued(said, added.text) }])
    } else {
      const before = lineBefore(this._lines, own, added)
      // Behind a row, tabs before a text are its empty cells.
      const asRow = (line: NewLine) =>
        cells && !line.cells && line.written?.startsWith('\t') ? { ...line, cells: line.written.split('\t') } : line
      const lines = wanted.map(asRow).map(line => besideTabs(line, this._lines[own]!))
      this._behind.set(before, [...(this._behind.get(before) ?? []), ...lines])
    }
    return []
  }

  private _note(own: number, changes: readonly Difference[]): void {
    this._changes.set(own, [...(this._changes.get(own) ?? []), ...changes])
  }

  /** As it reads now. A line that has lost all that it said is gone. */
  private _reworded(): NewLine[] {
    const gone = new Set(this._gone)
    for (const [own, changes] of this._changes) {
      const line = this._own[own]!
      const old = withBreaks(line)
      const text = withDifferences(
        old,
        changes.map(each => beforeBreak(old, each)),
      )
      if (text === old) continue
      if (this._shortened.has(own) && !says(withoutNumber(text))) gone.add(line)
      else Object.assign(line, { text, isQuoted: true }, line.cells && { cells: text.split('\t') })
    }
    const behind = new Map(Array.from(this._behind, ([own, lines]) => [this._ends.get(own) ?? this._own[own]!, lines]))
    return this._version.flatMap(line => [...(gone.has(line) ? [] : [line]), ...(behind.get(line) ?? [])])
  }

  /** What one pair takes out and another puts in elsewhere has moved. */
  private _withMoved(ownOf: ReadonlyMap<NewLine, number>): NewLine[] {
    const left = new Set(this._version)
    const gone = new Map<string, NewLine[]>()
    for (const line of this._own) {
      if (left.has(line)) continue
      // It may be quoted with the number that Word puts before it.
      for (const said of [line, { text: (line.number ?? '') + line.text, level: 0 }]) {
        const { words } = spokenOf(said)
        gone.set(words, [...(gone.get(words) ?? []), line])
      }
    }
    const followers = new Map<NewLine, NewLine[]>()
    // Rows below a new head are those of a new table, whatever another one has lost.
    const isInNewTable = (at: number) => {
      const head = this._version[this._version.findLastIndex(({ cells }, before) => before < at && !cells) + 1]!
      return !ownOf.has(head) && !gone.has(spokenOf(head).words)
    }
    const text = this._version.map((line, at) => {
      const { words } = spokenOf(line)
      if (ownOf.has(line) || (line.cells && isInNewTable(at))) return line
      const isFree = (other: NewLine) => !left.has(other) && isSameKind(other, line) && this._hasGroup(other, left)
      // A chapter that Word counts has another number there: "2 Prices" is "4 Prices".
      const title = /^\d{1,2}\s+(\S.*)/.exec(line.text)?.[1]
      const isChapter = (other: NewLine) => /^\s*\d+\s*$/.test(other.number ?? '') && isFree(other)
      const same =
        (words ? gone.get(words)?.find(isFree) : undefined) ??
        (title ? gone.get(spokenOf({ text: title, level: 0 }).words)?.find(isChapter) : undefined)
      // With a column less, a row that has moved has lost a cell.
      const moved = same ?? this._own.find(other => isFree(other) && hasCellsOf(other, line))
      if (!moved) return line
      if (!same) Object.assign(moved, { text: line.text, cells: line.cells })
      // With a free first cell, it is in the group above it now.
      if (moved.cells) moved.isQuoted = true
      left.add(moved)
      const own = ownOf.get(moved)!
      const next = this._quotable.find(other => other > own) ?? this._own.length
      // A picture belongs to the name below it, if that stays.
      const below = this._own[next]
      const isName = below && left.has(below) && below.level === 0 && numberOf(below) === ''
      followers.set(
        moved,
        this._own.slice(own + 1, next).filter(line => !(isName && line.drawn)),
      )
      // Its number may be another there.
      const { label } = numberAt(line.text)
      if (label && numberAt(moved.text).label) moved.text = label + withoutNumber(moved.text)
      return moved
    })
    // Nobody quotes pictures and notes: they go where the line before them goes.
    const others = new Set([...followers.values()].flat())
    return text.filter(line => !others.has(line)).flatMap(line => [line, ...(followers.get(line) ?? [])])
  }

  /** Whether the row is there that says what group another one belongs to. */
  private _hasGroup(line: NewLine, left: ReadonlySet<NewLine>): boolean {
    let own = this._own.indexOf(line)
    while (own > 0 && this._own[own]!.cells && this._own[own]!.typed !== undefined) own--
    return this._own[own] === line || left.has(this._own[own]!)
  }

  planWith(unplaced: readonly NewLine[]): { plan: Plan; version: NewLine[] } {
    const ownOf = new Map(this._own.map((line, own) => [line, own]))
    this._version = this._reworded()
    const text = this._withMoved(ownOf)
    const version = [...text, ...unplaced]
    const order = text.flatMap(line => ownOf.get(line) ?? [])
    const plan: Plan = {
      reworded: new Map(),
      removed: new Set(this._lines.keys()),
      added: new Map(),
      order: order.every((own, index) => index === 0 || own > order[index - 1]!) ? undefined : order,
      unplaced: unplaced.map((_, index) => text.length + index),
      known: 1,
      kept: [],
    }
    let last = -1
    for (const [at, line] of text.entries()) {
      const own = ownOf.get(line)
      if (own === undefined) plan.added.set(last, [...(plan.added.get(last) ?? []), at])
      else {
        last = own
        plan.removed.delete(own)
        if (line.isQuoted || line.text !== this._lines[own]!.text) plan.reworded.set(own, at)
      }
    }
    return { plan, version }
  }
}

/** Beside a line that is set with tabs, such as one to sign on, another one is no row. */
const besideTabs = (line: NewLine, { text, cells }: Line): NewLine =>
  line.cells && !cells && text.includes('\t') && !line.written?.includes('|') ? { ...line, cells: undefined } : line

/** What each cell of a row says now; nothing where the new row has more or fewer of them. */
function cellsNow(own: readonly string[], old: string, now: string): readonly string[] | undefined {
  const [quoted, wanted] = [old.trimStart().split('\t'), now.split('\t')]
  const free = own.findIndex(text => text.trim())
  // Whoever quotes a row leaves out empty cells at its end, and may fill them.
  const isEven = wanted.length >= free + quoted.length && wanted.length <= own.length
  return isEven ? own.map((_, place) => wanted[place] ?? '') : undefined
}

/** Whether a row has more cells than another one, and says all that that says, in its order. */
function hasCellsOf({ cells = [] }: Line, { cells: others = [] }: Line): boolean {
  const left = others.filter(text => text.trim())
  if (left.length < 2 || cells.length <= others.length) return false
  for (const cell of cells) if (cell.trim() === left[0]?.trim()) left.shift()
  return left.length === 0
}

/** What ends a line within a cell is no blank then. */
export const withBreaks = ({ text, breaks = [] }: Line): string =>
  breaks.reduce((marked, at) => `${marked.slice(0, at)}\v${marked.slice(at + 1)}`, text)

/** Words that come between a line's end and a blank of their own belong to that line. */
const beforeBreak = (text: string, { start, end, text: now }: Difference): Difference =>
  start === end && text[start - 1] === '\v' && /\S\s$/.test(now)
    ? { start: start - 1, end: end - 1, text: now.at(-1) + now.slice(0, -1) }
    : { start, end, text: now }

/** A text that begins with a mark goes on with the line, and what stands behind a label belongs to that. */
function isLineOfCell(line: Line, start: number, end: number, more: string): boolean {
  const text = withBreaks(line)
  const isEdge = (sign = '\t') => /[\t\v]/.test(sign)
  const isApart = line.breaks !== undefined && isEdge(text[start - 1]) && isEdge(text[end])
  return isApart && !/[：:]\s*$/.test(text.slice(start, end)) && (numberAt(more).number !== '' || !/^\p{P}/u.test(more))
}

/** What a cell says in several lines. */
const asOne = (lines: readonly NewLine[]): readonly NewLine[] =>
  lines.length > 1 && lines.every(({ cells }) => !cells)
    ? [{ text: lines.map(({ text }) => text).join('\n'), level: 0 }]
    : lines

/** Behind chapter 5, "6 Online" is the next one where Word counts them. */
function withChapters(lines: readonly NewLine[], before: readonly Line[]): readonly NewLine[] {
  const last = before.findLast(({ number = '' }) => /^\s*\d+\s*$/.test(number))
  let next = Number(last?.number) + 1
  return lines.map(line => {
    const [number = '', count] = /^(\d{1,2})\s+(?=[^\d\s].*[^.。；;!！]$)/.exec(line.text) ?? []
    if (!last || line.cells || Number(count) !== next) return line
    next++
    return { ...line, text: line.text.slice(number.length), number, level: last.level }
  })
}

/** "5.1" stands apart in "表 5.1", but not in "15.12". */
function standsApart(text: string, quoted: string): boolean {
  const isOneWord = (one = '', other = '') =>
    /\d/.test(one + other) ? /^\d[\d.]$|^[\d.]\d$/.test(one + other) : /^[a-z]{2}$/i.test(one + other)
  for (let at = text.indexOf(quoted); at >= 0; at = text.indexOf(quoted, at + 1)) {
    const end = at + quoted.length
    if (!isOneWord(text[at - 1], quoted[0]) && !isOneWord(quoted.at(-1), text[end])) return true
  }
  return !text.includes(quoted)
}

/** Which line of a quotation each of the wanted ones was. */
function quotedIn(quoted: readonly Line[], wanted: readonly Line[]): Map<number, number> {
  const found = matchLines(quoted.map(spokenOf), wanted.map(spokenOf))
  // Between the first line and the last one, there may be more now: "Signed: ____" is filled in.
  const [last, end] = [quoted.length - 1, wanted.length - 1]
  if (last > 0 && end > last && found.get(0) === 0 && !found.has(end) && ![...found.values()].includes(last))
    found.set(end, last)
  const others = quoted.flatMap((_, index) => ([...found.values()].includes(index) ? [] : index))
  const free = wanted.flatMap((_, at) => (found.has(at) ? [] : at))
  if (others.length === free.length || found.size === 0) {
    for (const [index, own] of others.entries()) if (free[index] !== undefined) found.set(free[index], own)
  }
  return found
}

/** Its letters and figures alone, with their places in the text. */
export function lettersOf({ text }: Pick<Line, 'text'>): { said: string; places: number[] } {
  const places: number[] = []
  let said = ''
  for (const { 0: letter, index } of text.matchAll(/[\p{L}\p{N}%‰☐☑☒√×]/gu)) {
    for (const sign of letter.normalize('NFKC')) {
      said += sign
      for (let unit = 0; unit < sign.length; unit++) places.push(index)
    }
  }
  return { said, places }
}

/** The changes from one passage to the other, in the text that holds the first. Nothing where it doesn't. */
function changesFrom(text: string, old: string, now: string): Difference[] | undefined {
  const [whole, part] = [lettersOf({ text }), lettersOf({ text: old })]
  const at = whole.said.indexOf(part.said)
  if (at < 0) return undefined
  /** Of a place in the passage, the one in the text, whose marks may be others. */
  const placeOf = (place: number): number => {
    const next = part.places.findIndex(each => each >= place)
    const count = next < 0 ? part.places.length : next
    const after = (index: number) => (index < 0 ? 0 : whole.places[index]! + 1)
    const end = whole.places[at + count] ?? text.length
    if (count === 0) return Math.max(after(at - 1), end - (part.places[0]! - place))
    return Math.min(end, after(at + count - 1) + place - (part.places[count - 1]! + 1))
  }
  return differencesIn(old, now, true).map(({ start, end, text: words }) => {
    const from = placeOf(start)
    const to = Math.max(from, placeOf(end))
    return { start: from, end: to, text: withoutDoubleMark(words, old.slice(0, end + 1), text[to]) }
  })
}

const shown = ({ number = '', text }: Line): string => number + text

/** The tabs around one are empty cells. */
export const linesOf = (passage: string): string[] =>
  passage.split('\n').flatMap(line => (line.trim() ? withoutBlankEnd(line).replace(/^[^\S\t]+/, '') : []))

/** Where a line begins with these words, with or without its number, and what it says behind them. */
function beginningOf(line: Line | undefined, said: string): { at: number; rest: string } | undefined {
  for (const text of line ? [line.text, shown(line)] : []) {
    const at = text.length - text.trimStart().length
    if (text.startsWith(said, at))
      return { at: at - text.length + line!.text.length, rest: text.slice(at + said.length).trim() }
  }
  return undefined
}
