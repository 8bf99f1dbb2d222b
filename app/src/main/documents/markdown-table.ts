/** Markdown's tables, with every cell in its own column. */
import { type Alignment, withBreaks } from './markup'
import { hasPicture } from './word-writer'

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

/** Word opens no table with more. */
const MOST_COLUMNS = 63

/** Answers also where it ends. None when there is nothing below a head, unless that is a row of pictures. */
export function tableAt(lines: readonly string[], at: number): { table: TextTable; end: number } | undefined {
  // Most lines are none, and long texts have many.
  if (!lines[at]?.includes('|')) return undefined
  const end = rowsEnd(lines, at)
  const table = end > at + 1 ? tableOf(lines.slice(at, end)) : undefined
  return table && { table, end }
}

/**
 * Where the lines from `at` on that belong together as rows end; `at` itself when there are none. A bar at the beginning
 * alone may be content, as in "|x|=5".
 */
function rowsEnd(lines: readonly string[], at: number): number {
  const head = lines[at] ?? ''
  const isRuled = isTableRule(lines[at + 1])
  const isBarred = (line: string) => line.trimStart().startsWith('|')
  const isRow = isBarred(head) && (isRuled || head.trimEnd().endsWith('|')) ? isBarred : isRuled && hasBar
  let end = at
  while (isRow && end < lines.length && isRow(lines[end]!) && cellsOf(lines[end]!).length <= MOST_COLUMNS) end++
  return end
}

/**
 * The text of a Word file as we read it, with its tables in Markdown. There the rows of a table follow each other, and
 * an empty line stands behind every paragraph. Elsewhere tabs say nothing: people set signatures with them.
 */
export const withBars = (text: string): string =>
  text
    .split('\n\n')
    .map(block => {
      const lines = block.replace(/^\n|\n$/g, '').split('\n')
      return lines.length > 1 && lines.every(line => line.includes('\t')) ? barred(lines) : block
    })
    .join('\n\n')

function barred(lines: readonly string[]): string {
  const rows = lines.map(line => line.replaceAll('|', '\\|').split('\t'))
  const [head = [], ...others] = rows
  return [head, head.map(() => '---'), ...others].map(cells => `| ${cells.join(' | ')} |`).join('\n')
}

const hasBar = (line: string): boolean => line.includes('|') && BAR.test(line)

/** Below a table's head, with the colons that align its columns. */
export const isTableRule = (line = ''): boolean => hasBar(line) && isRule(cellsOf(line))

const isRule = (cells: string[], pattern = RULE): boolean => cells.every(cell => pattern.test(cell))

function tableOf(lines: readonly string[]): TextTable | undefined {
  const all = lines.map(cellsOf)
  const rows = all.filter((cells, index) => index === 0 || !isRule(cells, index === 1 ? RULE : LATER_RULE))
  const isGallery = all.length > 1 && all[0]!.some(text => text.startsWith('![') || hasPicture(text))
  if (rows.length < 2 && !isGallery) return undefined
  const length = rows.reduce((most, cells) => Math.max(most, cells.length), 1)
  const rule = all[1] && isRule(all[1]) ? all[1] : []
  return {
    rows: rows.map(cells => Array.from({ length }, (_, column) => cells[column] ?? '')),
    alignments: Array.from({ length }, (_, column) => alignmentOf(rule[column])),
  }
}

export function cellsOf(line: string): string[] {
  const cells = line.trim().split(BAR)
  if (cells.length > 1 && cells[0] === '') cells.shift()
  if (cells.length > 1 && cells.at(-1) === '') cells.pop()
  return cells.map(cell =>
    withBreaks(cell.trim().replaceAll('\\|', '|'))
      .split('\n')
      .map(line => line.trim())
      .join('\n'),
  )
}

function alignmentOf(rule = ''): Alignment | undefined {
  if (rule.endsWith(':')) return rule.startsWith(':') ? 'center' : 'right'
  return rule.startsWith(':') ? 'left' : undefined
}
