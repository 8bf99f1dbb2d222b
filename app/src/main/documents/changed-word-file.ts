/** A Word file with a new version's changes in it, made in a thread of its own. */
import { askWorker } from '../../system/workers'
import type { Change, Outcome } from './revision/word-file'

/** Whatever stands at the target is replaced, also when it is the file itself. */
export const changeWordFile = (change: Change, target: string): Promise<Outcome> =>
  askWorker('changed-word-file', { ...change, target })
