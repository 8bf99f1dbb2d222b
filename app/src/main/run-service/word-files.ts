import { closeSync, existsSync, openSync, readSync } from 'node:fs'
import { extname } from 'node:path'

/**
 * Whether a .docx file really is one and not a text with that ending. No answer for other endings and for files that
 * don't exist.
 */
export function isRealDocx(path: string): boolean | undefined {
  if (extname(path).toLowerCase() !== '.docx' || !existsSync(path)) return undefined
  try {
    const file = openSync(path, 'r')
    try {
      const start = Buffer.alloc(2)
      readSync(file, start, 0, 2, 0)
      // Word files are zip packages, which begin so.
      return start.toString('latin1') === 'PK'
    } finally {
      closeSync(file)
    }
  } catch {
    return false
  }
}
