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

/** What the rows say that passages fill in, and the other passages. */
export function filledForm(
  lines: readonly Line[],
  passages: readonly Passage[],
): { rows: ReadonlyMap<number, string[]>; others: Passage[] } {
  const filled = new Map<number, string[]>()
  const isRow = (own: number) => (lines[own]!.cells?.length ?? 0) > 1
  const labelled = Map.groupBy(
    [...lines.keys()].filter(isRow).flatMap(own => lines[own]!.cells!.map(cell => ({ own, label: labelOf(cell) }))),
    ({ label }) => label,
  )
  let last = 0
  const others = passages.filter(({ old, now, isMore }) => {
    const [, colon, value] = isMore ? [now, '', now] : (/^(\s*[：:]|\s)\s*(.*)$/s.exec(now.slice(old.length)) ?? [])
    if (!value || /\t/.test(old + value) || !(isMore || now.startsWith(old)) || !labelOf(old)) return true
    const rows = (labelled.get(labelOf(old)) ?? []).map(({ own }) => own)
    // Labels may stand there several times, and a form is filled from top to bottom.
    for (const own of [...rows.filter(own => own >= last), ...rows.filter(own => own < last)]) {
      const cells = withValueOf(old, lines[own]!, filled.get(own), value, colon!.trim() !== '')
      if (!cells) continue
      filled.set(own, cells)
      last = own
      return false
    }
    return true
  })
  return { rows: filled, others }
}

const labelOf = (cell: string): string => lettersOf(LABELLED.exec(cell)?.[1] ?? cell)

/** The cells of a row with a value for one of its labels. `isSure` where it may take the place of another. */
function withValueOf(
  label: string,
  { cells = [], starts = [...cells.keys()], typed = cells.join('\t') }: Line,
  texts: readonly string[] = cells,
  value: string,
  isSure: boolean,
): string[] | undefined {
  const at = texts.findIndex(text => labelOf(text) === labelOf(label))
  // What belongs to the cell beside or above it is no room.
  const shared = typed.split('\t')
  const next = cells.findIndex((text, place) => place > at && starts.includes(place) && shared[place] === text)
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
