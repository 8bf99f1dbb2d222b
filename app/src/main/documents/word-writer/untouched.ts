/**
 * A Word file that is no more than its text may be written anew. Once Word, WPS or a script has saved it, there may be
 * more in it: its content then no longer fits what its properties say. Pictures are more than text, too, but for whoever
 * has the text that names them.
 */
import { createHash } from 'node:crypto'
import { OfficePackage } from '../office-file/package'

export const fingerprint = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex')

export async function isUntouched(path: string, knowsPictures = false): Promise<boolean> {
  try {
    await using file = await OfficePackage.open(path)
    const properties = await file.bytesOf('docProps/core.xml')
    const content = await file.bytesOf('word/document.xml')
    return properties.includes(fingerprint(content)) && (knowsPictures || !content.includes('<w:drawing>'))
  } catch {
    return false
  }
}
