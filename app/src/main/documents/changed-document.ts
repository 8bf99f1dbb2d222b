/** A document with a new version's changes in it, made in a thread of its own. */
import { createReadStream } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { replaceFileLater } from '../../system/whole-files'
import { askWorker } from '../../system/workers'
import type { Changed, Wanted } from './revision'
import type { Change, Outcome } from './revision/word-file'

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

export const changeText = (change: TextChange): Promise<Changed> => askWorker('changed-document', change)

export const changeWordFile = (change: Change, target: string): Promise<Outcome> =>
  askWorker('changed-document', { ...change, target })

/** Only when the outcome `isMeant` does it take the place of what is there. */
export async function changeWordFileIf(
  path: string,
  change: Change,
  isMeant: (outcome: Outcome) => boolean,
): Promise<Outcome> {
  const folder = await mkdtemp(join(tmpdir(), 'oltrane-changed-'))
  const aside = join(folder, basename(path))
  try {
    const outcome = await changeWordFile(change, aside)
    if (isMeant(outcome)) await replaceFileLater(path, createReadStream(aside))
    return outcome
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
