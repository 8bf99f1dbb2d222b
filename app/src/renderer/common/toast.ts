/** Short messages at the top of the window, the shortest first. */
import { $, $$ } from '../../drawing/dom'
import { html, type Markup, sameMarkup, setMarkup } from '../../drawing/html'

const shown = new Map<HTMLElement, Markup>()

type ToastType = 'info' | 'success' | 'warn' | 'error'

export function toast(message: string | Markup, type: ToastType = 'info', duration = 3200): void {
  const element = document.createElement('div')
  element.className = `toast ${type}`
  element.role = type === 'error' ? 'alert' : 'status'
  const text = html`${message}`
  setMarkup(element, text)
  element.style.order = String(element.textContent.length)
  // Said again, it needs no more room than once.
  for (const [earlier, itsText] of shown) if (sameMarkup(itsText, text)) remove(earlier)
  shown.set(element, text)
  pile().append(element)
  setTimeout(remove, duration, element)
}

function remove(element: HTMLElement): void {
  element.remove()
  shown.delete(element)
}

function pile(): HTMLElement {
  const toasts = document.querySelector<HTMLElement>('.toasts') ?? document.createElement('div')
  toasts.className = 'toasts'
  // Between the title and what stands at the right. A title that leaves no room is covered for a moment.
  const chat = $$('.full-view:not([hidden]) .group-name').at(-1)
  const [title, room] = chat ? [chat.lastElementChild ?? chat, chat] : [$('.app-title'), $('.top-bar > .push')]
  const { right } = room.getBoundingClientRect()
  const left = Math.min(title.getBoundingClientRect().right + 10, right - innerWidth / 3)
  toasts.style.insetInline = `${left}px ${innerWidth - right}px`
  if (!toasts.isConnected) document.body.append(toasts)
  return toasts
}
