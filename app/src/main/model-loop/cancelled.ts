/** How work ends that somebody has stopped. */
import { untilAborted } from '../../system/util'

export const CANCELLED_MESSAGE = '任务已被停止'

export class CancelledError extends Error {
  readonly cancelled = true

  constructor() {
    super(CANCELLED_MESSAGE)
  }
}

/** Lets a stop end the wait for work that goes on by itself. */
export const untilStopped = <Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> =>
  untilAborted(work, signal).catch(error => {
    throw signal.aborted ? new CancelledError() : error
  })
