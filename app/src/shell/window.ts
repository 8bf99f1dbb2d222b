/**
 * The application's window: a browser window that shows the page's own file and nothing else, with the bridge in place
 * before any of the page's scripts run.
 */
import { pathToFileURL } from 'node:url'
import { type Browser, startBrowser } from './browser'
import type {
  AppWindow,
  Menu,
  MenuRole,
  MessageBox,
  OpenDialog,
  OpenEmptyWindow,
  OpenWindow,
  SaveDialog,
  WindowOptions,
} from './contract'
import { DocumentChannel } from './document-channel'
import { watchForHangs } from './hang-watch'
import { keepPageInPlace } from './leaving'
import { askBeside } from './message-window'
import { callOnce, Overlay } from './overlay'
import { browserProfile } from './profile-use'
import { fitScreen, WindowFrame } from './window-frame'

/** The browser's names for what the Edit menu does to the focused field. */
const EDIT_COMMANDS: Partial<Record<MenuRole, string>> = {
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  selectAll: 'SelectAll',
}

export const openEmptyWindow: OpenEmptyWindow = async options => {
  const browser = await startBrowser({ ...options, profileDir: browserProfile(options.userDataDir) })
  // Beside the rest of the start. A window that is closed again meanwhile needs no size.
  fitScreen(browser, options).catch(() => {})
  return browser
}

export const openWindow: OpenWindow = async options => {
  const browser = await (options.empty ?? openEmptyWindow(options))
  const window = new ShellWindow(browser, options)
  await window.load()
  return window
}

class ShellWindow implements AppWindow {
  private readonly _channel: DocumentChannel
  private readonly _overlay: Overlay
  private readonly _frame: WindowFrame
  private _open = true
  private _pageAsks = false
  /** Somebody closes it. Not every system tells a browser that has crashed from one that has ended. */
  private _isClosing = false

  constructor(
    private readonly _browser: Browser,
    private readonly _options: WindowOptions,
  ) {
    const { page, pageId: frameId, ended } = _browser
    page.tell('Page.enable')
    page.tell('Runtime.enable')
    this._frame = new WindowFrame(_browser, _options)
    this._channel = new DocumentChannel({ page, frameId, answer: _options.answer })
    this._overlay = new Overlay({
      page,
      frameId,
      language: _options.language,
      run: role => this._run(role),
      onResized: () => this._frame.keepMinimumSize(),
      onLeaving: () => {
        this._isClosing = true
      },
    })
    page.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: callOnce('bridge.js', 'offerQuorAPI', _options.requestNames),
    })
    keepPageInPlace(page, frameId, _options.page, _options.onLeave)
    page.on('Page.loadEventFired', () => {
      this._isClosing = false
      _options.onLoaded()
    })
    page.on<{ hasBrowserHandler: boolean }>('Page.javascriptDialogOpening', ({ hasBrowserHandler }) => {
      this._pageAsks = true
      // A browser without a screen shows nothing, and would wait for ever.
      if (!hasBrowserHandler) page.tell('Page.handleJavaScriptDialog', { accept: true })
    })
    page.on('Page.javascriptDialogClosed', () => {
      this._pageAsks = false
    })
    _browser.connection.on<{ targetId: string }>('Target.detachedFromTarget', ({ targetId }) => {
      // The last window is closed; some browsers would stay in the background.
      if (targetId === frameId) void this.close()
    })
    void ended.then(how => {
      this._open = false
      this._overlay.dismissAll()
      _options.onClosed(how, !this._isClosing)
    })
  }

  async load(): Promise<void> {
    const { page } = this._browser
    // The page may get another process than the first document, and that one learns only what the first has confirmed.
    await page.send('Runtime.evaluate', { expression: '0' })
    const url = pathToFileURL(this._options.page).href
    const { errorText } = await page.send<{ errorText?: string }>('Page.navigate', { url })
    if (errorText) throw new Error(`无法打开界面（${errorText}）：${this._options.page}`)
    // By the time of this answer the empty first document is forgotten, and a box opened at once isn't lost with it.
    await page.send('Runtime.evaluate', { expression: '' })
    // There is nothing to go back to.
    page.tell('Page.resetNavigationHistory')
    void watchForHangs({
      page,
      isOpen: () => this._open,
      isHeld: async () => this._pageAsks || (await this._frame.developerTools()) !== undefined,
      onUnresponsive: this._options.onUnresponsive,
      onResponsive: this._options.onResponsive,
    })
  }

  push(event: string, payload: unknown): void {
    this._channel.push(event, payload)
  }

  setMenu(menus: Menu[]): void {
    this._overlay.setMenu(menus)
  }

  focus(): Promise<void> {
    return this._frame.focus()
  }

  async reload(): Promise<void> {
    const { page } = this._browser
    page.tell('Runtime.terminateExecution')
    await page.send('Page.reload')
  }

  async close(): Promise<void> {
    this._isClosing = true
    await this._browser.close()
  }

  messageBox(box: MessageBox): Promise<number> {
    return this._overlay.messageBox(box)
  }

  messageBoxBeside(box: MessageBox): Promise<number> {
    return askBeside(box, this._options, this._frame)
  }

  openDialog(dialog: OpenDialog): Promise<string[]> {
    return this._overlay.openDialog(dialog)
  }

  saveDialog(dialog: SaveDialog): Promise<string | undefined> {
    return this._overlay.saveDialog(dialog)
  }

  private async _run(role: MenuRole): Promise<void> {
    const command = EDIT_COMMANDS[role]
    if (command) {
      await this._browser.page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
    } else if (role === 'reload') {
      await this.reload()
    } else {
      await this._frame.run(role)
    }
  }
}
