/** The text of main documents and what somebody has marked in them by hand. */
import { versionOf } from '../../system/file-version'
import { statOf } from '../../system/lenient-files'
import { errorText } from '../../system/util'
import { readMarkedText } from './document-text'
import { isDocx } from './file-kinds'
import type { DocxMark, MarkedText } from './word-file'

export type { DocxMark }

export type DocxAnnotations = ({ ok: true } & MarkedText) | { ok: false; err: string }

export const MAX_DOCUMENT_BYTES = 30 * 1024 * 1024
const REMEMBERED = 60

/** Reads each state of a file once, however many ask for it. */
export class WordMarks {
  private readonly _read = new Map<string, Promise<DocxAnnotations>>()

  /** Nothing for files that are missing, empty, too large or no .docx. */
  async of(path: string): Promise<DocxAnnotations | undefined> {
    const state = isDocx(path) ? await statOf(path) : undefined
    if (!state || state.size <= 2 || state.size > MAX_DOCUMENT_BYTES) return undefined
    const key = `${path}|${versionOf(state)}`
    const reading = this._read.get(key) ?? read(path)
    this._read.set(key, reading)
    // One that Word holds open can be read as soon as it is closed.
    void reading.then(({ ok }) => !ok && this._read.delete(key))
    if (this._read.size > REMEMBERED) this._read.delete(this._read.keys().next().value!)
    return reading
  }
}

const read = (path: string): Promise<DocxAnnotations> =>
  readMarkedText(path).then(
    marked => ({ ok: true, ...marked }),
    error => ({ ok: false, err: errorText(error, path) }),
  )
