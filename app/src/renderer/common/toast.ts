/** Short messages at the top of the window. A later one covers an earlier one. */
import { html, type Markup, setMarkup } from './html'

export type ToastType = 'info' | 'success' | 'warn' | 'error'

export function toast(message: string | Markup, type: ToastType | (string & {}) = 'info', duration = 3200): void {
  const element = document.createElement('div')
  element.className = `toast ${type}`
  element.role = type === 'error' ? 'alert' : 'status'
  setMarkup(element, html`${message}`)
  document.body.append(element)
  setTimeout(() => element.remove(), duration)
}
