/** Short messages at the top of the window. A later one covers an earlier one. */

export type ToastType = 'info' | 'success' | 'warn' | 'error'

export function toast(message: string, type: ToastType | (string & {}) = 'info', duration = 3200): void {
  const element = document.createElement('div')
  element.className = `toast ${type}`
  element.role = type === 'error' ? 'alert' : 'status'
  element.textContent = message
  document.body.append(element)
  setTimeout(() => element.remove(), duration)
}
