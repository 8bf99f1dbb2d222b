/** A document with a new version's changes in it, made in a thread of its own. */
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
