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

/** Where each box was when the page last brought it to its end. */
const broughtTo = new WeakMap<HTMLElement, number>()

/** Who reads the end of a box stays at its end when it grows. Who has scrolled up isn't moved. */
export function followEnd(box: HTMLElement | readonly HTMLElement[], change: () => void): void {
  // Measured together, because every change makes the next measuring a slow one.
  const followed = [box].flat().filter(isAtEnd)
  change()
  followed.forEach(scrollToEnd)
}

export function scrollToEnd(box: HTMLElement): void {
  box.scrollTop = box.scrollHeight
  broughtTo.set(box, box.scrollTop)
}

function isAtEnd(box: HTMLElement): boolean {
  const { scrollTop } = box
  const left = box.scrollHeight - box.clientHeight - scrollTop
  // Who moves up slowly must get away from the end too.
  const hasMovedUp = scrollTop < (broughtTo.get(box) ?? 0) - 1
  return left <= 1 || (left < NEAR_END && !hasMovedUp)
}
