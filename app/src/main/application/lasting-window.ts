/**
 * The application's window over all of its life. The browser that shows it may crash: it is opened again, and all work
 * goes on meanwhile. Only a window that somebody closes ends the application, after a question where it works.
 */
import type { AppWindow, EmptyWindow, MessageBox, WindowOptions } from '../../shell/contract'
import type { Log } from '../../system/common'
import { errorText } from '../../system/util'

/** A browser that crashes twice within this time will do so again. */
const AT_ONCE_MS = 60_000

const CRASHED_AGAIN: MessageBox = {
  kind: 'warning',
  title: '界面意外关闭',
  message: '显示界面的浏览器连续意外退出',
  detail: '正在执行的任务不受影响，仍在继续。可以重新打开界面；也可以退出软件，任务会随之停止。',
  buttons: ['重新打开界面', '退出软件'],
  cancelButton: 1,
}

interface LastingWindowOptions {
  open(options: Pick<WindowOptions, 'empty' | 'onClosed'>): Promise<AppWindow>
  /** Asks in a window of its own. Answers nothing when that one crashes too. */
  ask(box: MessageBox): Promise<number | undefined>
  /** Somebody has closed the window. */
  onClosed(): void
  quit(): void
  log: Log
}

export class LastingWindow {
  private _window: AppWindow | undefined
  private _isOpening = false
  private _crashedAt = Number.NEGATIVE_INFINITY

  constructor(private readonly _options: LastingWindowOptions) {}

  /** Nothing while the browser is being opened again. */
  get current(): AppWindow | undefined {
    return this._window
  }

  async open(empty?: Promise<EmptyWindow>): Promise<AppWindow> {
    this._isOpening = true
    try {
      this._window = await this._options.open({ empty, onClosed: (how, hasCrashed) => this._onClosed(how, hasCrashed) })
      return this._window
    } finally {
      this._isOpening = false
    }
  }

  /** For a user who starts the application once more. */
  async show(): Promise<void> {
    if (this._window) return this._window.focus()
    if (this._isOpening) return
    // The next start will say what is wrong with the browser.
    await this.open().catch(() => this._options.quit())
  }

  private _onClosed(how: string, hasCrashed: boolean): void {
    const { log, onClosed } = this._options
    log(`[main] window ${hasCrashed ? 'crashed' : 'closed'} (${how})`)
    const wasOpen = this._window !== undefined
    this._window = undefined
    if (!hasCrashed) onClosed()
    // Whoever is still opening it hears of that by itself.
    else if (wasOpen)
      this._recover().catch(error => log(`[main] the window can't be opened again: ${errorText(error)}`))
  }

  private async _recover(): Promise<void> {
    const isAgain = performance.now() - this._crashedAt < AT_ONCE_MS
    this._crashedAt = performance.now()
    this._isOpening = true
    const answer = isAgain ? await this._options.ask(CRASHED_AGAIN).catch(() => undefined) : 0
    this._isOpening = false
    if (answer === 0) await this.open()
    else if (answer !== undefined) this._options.quit()
  }
}
