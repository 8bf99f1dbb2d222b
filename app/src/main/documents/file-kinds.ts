/** What a document is by its name, and what can be told of a Word file without reading its text. */
import { open } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { statOf } from '../../system/lenient-files'

export const isDocx = (path: string): boolean => /\.docx$/i.test(path)

/** Markdown, or what is read as such. */
export const isPlainText = (path: string): boolean => /\.(?:md|markdown|txt)$/i.test(path)

export const isCsv = (path: string): boolean => /\.csv$/i.test(path)

export const isWorkbook = (path: string): boolean => /\.(?:xlsx?|xlsm|et)$/i.test(path)

/** Pages, subtitles and settings. Whoever has tools writes them as they are to be. */
export const isOtherText = (path: string): boolean => /\.(?:html?|xml|srt|vtt|json|ya?ml|tex)$/i.test(path)

/** Whether a text can change it. */
export const isChangeable = (path: string): boolean => isDocx(path) || isPlainText(path) || isCsv(path)

/**
 * Whether a .docx file really is one and not a text with that ending. No answer for other endings, and for files that
 * don't exist or can't be read now, because Word holds them.
 */
export async function isRealDocx(path: string): Promise<boolean | undefined> {
  return isDocx(path) ? isZipPackage(path).catch(() => undefined) : undefined
}

/** Word files are such packages. Fails when the file can't be read. */
export async function isZipPackage(path: string): Promise<boolean> {
  const file = await open(path)
  try {
    const { buffer } = await file.read(Buffer.alloc(2))
    return buffer.toString('latin1') === 'PK'
  } finally {
    await file.close()
  }
}

/** Whether steps can go on with the document. One that can't be read now is there all the same. */
export const isWordFileThere = async (path: string): Promise<boolean> =>
  (await statOf(path)) !== undefined && (await isRealDocx(path)) !== false

/** Word and WPS hold the documents that they have open. One that is read-only counts as held too. */
export async function isFileLocked(path: string): Promise<boolean> {
  try {
    await (await open(path, 'r+')).close()
    return false
  } catch (error) {
    // A disk that fails for a moment says nothing of who has the file open.
    return HELD.includes((error as NodeJS.ErrnoException).code ?? '')
  }
}

const HELD = ['EBUSY', 'EPERM', 'EACCES', 'EROFS', 'ETXTBSY']

/** Whether somebody will save it again, or keeps it from being replaced. */
export const isOpenElsewhere = async (path: string): Promise<boolean> =>
  (await hasOwnerFile(path)) || (await isFileLocked(path))

/**
 * What Word lays beside a document that it has open: "~$" and its name, of which the first letters may be missing. On a
 * server or in a synchronised folder nothing else tells that somebody will save it again.
 */
async function hasOwnerFile(path: string): Promise<boolean> {
  const name = basename(path)
  const owners = [...[0, 1, 2].map(cut => `~$${name.slice(cut)}`), `.~lock.${name}#`]
  const found = await Promise.all(owners.map(owner => statOf(join(dirname(path), owner))))
  return found.some(Boolean)
}
