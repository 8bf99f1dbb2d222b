/** Several Word files as one, made in a thread of its own. */
import { askWorker } from '../../system/workers'
import type { WordFile } from './word-joining'

/** The first file gives the styles, headers and footers. Whatever stands at the target is replaced. */
export const joinWordFiles = (files: readonly WordFile[], target: string): Promise<void> =>
  askWorker('joined-word-file', { files, target })
