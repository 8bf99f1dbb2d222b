/** Notices when the page stops answering, and when it answers again. */
import { setTimeout as wait } from 'node:timers/promises'
import type { Session } from './connection'

interface HangWatchOptions {
  page: Session
  isOpen(): boolean
  /** Whether the page is held for a reason, such as a breakpoint or a question of its own. */
  isHeld(): Promise<boolean>
  onUnresponsive(): void
  onResponsive(): void
}

const BETWEEN_MS = 2000
const STEP_MS = 500
/** Counted in short steps, so that a machine that wakes from sleep doesn't count the night. */
const PATIENCE_STEPS = 10
/** A user who chose to wait is asked again later. */
const MORE_PATIENCE_STEPS = 30

export async function watchForHangs(options: HangWatchOptions): Promise<void> {
  const { page, isOpen, isHeld, onUnresponsive, onResponsive } = options
  while (isOpen()) {
    // A failure is an answer too: the page is just being replaced.
    const answer = page.send('Runtime.evaluate', { expression: '0' }).then(
      () => true,
      () => true,
    )
    let reported = false
    let patience = PATIENCE_STEPS
    while (!(await Promise.race([answer, pause(STEP_MS)]))) {
      if (--patience > 0) continue
      patience = MORE_PATIENCE_STEPS
      if (await isHeld()) continue
      reported = true
      onUnresponsive()
    }
    if (reported && isOpen()) onResponsive()
    await pause(BETWEEN_MS)
  }
}

/** Watching alone keeps no process alive. */
const pause = (ms: number) => wait(ms, false, { ref: false })
