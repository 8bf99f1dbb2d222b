/** Several Word files as one, made in a thread of its own. */
import { askWorker } from '../../system/workers'

/** The files by their paths or contents. The first one gives the styles, headers and footers. */
export const joinWordFiles = (files: readonly (string | Uint8Array)[], target: string): Promise<void> =>
  askWorker('joined-word-file', { files, target })
