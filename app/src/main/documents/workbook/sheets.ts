/** What every reader of tables makes of its file. */

export interface Sheet {
  name: string
  /** The cells' texts. What is empty is left out, and everything else keeps its place. None where it can't be read. */
  rows?: string[][]
  /** A formula that nobody has calculated speaks of cells by their places. */
  hasFormulas?: boolean
}

export const BROKEN = '不是有效的 Excel 工作簿，文件可能已损坏或未写完'

/** No cell may break its row, nor move the cells behind it. */
export const inOneLine = (text: string): string => text.replace(/(?<!\s)\s*[\t\r\n]\s*/g, ' ').trim()

const LONGEST_GAP = 20

/** Each row that holds something as a line, with tabs between its cells. */
export function textOfSheets(sheets: readonly Sheet[]): string {
  const texts = sheets.flatMap(({ name, rows }) => {
    const lines = rows ? linesOf(rows) : ['（无法读取）']
    return lines.length ? [`【工作表：${name}】\n${lines.join('\n')}`] : []
  })
  return texts.join('\n\n') || '（表格内容为空）'
}

/** Empty rows stay, so that a cell is found by its name. */
function linesOf(rows: readonly string[][]): string[] {
  const lines: string[] = []
  let next = 0
  rows.forEach((cells, row) => {
    const line = Array.from(cells, cell => cell ?? '')
      .join('\t')
      .trimEnd()
    if (!line) return
    if (row - next > LONGEST_GAP) lines.push(`（第${next + 1}行至第${row}行为空）`)
    else for (; next < row; next++) lines.push('')
    lines.push(line)
    next = row + 1
  })
  return lines
}

/** The part that holds something, wherever that begins. With formulas it begins at A1, and nothing is left out. */
export function csvOfSheet({ rows = [], hasFormulas }: Sheet): string {
  const filled = hasFormulas ? Array.from(rows, row => row ?? []) : rows.filter(row => row.some(Boolean))
  const from = hasFormulas ? 0 : filled.reduce((least, row) => Math.min(least, row.findIndex(Boolean)), Infinity)
  const to = filled.reduce((most, row) => Math.max(most, row.findLastIndex(Boolean) + 1), 0)
  return filled
    .map(row => Array.from({ length: to - from }, (_, column) => field(row[from + column])).join(','))
    .join('\n')
}

const field = (text = ''): string => (/[",，]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)
