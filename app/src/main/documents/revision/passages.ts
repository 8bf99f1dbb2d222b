/**
 * Changes as pairs: a passage as it stands, and as it shall read. Whoever has no tools is asked for them, since a model
 * quotes a sentence more surely than it writes a whole text again. Only what differs between its own two passages counts.
 */
import { matchLines } from './alignment'
import type { NewLine } from './body'
import type { Plan } from './changes'
import { type Line, numberAt, spokenOf, withoutNumber } from './lines'
import { differencesIn } from './wording'

export interface Passage {
  old: string
  now: string
}

const OLD = '【原文】'
const NOW = '【改为】'
const END = '【完】'
const NOTE = /^\[(?:\^?\d{1,4}|尾?注\d{1,4})\]:?\s/
/** In the place of a new passage: the old one is to go. In doubt it is the new text itself. */
const GONE = /^[（(]?(?:删除|删去|空|无|deleted?|removed?|empty|nothing)[）)]?[。.]?$/i

/** For the model. */
export const PASSAGES_ASKED =
  `每处改动写成一对，依次写在回答里：${OLD}照抄文档里要改的整段或整句${NOW}改后的样子。` +
  `新增内容时，${OLD}写它前面的那一段，${NOW}写那一段加上新增的内容；删除时${NOW}后面写（删除）。` +
  `全部写完后另起一行写${END}。没有改动的内容不要写，软件会把这些改动写进原文档，其余原样保留。`

/** Asked or not, some show what stood there and what stands there now. */
const labelled = (words: string): string =>
  `^[ \\t*#>-]*(?:\\d{1,2}[.、]\\s*)?(?:${words})[^\\n：:。，]{0,8}[：:][\\s*]*`
const OLD_LABEL = new RegExp(`${OLD}|${labelled('原文|原句|原条款|原内容|修改前|改动前|改前')}`, 'm')
const NOW_LABEL = new RegExp(`${NOW}|${labelled('改为|修改为|现改为|修改后|改动后|改后')}`, 'm')

/** Whoever writes them as asked has been asked for a change. */
export const hasAskedPassages = (answer: string): boolean => answer.includes(OLD) && answer.includes(NOW)

export function passagesIn(answer: string): Passage[] {
  const [said = ''] = answer.split(END)
  return said
    .split(OLD_LABEL)
    .slice(1)
    .flatMap(pair => {
      const [old = '', now] = pair.split(NOW_LABEL).map(text => text.replace(/^[\s：:*]+|(?<![\s*])[\s*]+$/g, ''))
      return now === undefined || !old ? [] : { old, now: GONE.test(now) ? '' : now }
    })
}

/**
 * Whether a file holds pairs for a text and nothing else. A contract may quote another one in the same form, and a whole
 * version of the text has lines of it that no pair quotes.
 */
export function isMadeOfPassages(file: string, lines: readonly Line[], read: (text: string) => NewLine[]): boolean {
  const passages = passagesIn(file)
  if (passages.length === 0 || passagesIn(lines.map(({ text }) => text).join('\n')).length > 0) return false
  const text = new ChangedLines(lines)
  const quoted = passages.map(({ old }) => read(old))
  const wordsOf = (each: readonly Line[]) => each.map(line => spokenOf(line).words)
  const known = new Set(wordsOf(lines))
  const [before = ''] = file.split(OLD_LABEL)
  const others = [before, ...passages.map(({ now }) => now)].flatMap(each => wordsOf(read(each)))
  const repeated = new Set(quoted.flatMap(wordsOf))
  return (
    quoted.every(old => text.placesOf(old).length > 0) &&
    others.every(words => !known.has(words) || repeated.has(words))
  )
}

/** What pairs change in a text, in the same form as a whole version's changes. `read` takes a passage as lines. */
export function planOfPassages(
  lines: readonly Line[],
  passages: readonly Passage[],
  read: (text: string) => NewLine[],
): { plan: Plan; version: NewLine[] } {
  const text = new ChangedLines(lines)
  const unplaced: NewLine[] = []
  for (const { old, now } of passages) {
    // Notes stand below their paragraph, where nothing of theirs can be changed.
    const [quoted = [], wanted = []] = [old, now].map(passage => read(passage).filter(line => !NOTE.test(line.text)))
    const places = text.placesOf(quoted)
    // A name may be changed wherever it stands. Of a longer text, two places are one too many.
    const isName = quoted.length === 1 && wanted.length === 1 && old.length <= 16
    if (places.length === 0 || (places.length > 1 && !isName)) unplaced.push({ text: now || old, level: 0 })
    else for (const place of places) unplaced.push(...text.change(place, quoted, wanted))
  }
  return text.planWith(unplaced)
}

/** The lines of a text while pairs are worked in. Each knows which one it was. */
class ChangedLines {
  private readonly _own: NewLine[]
  private readonly _version: NewLine[]
  private readonly _letters: string[]
  /** Notes and boxes stand between the lines that somebody quotes. */
  private readonly _quotable: number[]

  constructor(private readonly _lines: readonly Line[]) {
    this._own = _lines.map(line => ({ ...line }))
    this._version = [...this._own]
    this._quotable = _lines.flatMap(({ isFixed }, own) => (isFixed ? [] : own))
    this._letters = this._quotable.map(own => lettersOf(_lines[own]!).said)
  }

  /** Each as the lines that a quotation goes over. The first may begin and the last may end within one. */
  placesOf(quoted: readonly Line[]): number[][] {
    const wanted = quoted.map(line => lettersOf(line).said)
    if (wanted.every(text => text === '')) return []
    const isAt = (first: number) =>
      wanted.every((text, index) => {
        const said = this._letters[first + index] ?? ''
        return said !== '' && (said.includes(text) || (text.endsWith(said) && said.length > 3))
      })
    return this._letters.flatMap((_, first) =>
      isAt(first) ? [this._quotable.slice(first, first + quoted.length)] : [],
    )
  }

  /** Answers what couldn't be brought in. */
  change(place: readonly number[], quoted: readonly Line[], wanted: readonly NewLine[]): NewLine[] {
    const quotedBy = quotedIn(quoted, wanted)
    const unplaced: NewLine[] = []
    const say = (index: number, now: NewLine | undefined): NewLine[] => {
      const line = this._own[place[index]!]!
      const [from, to] = [quoted[index]!.text, now?.text ?? '']
      // Word may have put the number there that was quoted.
      const text = withChange(line.text, from, to) ?? withChange(line.text, withoutNumber(from), withoutNumber(to))
      if (text?.trim() === '') return []
      if (text === undefined) unplaced.push(now ?? quoted[index]!)
      else if (text !== line.text) Object.assign(line, { text }, line.cells && { cells: text.split('\t') })
      return [line]
    }
    const result = wanted.flatMap((line, at) => (quotedBy.has(at) ? say(quotedBy.get(at)!, line) : line))
    const left = quoted.flatMap((_, index) => ([...quotedBy.values()].includes(index) ? [] : say(index, undefined)))
    const lines = new Set(place.map(own => this._own[own]!))
    if (left.length + result.length === 1 && lines.size === 1 && result[0] === this._own[place[0]!]) return unplaced
    const first = this._version.findIndex(line => lines.has(line))
    const behind = this._version.slice(first).filter(line => !lines.has(line))
    this._version.splice(first, Number.POSITIVE_INFINITY, ...left, ...result, ...behind)
    return unplaced
  }

  /** What one pair takes out and another puts in elsewhere has moved. */
  private _withMoved(ownOf: ReadonlyMap<NewLine, number>): NewLine[] {
    const left = new Set(this._version)
    const gone = new Map(this._own.flatMap(line => (left.has(line) ? [] : [[spokenOf(line).words, line]])))
    return this._version.map(line => {
      if (ownOf.has(line)) return line
      const { words } = spokenOf(line)
      const moved = words && gone.get(words)
      if (!moved) return line
      gone.delete(words)
      // Its number may be another there.
      const { label } = numberAt(line.text)
      if (label && numberAt(moved.text).label) moved.text = label + withoutNumber(moved.text)
      return moved
    })
  }

  planWith(unplaced: readonly NewLine[]): { plan: Plan; version: NewLine[] } {
    const ownOf = new Map(this._own.map((line, own) => [line, own]))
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
        if (line.text !== this._lines[own]!.text) plan.reworded.set(own, at)
      }
    }
    return { plan, version }
  }
}

/** Which line of a quotation each of the wanted ones was. */
function quotedIn(quoted: readonly Line[], wanted: readonly Line[]): Map<number, number> {
  const found = matchLines(quoted.map(spokenOf), wanted.map(spokenOf))
  const others = quoted.flatMap((_, index) => ([...found.values()].includes(index) ? [] : index))
  const free = wanted.flatMap((_, at) => (found.has(at) ? [] : at))
  if (others.length === free.length || found.size === 0) {
    for (const [index, own] of others.entries()) if (free[index] !== undefined) found.set(free[index], own)
  }
  return found
}

/** Its letters and figures alone, with their places in the text. */
function lettersOf({ text }: Pick<Line, 'text'>): { said: string; places: number[] } {
  const places: number[] = []
  let said = ''
  for (const { 0: letter, index } of text.matchAll(/[\p{L}\p{N}]/gu)) {
    for (const sign of letter.normalize('NFKC')) {
      said += sign
      for (let unit = 0; unit < sign.length; unit++) places.push(index)
    }
  }
  return { said, places }
}

/** The changes from one passage to the other, in the text that holds the first. Nothing where it doesn't. */
function withChange(text: string, old: string, now: string): string | undefined {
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
  let changed = text
  for (const { start, end, text: words } of differencesIn(old, now).reverse()) {
    const from = placeOf(start)
    const to = Math.max(from, placeOf(end))
    changed = changed.slice(0, from) + words + changed.slice(to)
  }
  return changed
}
