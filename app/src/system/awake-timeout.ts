const STEP_MS = 10_000

/**
 * Calls back after this time, in which a machine that sleeps counts for nothing: a laptop that is opened in the morning
 * goes on with what it did. Answers a function that calls it off.
 */
export function setAwakeTimeout(callback: () => void, ms: number): () => void {
  let timer: NodeJS.Timeout
  const count = (left: number) => {
    // However long the machine sleeps, it costs one step at most.
    const step = Math.min(left, STEP_MS)
    timer = setTimeout(() => (left > step ? count(left - step) : callback()), step)
  }
  count(ms)
  return () => clearTimeout(timer)
}
