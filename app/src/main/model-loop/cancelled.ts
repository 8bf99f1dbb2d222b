/** How work ends that somebody has stopped. */

export const CANCELLED_MESSAGE = '任务已被停止'

export class CancelledError extends Error {
  readonly cancelled = true

  constructor() {
    super(CANCELLED_MESSAGE)
  }
}
