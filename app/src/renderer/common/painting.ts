/** For areas that change many times a second. */
import { safeRender } from './errors'

const NEAR_END = 90
const HIDDEN_MS = 500
/** What takes longer than this, such as a line of a hundred thousand letters that grows, rests for three times as long. */
const LONG_MS = 30

const waiting = new Set<() => void>()
/** While work is done, the boxes that are to show their end after it: measuring them between changes costs a layout each. */
let ending: Set<HTMLElement> | undefined
let frame = 0
let timer: ReturnType<typeof setTimeout> | undefined
let keyWasPressed = false
let restsUntil = 0

/**
 * Does the work at the next animation frame, once, however often it is asked for until then. A hidden window gets no
 * frames, so there it is done after half a second.
 */
export function beforeNextPaint(work: () => void): void {
  if (waiting.size === 0) {
    frame = requestAnimationFrame(paint)
    timer = setTimeout(paintNow, HIDDEN_MS)
  }
  waiting.add(work)
}

function paint(): void {
  // What was typed shows first; the work can wait for another frame.
  if (keyWasPressed || performance.now() < restsUntil) frame = requestAnimationFrame(paint)
  else paintNow()
  keyWasPressed = false
}

function paintNow(): void {
  cancelAnimationFrame(frame)
  clearTimeout(timer)
  const works = [...waiting]
  waiting.clear()
  const start = performance.now()
  const boxes = new Set<HTMLElement>()
  ending = boxes
  for (const work of works) safeRender('绘制', work)
  ending = undefined
  boxes.forEach(showEnd)
  const end = performance.now()
  if (end - start > LONG_MS) restsUntil = end + 3 * (end - start)
}

/** Once, when the page starts. */
export function watchTyping(): void {
  const note = () => {
    keyWasPressed = true
  }
  document.addEventListener('keydown', note, true)
}

/** Who reads the end of a box stays at its end when it grows. Who has scrolled up isn't moved. */
export function followEnd(box: HTMLElement | readonly HTMLElement[], change: () => void): void {
  const followed = [box].flat().filter(each => readingOf(each).followsEnd)
  change()
  followed.forEach(scrollToEnd)
}

export function scrollToEnd(box: HTMLElement): void {
  readingOf(box).followsEnd = true
  if (ending) ending.add(box)
  else showEnd(box)
}

function showEnd(box: HTMLElement): void {
  box.scrollTop = box.scrollHeight
}

interface Reading {
  followsEnd: boolean
  top: number
}

const readings = new WeakMap<HTMLElement, Reading>()

/** Kept up to date by the box's own events: measuring it before every change would cost a layout each time. */
function readingOf(box: HTMLElement): Reading {
  const known = readings.get(box)
  if (known) return known
  const reading = { followsEnd: below(box) < NEAR_END, top: box.scrollTop }
  readings.set(box, reading)
  box.addEventListener('scroll', () => {
    const rest = below(box)
    // However little somebody moves up, it leads away from the end. A box that has become shorter is at its end still.
    if (box.scrollTop < reading.top) reading.followsEnd = rest <= 1
    else if (rest < NEAR_END) reading.followsEnd = true
    reading.top = box.scrollTop
  })
  // What came while somebody was on the way to the end is read too.
  box.addEventListener('scrollend', () => reading.followsEnd && scrollToEnd(box))
  return reading
}

/** How much there is to read below what the box shows. */
const below = ({ scrollHeight, clientHeight, scrollTop }: HTMLElement): number =>
  scrollHeight - clientHeight - scrollTop
