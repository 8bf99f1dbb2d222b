/** What can be told of a Word file without reading its text. */
import { existsSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { readBeginning } from '../../system/util'

export const isDocx = (path: string): boolean => /\.docx$/i.test(path)

/**
 * Whether a .docx file really is one and not a text with that ending. No answer for other endings, and for files that
 * don't exist or can't be read now, because Word holds them.
 */
export function isRealDocx(path: string): boolean | undefined {
  if (!isDocx(path) || !existsSync(path)) return undefined
  try {
    // Word files are zip packages, which begin so.
    return readBeginning(path, 2).toString('latin1') === 'PK'
  } catch {
    return undefined
  }
}

/** Whether steps can go on with the document. One that can't be read now is there all the same. */
export const isWordFileThere = (path: string): boolean => existsSync(path) && isRealDocx(path) !== false

/** Word and WPS hold the documents that they have open. One that is read-only counts as held too. */
export async function isFileLocked(path: string): Promise<boolean> {
  try {
    await (await open(path, 'r+')).close()
    return false
  } catch {
    return existsSync(path)
  }
}
