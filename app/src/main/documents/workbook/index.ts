/**
 * Workbooks and CSV files as rows of texts, in which each cell keeps its place and reads as the sheet shows it, with all
 * its digits. This runs in workers only.
 *
 * `xlsx.ts` reads today's format and `other-formats.ts` all others. What a cell holds, `cells.ts` and
 * `number-format.ts` make a text of, and `sheets.ts` writes the rows.
 */
import { readBeginning } from '../../../system/util'
import { OfficePackage } from '../office-file/package'
import { readOtherFormat } from './other-formats'
import type { Sheet } from './sheets'
import { readXlsx } from './xlsx'

export { readCsv } from './csv'
export { csvOfSheet, textOfSheets } from './sheets'

const ZIP = '504b0304'

export async function readWorkbook(path: string, maxChars = Number.POSITIVE_INFINITY): Promise<Sheet[]> {
  if (readBeginning(path, 4).toString('hex') === ZIP) {
    const sheets = await readXlsx(path, maxChars)
    if (sheets) return sheets
    await using file = await OfficePackage.open(path)
    file.refuseTooLarge()
  }
  return readOtherFormat(path)
}
