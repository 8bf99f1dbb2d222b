/**
 * Forms in tables: labels with room for a value in the same cell or in the next one. Whoever gives a label with its value
 * means that room. Rows that are quoted whole need no such guess, for the new ones say what stands in each cell.
 */
import type { NewLine, Plan } from './body'
import type { Line } from './lines'
import type { Passage } from './passage-forms'

/** "（－）" is a result, and "√" an answer. */
const lettersOf = (text: string): string => text.normalize('NFKC').replace(/[^\p{L}\p{N}+\-±√×]+/gu, '')

const BOX = /[□☐○]/g
/** "年  月  日" and "（待填写）" are places for a value, too. */
const TO_FILL = /^\s*(?:年\s+月\s+日|[（([【<].*[）)\]】>])\s*$/

/** What a label ends with, and what stands behind it in its cell. */
const LABELLED = /^([^：:]+[：:])(.*)$/s

export class Form {
  private readonly _filled = new Map<number, string[]>()
  /** Rows by the labels in them. */
  private readonly _rows = new Map<string, number[]>()
  private _last = 0

  constructor(private readonly _lines: readonly Line[]) {
    for (const [own, { cells = [] }] of _lines.entries()) {
      for (const label of cells.length > 1 ? new Set(cells.map(labelOf)) : [])
        this._rows.set(label, [...(this._rows.get(label) ?? []), own])
    }
  }

  /** Answers the row that a line fills in, if it is no more than a label with its value, or that row with less room. */
  fill({ text, cells }: Pick<Line, 'text' | 'cells'>): number | undefined {
    const [, label = '', value = ''] = LABELLED.exec(text.replaceAll('**', '')) ?? []
    return cells
      ? this._fill(cells.find(cell => cell.trim()) ?? '', own => withRow(own, cells))
      : this._fill(label, own => withEntry(own, label, value.trim(), true))
  }

  /** The same of a passage that quotes a label alone. */
  fillQuoted({ old, now, isMore }: Passage): boolean {
    const [, colon, value] = isMore ? [now, '', now] : (/^(\s*[：:]|\s)\s*(.*)$/s.exec(now.slice(old.length)) ?? [])
    if (!value || /\t/.test(old + value) || !(isMore || now.startsWith(old))) return false
    return this._fill(old, own => withEntry(own, old, value, colon!.trim() !== '')) !== undefined
  }

  /** Those that say more now, in their order. */
  rows(): (NewLine & { own: number })[] {
    return [...this._filled]
      .sort(([one], [other]) => one - other)
      .map(([own, cells]) => ({ text: cells.join('\t'), level: 0, cells, own }))
  }

  private _fill(label: string, filled: (own: Cells) => string[] | undefined): number | undefined {
    const rows = this._rows.get(labelOf(label)) ?? []
    // Labels may stand there several times, and a form is filled from top to bottom.
    for (const own of [...rows.filter(own => own >= this._last), ...rows.filter(own => own < this._last)]) {
      const { cells = [], starts = [...cells.keys()], typed = cells.join('\t') } = this._lines[own]!
      const shared = typed.split('\t')
      const isOwn = cells.map((text, at) => starts.includes(at) && shared[at] === text)
      const now = filled({ texts: this._filled.get(own) ?? cells, isOwn })
      if (!now) continue
      this._filled.set(own, now)
      this._last = own
      return own
    }
    return undefined
  }
}

interface Cells {
  texts: string[]
  /** None for what belongs to the cell beside or above it. */
  isOwn: readonly boolean[]
}

const labelOf = (cell: string): string => lettersOf(LABELLED.exec(cell)?.[1] ?? cell)

/** With a row that has its texts in the same places, or one for each cell. */
function withRow({ texts, isOwn }: Cells, row: readonly string[]): string[] | undefined {
  const places = row.length === texts.length ? [...texts.keys()] : texts.flatMap((_, at) => (isOwn[at] ? at : []))
  if (places.length !== row.length) return undefined
  const now = [...texts]
  for (const [index, at] of places.entries()) {
    const said = row[index]!
    const text =
      !said.trim() || lettersOf(said) === lettersOf(now[at]!) ? now[at] : isOwn[at] && withValue(now[at]!, said)
    if (typeof text !== 'string') return undefined
    now[at] = text
  }
  return now
}

/** `isSure` where the value can be nothing but that label's, so that it may take the place of another one. */
function withEntry({ texts, isOwn }: Cells, label: string, value: string, isSure: boolean): string[] | undefined {
  const at = texts.findIndex(text => labelOf(text) === labelOf(label))
  const next = isOwn.indexOf(true, at + 1)
  if (at < 0 || !lettersOf(label)) return undefined
  const [, name = '', rest = ''] = LABELLED.exec(texts[at]!) ?? []
  const beside = next < 0 ? undefined : withValue(texts[next]!, value)
  const behind = name && (rest.trim() || beside === undefined) ? withValue(rest, value) : undefined
  if (behind) return texts.with(at, name + behind)
  const isFree = beside !== undefined || (isSure && next > 0 && texts.length === 2)
  return isFree ? texts.with(next, beside ?? value) : undefined
}

/** What room says once it has that value; nothing where something else stands there. */
function withValue(room: string, value: string): string | undefined {
  if (!room.match(BOX)) return !lettersOf(room) || TO_FILL.test(room) ? value : undefined
  // "□ 男 □ 女" or "男□ 女□"
  const options = room.split(BOX).map(lettersOf)
  const ticked = options.indexOf(lettersOf(value)) - (options[0] ? 0 : 1)
  let box = 0
  return ticked < 0 ? undefined : room.replace(BOX, sign => (box++ === ticked ? '☑' : sign))
}

/** Lines of a version that fill in a form, as the rows that they are then. */
export function withRowsFilled(version: readonly NewLine[], lines: readonly Line[]): readonly NewLine[] {
  const rowsThere = new Set(lines.flatMap(({ text, cells }) => (cells ? lettersOf(text) : [])))
  const paragraphs = new Set(lines.flatMap(({ text, cells }) => (cells ? [] : [lettersOf(text), labelOf(text)])))
  const form = new Form(lines)
  // A text may have the same label outside its table. A row that comes back as it was fills nothing.
  const isKnown = ({ text, cells }: Line) =>
    cells ? rowsThere.has(lettersOf(text)) : [lettersOf(text), labelOf(text)].some(said => paragraphs.has(said))
  const found = version.map(line => (isKnown(line) ? undefined : form.fill(line)))
  const rows = form.rows()
  // Each row once, in the order in which they stand there.
  return version.flatMap((line, at) =>
    found[at] === undefined ? line : found.indexOf(found[at]) === at ? rows.shift()! : [],
  )
}

/** New rows stand in those that a table has left free for them. */
export function fillFreeRows(lines: readonly Line[], version: readonly NewLine[], plan: Plan): void {
  const { added, reworded } = plan
  /** Of a group that a merged cell names, only another row of that group has room in it. */
  const isFree = (own: number, behind?: number) => {
    const { cells = [], typed = '' } = lines[own] ?? {}
    const above = behind === undefined ? [] : (lines[behind]!.typed ?? lines[behind]!.text).split('\t')
    const isInGroup = typed.split('\t').every((title, place) => !title.trim() || title === above[place])
    return cells.length > 1 && isInGroup && cells.every(cell => !cell.trim()) && !reworded.has(own)
  }
  const fill = (first: number, wanted: readonly number[], behind?: number) => {
    let free = first
    return wanted.filter(at => {
      const row = version[at]!
      // A free row is one more of them.
      if (row.cells?.every(cell => !cell.trim())) return true
      // Whoever writes a row leaves out the empty cells at its end.
      const lacking = isFree(free, behind) && row.cells ? lines[free]!.cells!.length - row.cells.length : -1
      if (lacking < 0) return true
      row.cells!.push(...Array(lacking).fill(''))
      reworded.set(free++, at)
      return false
    })
  }
  for (const [behind, wanted] of added) {
    if (!lines[behind]?.cells) continue
    let free = behind + 1
    while (isFree(free - 1, behind)) free--
    const left = fill(free, wanted, behind)
    const filled = wanted.length - left.length
    if (filled === 0) continue
    added.delete(behind)
    // The others stand below them.
    const last = free + filled - 1
    if (left.length > 0) added.set(last, [...left, ...(added.get(last) ?? [])])
  }
  const [first, ...others] = [...lines.keys()].filter(own => isFree(own) && !isFree(own - 1))
  if (first !== undefined && others.length === 0) plan.unplaced = fill(first, plan.unplaced)
}
