/** Time in which the machine slept counts for nothing: nobody worked then. */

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

/** How long something has taken. */
export function awakeMs(begin: number, end: number = Date.now()): number {
  const slept = sleeps.map(({ from, to }) => Math.max(0, Math.min(to, end) - Math.max(from, begin)))
  return Math.max(0, end - begin - slept.reduce((sum, ms) => sum + ms, 0))
}

/** For who counts from a beginning on by itself: when it would have been without the sleep since. */
export const awakeBegin = (begin: number): number => Date.now() - awakeMs(begin)

const LONGEST_STEP_MS = 10_000

/**
 * Calls back after this time. A laptop that is opened in the morning goes on with what it did. Answers a function that
 * calls it off.
 */
export function setAwakeTimeout(callback: () => void, ms: number): () => void {
  let timer: NodeJS.Timeout
  const count = (left: number) => {
    // However long the machine sleeps, it costs one step at most.
    const step = Math.min(left, LONGEST_STEP_MS)
    timer = setTimeout(() => (left > step ? count(left - step) : callback()), step)
  }
  count(ms)
  return () => clearTimeout(timer)
}
