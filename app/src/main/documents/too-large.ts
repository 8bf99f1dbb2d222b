/** Some small files unpack to many gigabytes. A second try would take the machine again, so whoever tries must know. */

import { WORKER_TIMEOUT } from '../../system/workers'

const CODES = ['DOCUMENT_TOO_LARGE', 'ERR_WORKER_OUT_OF_MEMORY', WORKER_TIMEOUT]

export const tooLargeError = (): Error =>
  Object.assign(new Error('文件内容解压后过大，无法读取，请拆分后再试'), { code: CODES[0] })

/** Also of an error that comes from a worker, and of one that has ended for want of memory or time. */
export const isTooLarge = (error: unknown): boolean =>
  CODES.includes((error as NodeJS.ErrnoException | undefined)?.code ?? '')
