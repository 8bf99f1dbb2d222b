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

const BLUES = ['0000FF', '0070C0', '0563C1', '1F4E79', '2E74B5', '000080', '4472C4', '00B0F0', '2196F3']

/** As a model reads it. */
export function styleOf(letters: string[]): string {
  const digits = letters.find(letter => letter.startsWith('C'))?.slice(1)
  const colour = digits && (BLUES.includes(digits) ? '蓝色' : `颜色#${digits}`)
  return [letters.includes('B') && '加粗', letters.includes('U') && '下划线', colour].filter(Boolean).join('、')
}

/**
 * What somebody wants done there: a picture, what a comment says, and letters in a colour. Bold words are words of the text,
 * unless nothing else is marked and an earlier version `before` hasn't had them.
 */
export function handMarks(
  { pictures, marks }: MarkedText,
  before?: MarkedText,
): Pick<DocxMark, 'p' | 't' | 'comment'>[] {
  const shown = pictures.map(({ text: t, ...place }) => ({ t, ...place }))
  const open = shown.filter(({ kind, isComment }) => kind !== 'there' && !isComment)
  const plain = open.filter(({ kind, look = '' }) => kind === 'asked' || /C[0-9A-F]{6}/.test(look))
  const found = [...plain, ...marks.filter(({ comment }) => comment)]
  if (found.length > 0) return found
  const known = new Set(before?.marks.map(({ t }) => t))
  return open.filter(({ t }) => !known.has(t))
}
