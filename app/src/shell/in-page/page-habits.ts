/** Habits of a browser that don't suit a desktop window, changed for the whole page. */
import type { Requests } from './shell-window'

const ZOOM_KEYS: Record<string, -1 | 0 | 1> = { '+': 1, '=': 1, '-': -1, _: -1, '0': 0 }
/** Resizing by hand gives many events; the size matters once the hand rests. */
const REST_MS = 200
/** Enter pressed again within this time is the same wish. */
const TWICE_MS = 400

export function watchPage({ zoom, resized }: Requests): void {
  // The menu and the keys share one zoom.
  addEventListener(
    'keydown',
    event => {
      const step = ZOOM_KEYS[event.key]
      if (step === undefined || !(event.ctrlKey || event.metaKey) || event.altKey) return
      event.preventDefault()
      void zoom(step)
    },
    true,
  )
  addEventListener(
    'wheel',
    event => {
      if (!event.ctrlKey || event.defaultPrevented) return
      event.preventDefault()
      void zoom(event.deltaY < 0 ? 1 : -1)
    },
    { passive: false },
  )
  // People press Ctrl+S to save what they have typed, not the page as a file. Nor is it one to print, or to open others in.
  addEventListener('keydown', event => {
    if ((event.ctrlKey || event.metaKey) && /^[spo]$/i.test(event.key)) event.preventDefault()
  })
  dropStrayPresses()
  // Its menu of page, source and print is of use only where there is text to copy or paste.
  addEventListener('contextmenu', event => {
    const target = event.composedPath()[0] as HTMLElement
    const isField = target.isContentEditable || /^(INPUT|TEXTAREA)$/.test(target.tagName)
    if (!isField && getSelection()?.isCollapsed !== false) event.preventDefault()
  })
  let timer = 0
  addEventListener('resize', () => {
    clearTimeout(timer)
    timer = setTimeout(() => void resized(), REST_MS)
  })
}

/**
 * Many people press everything twice. When the first press has opened or closed a dialog, the second isn't meant for
 * what has come in its place, least of all for the ground beside a dialog, which closes it.
 */
function dropStrayPresses(): void {
  let pressed: EventTarget | undefined
  const check = (event: Event, isSecond: boolean) => {
    const dialog = event.composedPath().find(target => target instanceof Element && target.matches('dialog, .mask'))
    if (!isSecond) pressed = dialog
    else if (dialog !== pressed) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
  for (const type of ['mousedown', 'click', 'dblclick'] as const) {
    addEventListener(type, event => check(event, event.detail > 1), true)
  }
  const never = Number.NEGATIVE_INFINITY
  let enteredAt = never
  // What is typed in between makes the next Enter a wish of its own. The page tells itself of changes as well.
  const forget = ({ isTrusted }: Event) => {
    if (isTrusted) enteredAt = never
  }
  addEventListener('input', forget, true)
  addEventListener(
    'keydown',
    event => {
      if (event.key !== 'Enter') return forget(event)
      check(event, event.timeStamp - enteredAt < TWICE_MS)
      enteredAt = event.timeStamp
    },
    true,
  )
}
