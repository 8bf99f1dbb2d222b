/**
 * The shell's own part in the window, above the page: menu bar, message boxes and file dialogs. It lives in a world of
 * its own beside the page's scripts, with its own way here.
 */
import { readFileSync } from 'node:fs'
import { builtFile } from '../system/folders'
import { registerIpc } from '../system/ipc'
import type { Session } from './connection'
import type { Menu, MenuRole, MessageBox, OpenDialog, SaveDialog, WindowOptions } from './contract'
import { DocumentChannel } from './document-channel'
import { fileRequests, rememberChoice } from './file-dialog'
import type { DialogView, MenuView, OverlayEvents, OverlayRequests } from './overlay-protocol'

const WORLD = 'oltrane-shell'

interface OverlayOptions {
  page: Session
  frameId: string
  language: WindowOptions['language']
  run(role: MenuRole): Promise<void>
  onResized(): Promise<void>
  onLeaving?(): void
}

interface OpenedDialog {
  view: DialogView
  shown: boolean
  settle(answer: number | string[] | undefined): void
}

/** These work by themselves; the menu only reminds of them. */
const SHORTCUTS: Partial<Record<MenuRole, string>> = {
  undo: 'Ctrl+Z',
  redo: 'Ctrl+Y',
  cut: 'Ctrl+X',
  copy: 'Ctrl+C',
  paste: 'Ctrl+V',
  selectAll: 'Ctrl+A',
  reload: 'Ctrl+R',
  devTools: 'F12',
  resetZoom: 'Ctrl+0',
  zoomIn: 'Ctrl++',
  zoomOut: 'Ctrl+-',
  fullScreen: 'F11',
}

const ZOOM_ROLES = { '-1': 'zoomOut', 0: 'resetZoom', 1: 'zoomIn' } as const

export class Overlay {
  private readonly _channel: DocumentChannel
  private readonly _dialogs = new Map<number, OpenedDialog>()
  private _menus: Menu[] = []
  private _lastId = 0

  constructor(private readonly _options: OverlayOptions) {
    const { page, frameId, language } = _options
    this._channel = new DocumentChannel({
      page,
      frameId,
      world: WORLD,
      answer: registerIpc({ ...this._requests() }).answer,
      onNewDocument: () => this._redraw(),
    })
    page.tell('Page.addScriptToEvaluateOnNewDocument', {
      source:
        language === 'en'
          ? callOnce('shell/in-page-english.js', 'startEnglishOverlay')
          : callOnce('shell/in-page.js', 'startOverlay'),
      worldName: WORLD,
      runImmediately: true,
    })
  }

  setMenu(menus: Menu[]): void {
    this._menus = menus
    this._push('menus', menus.map(viewOf))
  }

  async messageBox(box: MessageBox): Promise<number> {
    const answer = await this._open({ kind: 'message', box })
    return typeof answer === 'number' ? answer : (box.cancelButton ?? box.buttons.length - 1)
  }

  async openDialog(dialog: OpenDialog): Promise<string[]> {
    return this._paths({ kind: 'open', dialog })
  }

  async saveDialog(dialog: SaveDialog): Promise<string | undefined> {
    const [path] = await this._paths({ kind: 'save', dialog })
    return path
  }

  /** Nobody can answer any more. */
  dismissAll(): void {
    for (const { settle } of this._dialogs.values()) settle(undefined)
    this._dialogs.clear()
  }

  private _requests(): OverlayRequests {
    return {
      ...fileRequests,
      runMenuItem: (menuIndex, itemIndex) => {
        const item = this._menus[menuIndex]?.items?.[itemIndex]
        if (!item || 'separator' in item) return undefined
        return 'role' in item ? this._options.run(item.role) : item.run()
      },
      closeDialog: (id, answer) => {
        this._dialogs.get(id)?.settle(answer)
        this._dialogs.delete(id)
      },
      zoom: step => this._options.run(ZOOM_ROLES[step]),
      resized: () => this._options.onResized(),
      leaving: () => this._options.onLeaving?.(),
    }
  }

  private async _paths(view: DialogView): Promise<string[]> {
    // A button that was pressed twice before the dialog stood in front of it asks for one only.
    if ([...this._dialogs.values()].some(({ view: { kind } }) => kind !== 'message')) return []
    const answer = await this._open(view)
    const paths = Array.isArray(answer) ? answer : []
    await rememberChoice(paths)
    return paths
  }

  private _open(view: DialogView): Promise<number | string[] | undefined> {
    const id = ++this._lastId
    return new Promise(settle => {
      this._dialogs.set(id, { view, shown: false, settle })
      this._show(id)
    })
  }

  private _show(id: number): void {
    const dialog = this._dialogs.get(id)!
    dialog.shown = this._push('dialog', { id, view: dialog.view })
  }

  /** A new document is empty. Whoever asked in the one before it has gone with it. */
  private _redraw(): void {
    if (this._menus.length > 0) this.setMenu(this._menus)
    for (const [id, { shown, settle }] of this._dialogs) {
      if (shown) {
        settle(undefined)
        this._dialogs.delete(id)
      } else {
        this._show(id)
      }
    }
  }

  private _push<Name extends keyof OverlayEvents>(event: Name, payload: OverlayEvents[Name]): boolean {
    return this._channel.push(event, payload)
  }
}

/** A bundle of ours for the window, and a call of its one function. It leaves no name behind. */
export function callOnce(bundle: string, name: string, ...args: unknown[]): string {
  const source = readFileSync(builtFile(bundle), 'utf8')
  return `(() => {${source}\n;shell.${name}(${args.map(argument => JSON.stringify(argument)).join()})})()`
}

const viewOf = ({ label, items }: Menu): MenuView => ({
  label,
  items: items?.map(item => {
    if ('separator' in item) return 'separator'
    return { label: item.label, shortcut: 'role' in item ? SHORTCUTS[item.role] : undefined }
  }),
})
