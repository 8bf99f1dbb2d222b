/** How work ends that somebody has stopped. */

export const CANCELLED_MESSAGE = '任务已被停止'

export class CancelledError extends Error {
  readonly cancelled = true

  constructor() {
    super(CANCELLED_MESSAGE)
  }
}

/** Lets a stop end the wait for work that goes on by itself. */
export async function untilStopped<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  const over = new AbortController()
  const stopped = new Promise<never>((_resolve, reject) => {
    const stop = () => reject(new CancelledError())
    if (signal.aborted) stop()
    signal.addEventListener('abort', stop, { signal: over.signal })
  })
  try {
    return await Promise.race([work, stopped])
  } finally {
    over.abort()
  }
}
