/**
 * Tables that have other columns in a new version. Its rows say which ones there are, and these come to all rows, also to
 * those of which it doesn't speak. One that it lacks goes only where its author has said so.
 */
import { hasPicture } from '../word-writer'
import type { Columns, NewLine, Plan } from './body'
import type { Line } from './lines'
import { putRowsInOrder } from './rows-in-order'

const lettersOf = (text = ''): string =>
  text
    .normalize('NFKC')
    .replace(/[^\p{L}\p{N}]+/gu, '')
    .toLowerCase()

/**
 * Answers the version with its rows in the columns that the text has then, and the names of those that it lacks and the
 * text keeps. `tables` says in which one a line stands, and `isAll` that what the version lacks is to go.
 */
export function inColumns(
  lines: readonly Line[],
  tables: readonly unknown[],
  version: readonly NewLine[],
  plan: Plan,
  isAll: boolean,
): { written: readonly NewLine[]; kept: string[] } {
  const written = [...version]
  const kept: string[] = []
  for (const places of rowsByTable(lines, tables)) {
    putRowsInOrder(lines, places, version, plan)
    const rows = places.map((own): Row => {
      const at = plan.reworded.get(own)
      return { own, cells: lines[own]!.cells!, now: at === undefined ? undefined : version[at]!.cells }
    })
    const count = rows[0]!.cells.length
    if (rows.some(({ cells }) => cells.length !== count)) continue
    const found = columnsIn(rows)
    const lost = isAll ? [] : [...rows[0]!.cells.keys()].filter(old => !found.includes(old))
    const columns = lost.reduce((all, old) => all.toSpliced(all.indexOf(old - 1) + 1, 0, old), found)
    kept.push(...lost.flatMap(old => rows.find(({ cells }) => cells[old]!.trim())?.cells[old] ?? []))
    // A row that lacks them, too, still says there what it said.
    const withLost = (now: readonly string[], own: readonly string[]) => {
      if (lost.length === 0 || now.length !== found.length) return now
      const left = now.values()
      return columns.map(old => (old !== undefined && lost.includes(old) ? own[old] : left.next().value) ?? '')
    }
    const isSame = columns.length === count && columns.every((old, place) => old === place)
    for (const { own, cells, now: given } of rows) {
      const now = given && withLost(given, cells)
      if (plan.removed.has(own) || (!now && isSame)) continue
      const said = now ? readIn(columns, now, cells) : columns.map(old => inEachColumn(lines[own]!)[old ?? -1] ?? '')
      if (isSame && now === given && (lines[own]!.starts || said.length === now!.length)) continue
      const row = withCells(version[plan.reworded.get(own) ?? -1], said)
      plan.reworded.set(own, written.push(isSame ? row : { ...row, columns }) - 1)
    }
    for (const at of places.flatMap(own => rowsFirst(version, plan.added.get(own)))) {
      const { cells = [] } = version[at]!
      const said = readIn(columns, withLost(cells, []), [])
      if (said.length > cells.length) written[at] = withCells(version[at], said)
    }
  }
  return { written, kept }
}

/** What comes behind other lines is a table of its own. */
function rowsFirst(version: readonly NewLine[], added: readonly number[] = []): readonly number[] {
  const end = added.findIndex(at => !version[at]!.cells)
  return end < 0 ? added : added.slice(0, end)
}

interface Row {
  own: number
  cells: readonly string[]
  /** What the version says there. */
  now: readonly string[] | undefined
}

const isSame = (one: string | undefined, other: string | undefined): boolean =>
  lettersOf(one) !== '' && lettersOf(one) === lettersOf(other)

/** Whoever changes nothing but values may give them in the old columns, and may leave out free cells. */
function readIn(columns: Columns, now: readonly string[], own: readonly string[]): string[] {
  const worthAs = (order: Columns) => order.filter((old, at) => old !== undefined && isSame(own[old], now[at])).length
  const filled = now.filter(text => text.trim())
  const isShort =
    now.length !== columns.length && now.length < own.length && filled.length === own.filter(text => text.trim()).length
  const said = isShort ? own.map(text => (text.trim() ? filled.shift()! : text)) : now
  const isOld = said.length === own.length && worthAs([...own.keys()]) > worthAs(columns)
  const width = Math.max(columns.length, isOld ? 0 : said.length)
  return Array.from({ length: width }, (_, at) => (isOld ? said[columns[at] ?? -1] : said[at]) ?? '')
}

/** Which of the old ones each of the new ones is. */
function columnsIn(rows: readonly Row[]): Columns {
  const [head] = rows
  const count = head!.cells.length
  const said = rows.filter(({ now }) => now)
  const width = head!.now?.length ?? Math.max(count, ...said.map(({ now }) => now!.length))
  const same = [...head!.cells.keys()]
  // Photos that change places are no names of columns.
  if (width === count && head!.cells.some(hasPicture)) return same
  // A row alone may have lost free cells, but no column.
  if (rows.length === 1 && width < count) return same
  const inOrder = width === count && (head!.now ? said.length > 1 && inNewOrder(head!.cells, head!.now) : same)
  if (inOrder) return inOrder
  // Without the head, a row alone shows no columns, nor do rows that differ in them.
  if (!head!.now && (said.length < 2 || said.some(({ now }) => now!.length !== width))) return same
  const worth = (old: number, at: number) =>
    said.reduce((sum, { cells, now }) => {
      if (now!.length !== width || lettersOf(cells[old]) !== lettersOf(now![at])) return sum
      return sum + (lettersOf(cells[old]) ? (cells === head!.cells ? 3 : 1) : 0.1)
    }, 0)
  const columns: (number | undefined)[] = []
  let [old, at] = [0, 0]
  for (const [nextOld, nextAt] of [...bestPairs(count, width, worth), [count, width] as const]) {
    // One between two others may have another name and other values.
    for (; old < nextOld && at < nextAt; at++) columns.push(old++)
    old = nextOld
    for (; at < nextAt; at++) columns.push(undefined)
    if (nextOld < count) columns.push(old++)
    at++
  }
  // As many as before are the same ones, unless most rows say elsewhere what they have said under the same names.
  const isMoved = (old: number, at: number) =>
    (!head!.cells[old]!.trim() || isSame(head!.cells[old], head!.now?.[at])) &&
    2 * said.filter(({ cells, now }) => lettersOf(cells[old]) === lettersOf(now![at])).length > said.length
  const isOther = columns.every((old, at) => old === undefined || old === at || isMoved(old, at))
  return width === count && !isOther ? same : columns
}

/** What a wide cell says it says of all its columns, wherever they go. */
const inEachColumn = ({ cells = [], starts }: Line): readonly string[] =>
  starts ? cells.map((_, column) => cells[starts.findLast(start => start <= column)!]!) : cells

/** It isn't what somebody has written any longer. */
const withCells = ({ written: _, ...line }: NewLine = { text: '', level: 0 }, cells: string[]): NewLine => ({
  ...line,
  text: cells.join('\t'),
  cells,
})

/** Their rows, by their places in the text. */
function rowsByTable(lines: readonly Line[], tables: readonly unknown[]): number[][] {
  const found: number[][] = []
  for (const [own, { cells }] of lines.entries()) {
    if (!cells) continue
    const last = found.at(-1)
    if (last?.at(-1) === own - 1 && tables[own - 1] === tables[own]) last.push(own)
    else found.push([own])
  }
  return found
}

/** Where a head gives back its names in another order, each with the free places of its wide cell. */
function inNewOrder(own: readonly string[], now: readonly string[]): Columns | undefined {
  const blocksIn = (head: readonly string[]) => {
    const starts = head.flatMap((name, at) => (lettersOf(name) || at === 0 ? at : []))
    return starts.map((start, index) => ({
      name: lettersOf(head[start]),
      start,
      end: starts[index + 1] ?? head.length,
    }))
  }
  const [old, blocks] = [blocksIn(own), blocksIn(now)]
  const order = blocks.flatMap(({ name }) => old.filter(block => block.name === name))
  const isSame = order.every((block, index) => block === old[index])
  const isWhole = order.length === old.length && blocks.length === old.length
  if (isSame || !isWhole) return undefined
  if (blocks.some(({ start, end }, index) => end - start !== order[index]!.end - order[index]!.start)) return undefined
  return order.flatMap(({ start, end }) => Array.from({ length: end - start }, (_, index) => start + index))
}

/** Those that are worth most together, in the order of both. */
function bestPairs(rows: number, columns: number, worth: (row: number, column: number) => number): [number, number][] {
  const best = Array.from({ length: rows + 1 }, () => new Array<number>(columns + 1).fill(0))
  for (let row = rows - 1; row >= 0; row--) {
    for (let column = columns - 1; column >= 0; column--) {
      const own = worth(row, column)
      best[row]![column] = Math.max(
        best[row + 1]![column]!,
        best[row]![column + 1]!,
        own > 0 ? own + best[row + 1]![column + 1]! : 0,
      )
    }
  }
  const pairs: [number, number][] = []
  for (let [row, column] = [0, 0]; row < rows && column < columns; ) {
    const own = worth(row, column)
    if (own > 0 && best[row]![column] === own + best[row + 1]![column + 1]!) pairs.push([row++, column++])
    else if (best[row]![column] === best[row + 1]![column]) row++
    else column++
  }
  return pairs
}
