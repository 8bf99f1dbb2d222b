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

function markdownRows(text: string): string[][] | undefined {
  if (!text.trimStart().startsWith('|')) return undefined
  const lines = text.trim().split(/\r?\n/)
  const found = tableAt(lines, 0)
  return found?.end === lines.length ? found.table.rows : undefined
}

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
