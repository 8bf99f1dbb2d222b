/** A document with a new version's changes in it, made in a thread of its own. */
import { isAscii } from 'node:buffer'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { decodeText, encodedLike } from '../../system/encodings'
import { askWorker, type Limits } from '../../system/workers'
import { documentIn } from './answered-text'
import { forExcel } from './csv-file'
import { isCsv, isDocx } from './file-kinds'
import { renderDocxFromMd } from './markdown-to-word'
import type { Changed, Wanted } from './revision'
import { isPlaceholder, SAYS_SAME } from './revision/placeholders'
import type { WordFile } from './word-joining'
import type { Change, Outcome } from './word-revision/word-file'

export type { Outcome }

export interface TextChange {
  text: string
  version: string
  /** What the user wants changed. */
  wish: Wanted
  isCsv?: boolean
}

export interface WordChange extends Change {
  /** Whatever stands there is replaced, also when it is the file itself. */
  target: string
}

/** As for the readers: what is too large for them can't be changed either. */
const MEMORY = { maxOldGenerationSizeMb: 1536 }

export const changeText = (change: TextChange, limits: Limits = {}): Promise<Changed> =>
  askWorker('changed-document', change, { ...MEMORY, ...limits })

export const changeWordFile = (change: Change, target: string, limits: Limits = {}): Promise<Outcome> =>
  askWorker('changed-document', { ...change, target }, { ...MEMORY, ...limits })

/** The changed document in a file of its own, for as long as it is in use. */
export interface ChangedCopy extends Outcome, AsyncDisposable {
  file: string
}

/** Of a Word file, a text or a CSV file. `file` is what is changed, where that isn't the document as it is now. */
export async function changedCopy(
  path: string,
  { file = path, version, wish }: Omit<Change, 'file'> & Partial<Change>,
  limits: Limits = {},
): Promise<ChangedCopy> {
  const copy = await emptyCopy(path)
  try {
    if (isDocx(path)) return { ...(await changeWordFile({ file, version, wish }, copy.file, limits)), ...copy }
    const wanted = 'text' in version ? version.text : await textIn(version.file)
    const change = { text: await textIn(file), version: wanted, wish, isCsv: isCsv(path) }
    const { content, ...outcome } = await changeText(change, limits)
    const bytes = await bytesOf(file)
    const written = isCsv(path) && isAscii(bytes) ? undefined : encodedLike(content, bytes)
    await writeFile(copy.file, written ?? (isCsv(path) ? forExcel(content) : content))
    return { ...outcome, ...copy }
  } catch (error) {
    await copy[Symbol.asyncDispose]()
    throw error
  }
}

/** The same of a Word file that holds nothing but the new text, with the looks of our own files. */
export async function writtenAnew(path: string, text: string): Promise<ChangedCopy> {
  const bytes = await renderDocxFromMd(documentIn(text))
  const copy = await emptyCopy(path)
  await writeFile(copy.file, bytes)
  return { ...copy, changes: 1, unplaced: [], known: 1, kept: [] }
}

async function emptyCopy(path: string) {
  const folder = await mkdtemp(join(tmpdir(), 'oltrane-changed-'))
  const remove = () => rm(folder, { recursive: true, force: true })
  return { file: join(folder, basename(path)), [Symbol.asyncDispose]: remove }
}

/** Whether a version begins as the text does, and no line of it stands for what it leaves out. Else it may be a mere part. */
export function isOfWhole(version: string, text: string): boolean {
  const beginningOf = (said: string) => /\p{L}.*/u.exec(said)?.[0].replace(/[^\p{L}\p{N}]/gu, '')
  return beginningOf(version) === beginningOf(text) && !version.split('\n').some(isOfRest)
}

/** "（其余内容不变）" */
const isOfRest = (line: string): boolean =>
  isPlaceholder(line) || (/^[\s>*#-]*[（(【[]/.test(line) && SAYS_SAME.test(line))

/** Without the lines that stand for what a version leaves out. */
export const withoutRest = (version: string): string =>
  version
    .split('\n')
    .filter(line => !isOfRest(line))
    .join('\n')
    .trim()

const bytesOf = async (file: WordFile): Promise<Uint8Array> =>
  typeof file === 'string' ? await readFile(file) : Buffer.from(file)

const textIn = async (file: WordFile): Promise<string> => decodeText(await bytesOf(file))
