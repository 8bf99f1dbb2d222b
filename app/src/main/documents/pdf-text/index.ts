/**
 * The running text of PDFs, with its tables: `page.ts` tells which signs and rules stand where, as PDFium sees them;
 * `ruled-tables.ts` and `lines.ts` make rows and lines of that. Scans, locked and broken files give little text or none.
 */

import { tooLargeError } from '../too-large'
import type { Sign } from './geometry'
import { PdfLibrary } from './library'
import { linesOf, textOfLines } from './lines'
import { withoutLookAlikes } from './look-alikes'
import { type PdfPage, readPage, SOFT_HYPHEN } from './page'
import { isIn, type Table, tablesOf, textOfTable } from './ruled-tables'

export interface PdfText {
  text: string
  pages: number
  mode: 'pdf'
}

export async function extractPdfText(bytes: Uint8Array): Promise<PdfText> {
  const library = await PdfLibrary.load(bytes)
  const texts: string[] = []
  let pages = 0
  try {
    const document = library.open()
    pages = document && library.functions.FPDF_GetPageCount(document)
    for (let index = 0; index < pages; index++) {
      const page = readPage(library, document, index)
      const text = page && textOfPage(page).join('\n').trimEnd()
      if (text) texts.push(withoutLookAlikes(withWholeWords(text)))
    }
  } catch (error) {
    if (library.isTooLarge) throw tooLargeError()
    // The library ends at what it can't bear. The pages before that are good.
    if ((error as Error).name !== 'RuntimeError') throw error
  }
  return { text: texts.join('\n\n'), pages, mode: 'pdf' }
}

const BROKEN_WORD = new RegExp(`${SOFT_HYPHEN}\\n(\\p{Ll}[^\\s${SOFT_HYPHEN}]*) ?`, 'gu')
const withWholeWords = (text: string): string => text.replace(BROKEN_WORD, '$1\n').replaceAll(SOFT_HYPHEN, '-')

/** In the order of the file, which follows columns of text. A table comes where its first sign does. */
function textOfPage({ signs, rules }: PdfPage): string[] {
  const tables = tablesOf(rules)
  const blocks: { table?: Table; signs: Sign[] }[] = []
  for (const sign of signs) {
    const table = tables.find(each => isIn(sign, each))
    const block = table ? blocks.find(each => each.table === table) : blocks.at(-1)
    if (block && block.table === table) block.signs.push(sign)
    else blocks.push({ table, signs: [sign] })
  }
  return blocks.flatMap(({ table, signs }) => (table ? textOfTable(table, signs) : textOfLines(linesOf(signs))))
}
