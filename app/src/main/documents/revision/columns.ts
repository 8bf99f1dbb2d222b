/**
 * Tables that have other columns in a new version. A new one comes to all rows, also to those of which the version doesn't
 * speak. What the version lacks goes only where somebody has asked for that; its values stay else.
 */
import type { Columns, NewLine, Plan } from './body'
import type { Line } from './lines'

const lettersOf = (text = ''): string =>
  text
    .normalize('NFKC')
    .replace(/[^\p{L}\p{N}]+/gu, '')
    .toLowerCase()

/**
 * Answers the version with its rows in the columns that the text has then. `tables` says in which one a line stands. There
 * is no `wish` where the version quotes what it changes.
 */
export function inColumns(
  lines: readonly Line[],
  tables: readonly unknown[],
  version: readonly NewLine[],
  plan: Plan,
  wish: string | undefined,
): readonly NewLine[] {
  const written = [...version]
  for (const rows of rowsByTable(lines, tables)) {
    const rowsNow = rowsSaid(lines, rows, version, plan, wish === undefined)
    const said = Array.from(rowsNow, ([own, now]) => ({ own: lines[own]!.cells!, now }))
    const added = rows.flatMap(own => plan.added.get(own) ?? []).filter(at => version[at]!.cells)
    const columns = columnsFor(lines, rows, said, wish, typeof tables[rows[0]!] === 'object')
    if (!columns) {
      // Cells at the end may be missing, but nobody knows which ones of merged rows are.
      const countOf = (own: number) => (lines[own]!.starts ? 0 : lines[own]!.cells!.length)
      const count = Math.min(...rows.map(countOf))
      const inCells = (at: number, width: number, own?: readonly string[]) => {
        const { cells = [] } = version[at]!
        const missing = Math.max(0, width - cells.length)
        const now = (own && cells.length < own.length && inFilledCells(own, cells)) || [
          ...cells,
          ...Array(missing).fill(''),
        ]
        if (now.length > cells.length) written[at] = withCells(version[at]!, now)
      }
      for (const at of added) inCells(at, count)
      for (const own of wish === undefined ? rows : []) {
        const at = plan.reworded.get(own)
        if (at !== undefined) inCells(at, countOf(own), lines[own]!.cells)
      }
      continue
    }
    const width = said[0]!.now.length
    const isSame = columns.every(({ old }, place) => old === place) && columns.length === lines[rows[0]!]!.cells!.length
    const layout: Columns = columns.map(({ old }) => old)
    const cellsOf = (now: readonly string[] | undefined, own: readonly string[]): string[] =>
      columns
        .map(({ old, at }) =>
          now?.length === width ? (at === undefined ? own[old!] : now[at]) : old === undefined ? '' : (now ?? own)[old],
        )
        .map(text => text ?? '')
    for (const own of rows) {
      const at = plan.reworded.get(own)
      if (plan.removed.has(own) || (at === undefined && isSame)) continue
      const row = withCells({ text: '', level: 0 }, cellsOf(rowsNow.get(own), inEachColumn(lines[own]!)))
      plan.reworded.set(own, written.push(isSame ? row : { ...row, columns: layout }) - 1)
    }
    for (const at of added) written[at] = withCells(version[at]!, cellsOf(version[at]!.cells, []))
  }
  return written
}

/** What the version says in these rows. With a column more, some lack the empty cells at their end. */
function rowsSaid(
  lines: readonly Line[],
  rows: readonly number[],
  version: readonly NewLine[],
  { reworded }: Plan,
  isQuoted: boolean,
): Map<number, readonly string[]> {
  const said = rows.flatMap((own): [number, readonly string[]][] => {
    const { cells } = version[reworded.get(own) ?? -1] ?? {}
    // Who has quoted the empty places of merged cells means what is missing now.
    return cells ? [[own, isQuoted ? cells : withFreeCells(cells, lines[own]!)]] : []
  })
  const width = Math.max(0, ...said.map(([, { length }]) => length))
  // Quoted rows come back with the new column, and only what is free at their end is missing. One that ends as before hasn't got it.
  const isShort = (own: number, now: readonly string[]) => {
    const { cells = [], starts } = lines[own]!
    const isCut = isQuoted && !starts && now.length === cells.length && !['', cells.at(-1)].includes(now.at(-1)!.trim())
    return now.length < width && (now.length > cells.length || isCut)
  }
  return new Map(
    said.map(([own, now]) => [own, isShort(own, now) ? [...now, ...Array(width - now.length).fill('')] : now]),
  )
}

/** Models leave out the empty places of merged cells. */
const withFreeCells = (now: readonly string[], { cells = [], starts }: Line): readonly string[] =>
  (now.length === starts?.length && now.length < cells.length && inFilledCells(cells, now)) || now

/** With as many texts as a row has had, each stands in the cell of the old one, however many empty ones are left out. */
export function inFilledCells(own: readonly string[], now: readonly string[]): string[] | undefined {
  const filled = now.filter(text => text.trim())
  return filled.length === own.filter(text => text.trim()).length
    ? own.map(text => (text.trim() ? filled.shift()! : text))
    : undefined
}

/** What a wide cell says it says of all its columns, wherever they go. */
const inEachColumn = ({ cells = [], starts }: Line): readonly string[] =>
  starts ? cells.map((_, column) => cells[starts.findLast(start => start <= column)!]!) : cells

/** It isn't what somebody has written any longer. */
const withCells = ({ written: _, ...line }: NewLine, cells: string[]): NewLine => ({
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

interface Row {
  own: readonly string[]
  now: readonly string[]
}

/** Where each comes from: the text, the version or both. Nothing where the version has the same ones. */
function columnsFor(
  lines: readonly Line[],
  rows: readonly number[],
  said: readonly Row[],
  wish: string | undefined,
  isTable: boolean,
): { old?: number; at?: number }[] | undefined {
  const [first] = said
  const head = lines[rows[0]!]!
  const [count, width] = [head.cells!.length, first?.now.length ?? 0]
  // A row alone, as in plain texts, shows no columns, but in a table of one row the parties to a contract sign.
  const isOnly = rows.length === 1 && isTable && wish === undefined && width > count
  const isMeant = isOnly || (rows.length > 1 && (first?.own === head.cells || said.length > 1))
  const isEven =
    rows.every(own => lines[own]!.cells!.length === count) &&
    said.every(({ now }) => now.length === width || now.length === count)
  // Of merged cells only the empty places may be left out. A head without any tells which columns there are.
  const isAlike = wish === undefined && said.length > 1 && said.every(({ now }) => now.length === width)
  const isHead = first?.own === head.cells && (!head.starts || isAlike)
  const isMerged = !isHead && rows.some(own => lines[own]!.starts !== undefined)
  if (first && isMeant && isEven && width === count && first.own === head.cells && hasMerged(lines, rows))
    return inNewOrder(first.own, first.now)
  if (!first || !isMeant || !isEven || width === count || (isMerged && width < count)) return undefined
  const worth = (old: number, at: number) =>
    said.reduce((sum, { own, now }) => {
      const isSame = now.length === width && lettersOf(own[old]) === lettersOf(now[at])
      return sum + (isSame ? (lettersOf(own[old]) ? (own === head.cells ? 3 : 1) : 0.1) : 0)
    }, 0)
  // Whoever quotes the head and gives it back without a column means that. A whole text may lack one by mistake.
  const isGone = (old: number) => {
    const name = lettersOf(head.cells![old])
    if (first.own !== head.cells || rows.every(own => !lines[own]!.cells![old]!.trim())) return false
    if (wish === undefined) return true
    return name !== '' && (lettersOf(wish).includes(name) || (width < count && /列(?!表)|\bcolumns?\b/i.test(wish)))
  }
  const columns: { old?: number; at?: number }[] = []
  let [old, at] = [0, 0]
  for (const [nextOld, nextAt] of [...bestPairs(count, width, worth), [count, width] as const]) {
    // One between two others may have another name and other values.
    while (old < nextOld && at < nextAt) columns.push({ old: old++, at: at++ })
    while (old < nextOld) {
      if (!isGone(old)) columns.push({ old })
      old++
    }
    while (at < nextAt) columns.push({ at: at++ })
    if (nextOld < count) columns.push({ old: old++, at: at++ })
  }
  return columns
}

const hasMerged = (lines: readonly Line[], rows: readonly number[]): boolean =>
  rows.some(own => lines[own]!.starts !== undefined || lines[own]!.typed !== undefined)

/** Where a head gives back its names in another order, each with the free places of its wide cell. */
function inNewOrder(own: readonly string[], now: readonly string[]): { old: number; at: number }[] | undefined {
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
  return order
    .flatMap(({ start, end }) => Array.from({ length: end - start }, (_, index) => start + index))
    .map((column, at) => ({ old: column, at }))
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
