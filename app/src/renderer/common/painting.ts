/** For areas that change many times a second. */
import { safeRender } from './errors'

const NEAR_END = 90
const HIDDEN_MS = 500

const waiting = new Set<() => void>()

/**
 * Does the work at the next animation frame, once, however often it is asked for until then. A hidden window gets no
 * frames, so there it is done after half a second.
 */
export function beforeNextPaint(work: () => void): void {
  if (waiting.size === 0) {
    const frame = requestAnimationFrame(paint)
    const timer = setTimeout(paint, HIDDEN_MS)
    function paint() {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      const works = [...waiting]
      waiting.clear()
      for (const work of works) safeRender('绘制', work)
    }
  }
  waiting.add(work)
}

/** Who reads the end of a box stays at its end when it grows. Who has scrolled up isn't moved. */
export function followEnd(box: HTMLElement | readonly HTMLElement[], change: () => void): void {
  // Measured together, because every change makes the next measuring a slow one.
  const followed = [box].flat().filter(isAtEnd)
  change()
  for (const box of followed) box.scrollTop = box.scrollHeight
}

const isAtEnd = ({ scrollHeight, clientHeight, scrollTop }: HTMLElement): boolean =>
  scrollHeight - clientHeight - scrollTop < NEAR_END
