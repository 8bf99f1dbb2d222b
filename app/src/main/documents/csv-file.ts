/** CSV files that Excel opens. */
import { isRecord, onlyList, textOrJson } from '../../shared/json'
import { exactJson } from '../../system/exact-json'
import { withoutFence } from './answered-text'
import { tableAt } from './markdown-table'

const MARK = '\ufeff'

/** Without this mark Excel takes Chinese for the system's old encoding. Other texts do without: it disturbs scripts. */
export const forExcel = (text: string): string =>
  /[^\0-\x7f]/.test(text) && !text.startsWith(MARK) ? MARK + text : text

/** A list becomes rows, also one that came as JSON or Markdown, or within a record; any other text is a table already. */
export function csvText(value: unknown): string {
  const text = typeof value === 'string' ? withoutFence(value, false) : textOrJson(value)
  const given = typeof value === 'string' ? (exactJson(text) ?? markdownRows(text)) : value
  const list = isRecord(given) ? (onlyList(given) ?? [given]) : given
  return forExcel(Array.isArray(list) ? rowsOf(list) : text)
}

/** A line beside a table is a row, too. Nothing for a text without any. */
function markdownRows(text: string): string[][] | undefined {
  const lines = text.split(/\r?\n/).filter(line => line.trim())
  const rows: string[][] = []
  let hasTable = false
  for (let at = 0; at < lines.length; ) {
    const found = BAR.test(lines[at]!) ? tableAt(lines, at) : undefined
    rows.push(...(found?.table.rows ?? [[lines[at]!.replace(/^#+ /, '').trim()]]))
    hasTable ||= found !== undefined
    at = found?.end ?? at + 1
  }
  return hasTable ? rows : undefined
}

const BAR = /^\s*\|/
const WORKBOOK = /\.(?:xls\w?|csv)$/i
const WORKBOOK_WANTED = /xls|excel|csv|spreadsheet/i

/** Whether a text is to be a table that Excel opens, by the name that it was promised under, or else by the user's wish. */
export const isForExcel = (name: string, wish: string, text: string): boolean =>
  WORKBOOK.test(name)
    ? text.split('\n').some(line => BAR.test(line)) || text.split('\n').every(line => /[,\t]/.test(line))
    : !/\.\w+$/.test(name) && WORKBOOK_WANTED.test(name + wish) && BAR.test(text)

/** Records have their names as a head. */
function rowsOf(list: unknown[]): string {
  const names = [...new Set(list.filter(isRecord).flatMap(record => Object.keys(record)))]
  const rows = list.map(row => (isRecord(row) ? names.map(name => row[name]) : [row].flat()))
  return [...(names.length > 0 ? [names] : []), ...rows].map(cells => `${cells.map(cellText).join(',')}\r\n`).join('')
}

function cellText(value: unknown): string {
  const text = textOrJson(value)
  return /[",\r\n]|^\s|\s$/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}
