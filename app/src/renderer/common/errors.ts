/** Errors of the page itself: each is logged, and told to the user once. */

import { $ } from '../../drawing/dom'
import { html, setMarkup } from '../../drawing/html'
import { API } from './api'
import { toast } from './toast'

const MOST_LOGGED = 50

let logged = 0
const shown = new Set<string>()

/** Never throws, whatever is missing. */
export function reportUiError(place: string, error: unknown): void {
  const { message, stack } = describe(error)
  attempt(() => console.error(`[ui-error] ${place}: ${message}\n${stack}`))
  if (logged < MOST_LOGGED) {
    logged++
    attempt(() => API.uiLog({ level: 'error', msg: `界面异常（${place}）：${message}`, stack }).catch(() => {}))
  }
  const key = `${place}|${message}`
  if (shown.has(key)) return
  shown.add(key)
  attempt(() => toast(`界面内部异常（已记录日志）：${message}`, 'error', 8000))
}

function attempt(tell: () => unknown): void {
  try {
    tell()
  } catch {
    // This way of telling it is broken too; the others remain.
  }
}

function describe(error: unknown): { message: string; stack: string } {
  const { message, stack, reason } = (error ?? {}) as Partial<Error> & { reason?: Partial<Error> }
  return {
    message: message || reason?.message || String(error ?? '未知错误'),
    stack: stack || reason?.stack || '',
  }
}

/** Draws one region of the page. When that fails, the region says so and the others go on. */
export function safeRender<Result>(place: string, render: () => Result, selector?: string): Result | null {
  try {
    return render()
  } catch (error) {
    reportUiError(place, error)
    const region = selector && $(selector)
    const hint = html`<div class="hint bad">该区域渲染出现异常（已记录日志）：${describe(error).message}</div>`
    if (region) attempt(() => setMarkup(region, hint))
    return null
  }
}

/** What no handler caught. */
export function watchForErrors(): void {
  window.addEventListener('error', event => reportUiError('运行时错误', event.error ?? event.message))
  window.addEventListener('unhandledrejection', event => reportUiError('异步操作', event.reason))
}
