/** Old and foreign workbooks, and what only calls itself one: many web systems export a table as a page. */
import { readFileSync } from 'node:fs'
import { type CellObject, read, type WorkBook } from '@e965/xlsx'
import { decodeText } from '../../../system/encodings'
import { type Cell, cellText } from './cells'
import { BROKEN, type Sheet } from './sheets'
import { keyOf, notesOfXls } from './xls-records'

/**
 * Sheets as lists of rows, which hold only the cells that are there. What is text in the file stays as it stands: `001`
 * is no number, and a date that is guessed may become the day before. Cells without a value come too, because scripts
 * write formulas that nobody has calculated yet.
 */
const READING = { dense: true, cellNF: true, raw: true, sheetStubs: true, bookFiles: true }

export function readOtherFormat(path: string): Sheet[] {
  const book = bookIn(readFileSync(path))
  const startsIn1904 = book.Workbook?.WBProps?.date1904 ?? false
  const notes = notesOfXls(streamOf(book))
  return book.SheetNames.map((name, index) => {
    const cells: CellObject[][] | undefined = book.Sheets[name]?.['!data']
    const { uncalculated, struck } = notes[index] ?? {}
    let hasFormulas = false
    const rows = cells?.map((row, rowIndex) =>
      row.map((cell, column) => {
        const key = keyOf(rowIndex, column)
        const isWaiting = cell.f !== undefined && (cell.t === 'z' || uncalculated?.has(key))
        hasFormulas ||= isWaiting ?? false
        return cellText(
          { ...contentOf(cell), formula: isWaiting ? cell.f : undefined, isStruck: struck?.has(key) },
          startsIn1904,
        )
      }),
    )
    return { name, rows, hasFormulas }
  })
}

function bookIn(bytes: Buffer): WorkBook {
  try {
    return bytes.includes(0) ? read(bytes, READING) : read(decodeText(bytes), { ...READING, type: 'string' })
  } catch (error) {
    // The library throws plain texts too.
    const isLocked = /password|encrypt/i.test(String(error))
    throw new Error(isLocked ? '工作簿设有打开密码，请在 Excel 中去掉密码后再试' : BROKEN, { cause: error })
  }
}

function streamOf(book: WorkBook): Buffer {
  const { cfb } = book as { cfb?: { FullPaths?: string[]; FileIndex?: { content?: Uint8Array }[] } }
  const index = cfb?.FullPaths?.findIndex(path => /\/(Workbook|Book)$/i.test(path)) ?? -1
  return Buffer.from(cfb?.FileIndex?.[index]?.content ?? [])
}

function contentOf({ t, v, w, z }: CellObject): Cell {
  const isNumber = t === 'n'
  return { value: isNumber ? Number(v) : t === 'e' ? (w ?? '') : String(v ?? ''), isNumber, format: String(z ?? '') }
}
