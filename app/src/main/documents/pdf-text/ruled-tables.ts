/** Tables whose cells are drawn: the rules say which row and column a sign belongs to, whatever wraps in its cell. */

import type { Box, Sign } from './geometry'
import { linesOf, textOfLine } from './lines'
import type { Rule } from './page'

/** Rules that lie closer are one, or meet. */
const TOLERANCE = 3
const SHORTEST = 6
/** Drawings and squared paper would take minutes, and hold no table. */
const MAX_LINES = 1000
const MAX_CELLS = 20_000

export interface Table extends Box {
  /** Where its columns are parted, from the left. */
  columns: number[]
  /** Where its rows are parted, from the top. */
  rows: number[]
  uprights: Rule[]
  levels: Rule[]
}

/** Smaller ones first: a frame may hold a whole page. */
export function tablesOf(rules: readonly Rule[]): Table[] {
  const isUpright = ({ left, right, bottom, top }: Rule) => top - bottom > right - left
  const uprights = joined(rules.filter(isUpright), 'left', 'right', 'bottom', 'top')
  const levels = joined(
    rules.filter(rule => !isUpright(rule)),
    'bottom',
    'top',
    'left',
    'right',
  )
  if (uprights.length + levels.length > MAX_LINES) return []
  const tables = groupsThatMeet([...uprights, ...levels]).flatMap(group => {
    const own = { uprights: group.filter(isUpright), levels: group.filter(rule => !isUpright(rule)) }
    // Some tables have no rules at their sides.
    const columns = places([...own.uprights.map(middleX), ...own.levels.flatMap(({ left, right }) => [left, right])])
    const rows = places([...own.levels.map(middleY), ...own.uprights.flatMap(({ bottom, top }) => [bottom, top])])
    if (columns.length < 3 || rows.length < 2 || columns.length * rows.length > MAX_CELLS) return []
    const box = { left: columns[0]!, right: columns.at(-1)!, bottom: rows[0]!, top: rows.at(-1)! }
    return [{ ...own, ...box, columns, rows: rows.reverse() }]
  })
  return tables.sort((a, b) => a.right - a.left - (b.right - b.left))
}

export const isIn = ({ left, right, bottom, top }: Box, box: Box): boolean => {
  const [x, y] = [(left + right) / 2, (bottom + top) / 2]
  return x > box.left && x < box.right && y > box.bottom && y < box.top
}

/** Its rows as lines, with a tab between two cells. What fills a row alone keeps its own lines. */
export function textOfTable(table: Table, signs: readonly Sign[]): string[] {
  const cellOf = cellsOf(table)
  const contents = new Map<number, Sign[]>()
  for (const sign of signs) {
    const cell = cellOf(sign)
    const content = contents.get(cell)
    if (content) content.push(sign)
    else contents.set(cell, [sign])
  }
  const width = table.columns.length - 1
  return table.rows.slice(1).flatMap((_, row) => {
    const cells = Array.from({ length: width }, (_, column) => contents.get(row * width + column) ?? [])
    const filled = cells.filter(cell => cell.some(({ text }) => text.trim()))
    if (filled.length === 1 && filled[0] === cells[0]) return linesOf(cells[0]!).map(textOfLine)
    return filled.length
      ? [
          cells
            .map(cell => textOfCell(cell, table))
            .join('\t')
            .trimEnd(),
        ]
      : []
  })
}

/** Where no rule parts two cells, they are one, and its text stands in the first. */
function cellsOf({ columns, rows, uprights, levels }: Table): (sign: Box) => number {
  const width = columns.length - 1
  const firsts: number[] = []
  const firstOf = (cell: number): number => (firsts[cell] === cell ? cell : firstOf(firsts[cell]!))
  for (let row = 0; row < rows.length - 1; row++) {
    const y = (rows[row]! + rows[row + 1]!) / 2
    for (let column = 0; column < width; column++) {
      const cell = row * width + column
      const x = (columns[column]! + columns[column + 1]!) / 2
      const isOpenLeft =
        column > 0 && !uprights.some(rule => isNear(middleX(rule), columns[column]!) && y > rule.bottom && y < rule.top)
      const isOpenAbove =
        row > 0 && !levels.some(rule => isNear(middleY(rule), rows[row]!) && x > rule.left && x < rule.right)
      firsts[cell] = cell
      if (isOpenLeft) firsts[cell] = firstOf(cell - 1)
      if (isOpenAbove) {
        const [one, other] = [firstOf(cell), firstOf(cell - width)]
        firsts[Math.max(one, other)] = Math.min(one, other)
      }
    }
  }
  const indexIn = (places: number[], isPast: (place: number) => boolean) =>
    Math.min(Math.max(places.findIndex(place => !isPast(place)) - 1, 0), places.length - 2)
  return ({ left, right, bottom, top }) => {
    const column = indexIn(columns, place => (left + right) / 2 > place)
    const row = indexIn(rows, place => (bottom + top) / 2 < place)
    return firstOf(row * width + column)
  }
}

/** A line that fills its cell goes on in the next one. */
function textOfCell(signs: readonly Sign[], { columns }: Table): string {
  let text = ''
  let isFull = false
  for (const line of linesOf(signs)) {
    const [first, last] = [line[0]!, line.at(-1)!]
    const next = textOfLine(line)
    const isWord = /[A-Za-z]$/.test(text) && /^[A-Za-z]/.test(next)
    text += text && (isWord || !isFull) ? ` ${next}` : next
    const edge = columns.find(place => place > last.right - TOLERANCE) ?? last.right
    isFull = edge - last.right < 1.5 * (first.top - first.bottom)
  }
  return text
}

const isNear = (a: number, b: number): boolean => Math.abs(a - b) <= TOLERANCE
const middleX = ({ left, right }: Box): number => (left + right) / 2
const middleY = ({ bottom, top }: Box): number => (bottom + top) / 2

/** From the smallest. */
function places(values: number[]): number[] {
  const found: number[] = []
  for (const value of values.sort((a, b) => a - b)) {
    if (!found.length || value - found.at(-1)! > TOLERANCE) found.push(value)
  }
  return found
}

type Side = keyof Box

/** Borders are often drawn cell by cell, or as dashes. */
function joined(rules: readonly Rule[], low: Side, high: Side, from: Side, to: Side): Rule[] {
  const lines = new Map<number, Rule[]>()
  for (const rule of [...rules].sort((a, b) => a[from] - b[from])) {
    const place = Math.round((rule[low] + rule[high]) / 2)
    const last = [place - 1, place, place + 1]
      .map(each => lines.get(each)?.at(-1))
      .find(each => each && rule[from] <= each[to] + TOLERANCE)
    if (last) last[to] = Math.max(last[to], rule[to])
    else if (lines.has(place)) lines.get(place)!.push({ ...rule })
    else lines.set(place, [{ ...rule }])
  }
  return [...lines.values()].flat().filter(rule => rule[to] - rule[from] >= SHORTEST)
}

function groupsThatMeet(rules: readonly Rule[]): Rule[][] {
  const left = new Set(rules)
  const groups: Rule[][] = []
  for (const rule of left) {
    left.delete(rule)
    const group = [rule]
    for (const member of group) {
      for (const other of left) {
        if (!meet(member, other)) continue
        left.delete(other)
        group.push(other)
      }
    }
    groups.push(group)
  }
  return groups
}

const meet = (a: Box, b: Box): boolean =>
  a.left <= b.right + TOLERANCE &&
  b.left <= a.right + TOLERANCE &&
  a.bottom <= b.top + TOLERANCE &&
  b.bottom <= a.top + TOLERANCE
