/**
 * The plain text of one document. Its libraries work in one go, so a large file would hold up everything else on the
 * main thread.
 */
import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { type CellObject, read, type WorkBook, type WorkSheet } from '@e965/xlsx'
import { decodeText } from '../../system/util'
import { isTooLarge } from './too-large'
import { readMarkedText, readWordText } from './word-file'

const { kind, path, isWhole } = workerData as { kind: string; path: string; isWhole?: boolean }

const readers: Record<string, () => unknown> = {
  // Comments are for whoever works on the document, not for what is made of its facts.
  docx: async () => shorten((await readWordText(path, { pages: true, comments: !isWhole })).text),
  'docx-body': async () => shorten((await readWordText(path)).text),
  'docx-marks': () => readMarkedText(path),
  workbook: () => shorten(sheetText(readWorkbook(readFileSync(path)))),
  csv: readCsv,
  sheets: () => {
    const { SheetNames, Sheets } = readWorkbook(readFileSync(path))
    return SheetNames.map(name => `【工作表：${name}】\n${sheetCsv(Sheets[name])}`).join('\n\n')
  },
  'first-sheet': () => {
    const { SheetNames, Sheets } = readWorkbook(readFileSync(path))
    const [first] = SheetNames
    return sheetCsv(first === undefined ? undefined : Sheets[first])
  },
  text: () => shorten(decodeText(readFileSync(path))),
  'pdf-streams': readPdfStreams,
}

/** More than models take at once. The main thread would stand still while a much longer text arrives there. */
const MAX_CHARS = 1_000_000
const CUT_NOTE = '\n…（内容过长已截断）'

const shorten = (text: string): string =>
  text.length > MAX_CHARS && !isWhole ? text.slice(0, MAX_CHARS) + CUT_NOTE : text

/**
 * Sheets as lists of rows, which hold only the cells that are there. What is text in the file stays as it stands:
 * `001` is no number, and a date that is guessed may become the day before. Cells without a value come too, because
 * scripts write formulas that nobody has calculated yet.
 */
const READING = { dense: true, cellDates: true, raw: true, sheetStubs: true }

/** Many web systems export a table as a page and call that a workbook. */
const readWorkbook = (bytes: Buffer): WorkBook =>
  bytes.includes(0) ? read(bytes, READING) : read(decodeText(bytes), { ...READING, type: 'string' })

function readCsv(): string {
  const bytes = readFileSync(path)
  const whole = decodeText(bytes)
  if (whole.includes('\0')) return shorten(sheetText(readWorkbook(bytes)))
  // A file may name its separator in a line above the table.
  const [declaration = '', declared] = /^sep=(.)\r?\n/.exec(whole) ?? []
  const text = whole.slice(declaration.length)
  const FS = declared ?? separatorOf(text)
  // A first line of our own: otherwise a text that begins like another format would be taken for that.
  const table = read(`CSV\n${text.slice(0, MAX_CHARS)}`, { ...READING, type: 'string', FS })
  return sheetText(table, 1) + (text.length > MAX_CHARS ? CUT_NOTE : '')
}

/** The first line tells best. The library counts through the rows too, where a remark may be full of semicolons. */
function separatorOf(text: string): string | undefined {
  const heads = text
    .slice(0, 4096)
    .replace(/"[^"]*"/g, '')
    .split(/[\r\n]/, 1)[0]!
  const count = (sign: string) => heads.split(sign).length - 1
  return [',', '\t', ';', '|'].filter(count).sort((a, b) => count(b) - count(a))[0]
}

function sheetText({ SheetNames, Sheets }: WorkBook, firstRow = 0): string {
  const sheets = SheetNames.flatMap(name => {
    const sheet = Sheets[name]
    if (!sheet) return [`【工作表：${name}】\n（无法读取）`]
    // The sheet's own word on its size is no help: some programs write the largest there can be, a billion cells.
    const cells: CellObject[][] = sheet['!data'] ?? []
    const rows = cells.slice(firstRow).map(row => Array.from(row, cellText).join('\t').trimEnd())
    const text = rows.filter(Boolean).join('\n')
    return text ? [`【工作表：${name}】\n${text}`] : []
  })
  return sheets.join('\n\n') || '（表格内容为空）'
}

/** The part of the sheet that holds something, wherever that begins. */
function sheetCsv(sheet: WorkSheet | undefined): string {
  const cells: CellObject[][] = sheet?.['!data'] ?? []
  const rows = cells.map(row => Array.from(row, cellText)).filter(row => row.some(Boolean))
  const from = rows.reduce((least, row) => Math.min(least, row.findIndex(Boolean)), Number.POSITIVE_INFINITY)
  const to = rows.reduce((most, row) => Math.max(most, row.findLastIndex(Boolean) + 1), 0)
  const field = (text = '') => (/[",，\t\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text)
  return rows
    .map(row => Array.from({ length: to - from }, (_, column) => field(row[from + column])).join(','))
    .join('\n')
}

function cellText(cell: CellObject | undefined): string {
  if (cell?.t === 'z') return cell.f ? `=${cell.f}` : ''
  const value = cell?.t === 'e' ? cell.w : cell?.v
  if (!(value instanceof Date)) return String(value ?? '')
  return value.toISOString().slice(0, 19).replace('T', ' ').replace(' 00:00:00', '')
}

/** What can be read of a PDF without an engine: text between brackets, in streams that aren't compressed. */
function readPdfStreams(): string {
  const content = readFileSync(path).toString('latin1')
  const texts: string[] = []
  const opening = /stream\r?\n/g
  for (let found = opening.exec(content); found; found = opening.exec(content)) {
    const end = content.indexOf('endstream', opening.lastIndex)
    if (end < 0) break
    const text = content
      .slice(opening.lastIndex, end)
      .replace(/\(([^()\\]*)\)/g, '$1')
      .replace(/\\[nr]/g, ' ')
      .replace(/[^\x20-\x7e]/g, '')
    if (text.length > 3) texts.push(text)
    opening.lastIndex = end + 'endstream'.length
  }
  return texts
    .join('\n')
    .replace(/[ \t]+/g, ' ')
    .trim()
}

// A failure ends the thread and so reaches the one who asked. In a series it costs only its own file's text.
const answer = (text: unknown) => parentPort?.postMessage(text)
if (kind === 'docx-series') {
  const read = (file: string) =>
    readWordText(file, { pages: true }).catch(error => (isTooLarge(error) ? undefined : { text: '', headings: [] }))
  parentPort?.on('message', file => void read(file).then(answer))
} else void Promise.resolve().then(readers[kind]).then(answer)
