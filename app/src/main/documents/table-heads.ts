/** Long tables in plain text: what a row means when it stands alone, far below the heads of its columns. */
import { decodeEntities } from './office-file/xml'

export interface TableBody {
  /** Where the rows below the heads begin and end. */
  start: number
  end: number
  /** What stands above the table, such as its unit, and the heads of its columns. */
  head: string
}

interface Line {
  start: number
  end: number
  text: string
}

const MAX_HEAD_CHARS = 300
const MAX_HEAD_ROWS = 5
const MAX_LINES_ABOVE = 2
const MAX_CHARS_ABOVE = 40
const FIGURE = /^[￥¥$€\s]*[-−+(]?\d[\d,.\s]*[%％)]?$/
const MARKDOWN_RULE = /^[\s|:-]+$/
/** What stands above a table in HTML is looked for in so many characters. */
const MARKUP_ABOVE = 500

/** In their order. */
export function tableBodies(text: string, isCsv = false): TableBody[] {
  const marked = isCsv ? [] : markedTables(text)
  if (marked.length === 0) return writtenTables(text, isCsv)
  const isApart = ({ start, end }: TableBody) => marked.every(other => end <= other.start || start >= other.end)
  return [...marked, ...writtenTables(text, isCsv).filter(isApart)].sort((a, b) => a.start - b.start)
}

/** Those of HTML. */
function markedTables(text: string): TableBody[] {
  return [...text.matchAll(/<table\b.*?(?:<\/table>|$)/gis)].flatMap(({ 0: table, index }) => {
    const rows = [...table.matchAll(/<tr\b.*?(?=<tr\b|<\/table>|$)/gis)].map(({ 0: row, index: at }) => {
      const cells = row.split(/<t[dh]\b[^<>]*>/i).slice(1)
      const start = index + at
      return {
        start,
        end: start + row.length,
        text: cells.map(cell => withoutMarkup(cell).replace(/\s+/g, ' ').trim()).join('\t'),
      }
    })
    const before = withoutMarkup(text.slice(Math.max(0, index - MARKUP_ABOVE), index)).split('\n')
    const above = before.map(line => line.trim()).filter(Boolean)
    return bodyOf(rows, above.slice(-MAX_LINES_ABOVE), false) ?? []
  })
}

const withoutMarkup = (markup: string): string =>
  decodeEntities(
    markup.replace(/<\/(?:p|div|h\d|caption)>|<br\b[^<>]*>/gi, '\n').replace(/^[^<>]*>|<[^>]*(?:>|$)/g, ''),
  )

/** Cells are apart by tabs, as in Word's tables, or by bars, as in Markdown. Files of CSV are one table. */
function writtenTables(text: string, isCsv: boolean): TableBody[] {
  if (!isCsv && !/[\t|]/.test(text)) return []
  const bodies: TableBody[] = []
  let above: string[] = []
  let rows: Line[] = []
  const finish = () => {
    const body = bodyOf(rows, above, isCsv)
    if (body) bodies.push(body)
    if (rows.length > 0) above = []
    rows = []
  }
  for (let start = 0; start < text.length; ) {
    const next = text.indexOf('\n', start)
    const end = next < 0 ? text.length : next
    const line = text.slice(start, end)
    if (isCsv || line.includes('\t') || /\|.*\|/.test(line)) rows.push({ start, end, text: line })
    else {
      finish()
      if (line.trim()) above = [...above, line.trim()].slice(-MAX_LINES_ABOVE)
    }
    start = end + 1
  }
  finish()
  return bodies
}

function bodyOf(rows: Line[], above: string[], isCsv: boolean): TableBody | undefined {
  const heads = headRows(rows, isCsv)
  const [first, last] = [rows[heads], rows.at(-1)]
  if (!first || !last) return undefined
  const titles = above.filter(line => line.length <= MAX_CHARS_ABOVE && !line.endsWith('。'))
  const shown = rows.slice(0, heads).filter(({ text }) => !MARKDOWN_RULE.test(text) || text.includes('\t'))
  const head = [...titles, ...shown.map(row => row.text.trimEnd())].filter(line => line.trim()).join('\n')
  return { start: first.start, end: last.end, head: head.slice(0, MAX_HEAD_CHARS) }
}

/** Two rows of heads are common, where the second says which price includes the tax. */
function headRows(rows: Line[], isCsv: boolean): number {
  const beginning = rows.slice(0, MAX_HEAD_ROWS + 1).map(({ text }) => text)
  const rule = beginning.findIndex(line => line.includes('|') && MARKDOWN_RULE.test(line))
  if (rule > 0) return rule + 1
  const cells = beginning.map(line =>
    line.split(isCsv ? /[,\t;]/ : /[\t|]/).map(cell => cell.trim().replace(/^"|"$/g, '')),
  )
  const withFigures = cells.findIndex(row => row.some(cell => FIGURE.test(cell)))
  if (withFigures >= 0) return Math.max(1, withFigures)
  // A table of words: its heads are the first row that is as full as the others.
  const filled = cells.map(row => row.filter(Boolean).length)
  return filled.indexOf(Math.max(...filled)) + 1
}
