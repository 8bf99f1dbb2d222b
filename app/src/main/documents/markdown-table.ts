/** Markdown's tables, with every cell in its own column. */

export type Alignment = 'left' | 'center' | 'right'

export interface TextTable {
  /** All of one length, the head first. A break within a cell is a line feed. */
  rows: string[][]
  /** Missing where the table says nothing of a column. */
  alignments: (Alignment | undefined)[]
}

const RULE = /^:?-+:?$/
/** Below other rows, a dash or two say that there is nothing. */
const LATER_RULE = /^(?:-{3,}|:-+:?|-+:)$/
const BAR = /(?<!\\)\|/

/** Where the lines from `at` on that belong together as rows end; `at` itself when there are none. */
export function rowsEnd(lines: readonly string[], at: number): number {
  const isRow = isBarred(lines[at]) ? isBarred : isOpenTable(lines, at) ? hasBar : undefined
  let end = at
  if (isRow) while (isRow(lines[end])) end++
  return end
}

const isBarred = (line = ''): boolean => line.trimStart().startsWith('|')
const hasBar = (line = ''): boolean => BAR.test(line)

/** Without bars at its edges, a table is known by the rule below its head. */
function isOpenTable(lines: readonly string[], at: number): boolean {
  const rule = lines[at + 1] ?? ''
  return /^[\s:|-]+$/.test(rule) && hasBar(rule) && hasBar(lines[at]) && isRule(cellsOf(rule))
}

const isRule = (cells: string[], pattern = RULE): boolean => cells.every(cell => pattern.test(cell))

/** None when there is nothing below a head. */
export function textTable(lines: readonly string[]): TextTable | undefined {
  const all = lines.map(cellsOf)
  const rows = all.filter((cells, index) => index === 0 || !isRule(cells, index === 1 ? RULE : LATER_RULE))
  if (rows.length < 2) return undefined
  const length = rows.reduce((most, cells) => Math.max(most, cells.length), 1)
  const rule = all[1] && isRule(all[1]) ? all[1] : []
  return {
    rows: rows.map(cells => Array.from({ length }, (_, column) => cells[column] ?? '')),
    alignments: Array.from({ length }, (_, column) => alignmentOf(rule[column])),
  }
}

function cellsOf(line: string): string[] {
  const cells = line.trim().split(BAR)
  if (cells.length > 1 && cells[0] === '') cells.shift()
  if (cells.length > 1 && cells.at(-1) === '') cells.pop()
  return cells.map(cell =>
    cell
      .trim()
      .replaceAll('\\|', '|')
      .replace(/\s*<br\s*\/?>\s*/gi, '\n'),
  )
}

function alignmentOf(rule = ''): Alignment | undefined {
  if (rule.endsWith(':')) return rule.startsWith(':') ? 'center' : 'right'
  return rule.startsWith(':') ? 'left' : undefined
}
