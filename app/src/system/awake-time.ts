/** How long something has taken, without the time in which the machine slept: nobody worked then. */

const LOOK_MS = 10_000
/** A busy process may be late by some seconds. */
const SLEEP_MS = 30_000

const sleeps: { from: number; to: number }[] = []

/** From now on sleeps are noticed, and `wakes` is called after each. Answers a function that ends this. */
export function watchSleep(wakes?: () => void): () => void {
  let lookedAt = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    const hasSlept = now - lookedAt > LOOK_MS + SLEEP_MS
    if (hasSlept) sleeps.push({ from: lookedAt + LOOK_MS, to: now })
    lookedAt = now
    if (hasSlept) wakes?.()
  }, LOOK_MS).unref()
  return () => clearInterval(timer)
}

export function awakeMs(begin: number, end: number = Date.now()): number {
  const slept = sleeps.map(({ from, to }) => Math.max(0, Math.min(to, end) - Math.max(from, begin)))
  return Math.max(0, end - begin - slept.reduce((sum, ms) => sum + ms, 0))
}

/** For who counts from a beginning on by itself: when it would have been without the sleep since. */
export const awakeBegin = (begin: number, now: number = Date.now()): number => now - awakeMs(begin, now)
