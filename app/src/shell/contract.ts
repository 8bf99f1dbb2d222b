/**
 * What the main process asks of the desktop: a window, its boxes and dialogs, and things opened outside it. `index.ts`
 * beside this file offers it all.
 */

import type { IpcResult } from '../shared/ipc-result'
import type { SecretProtector } from '../system/common'
import type { Browser as EmptyWindow } from './browser'

export type { EmptyWindow }

export interface DialogFilter {
  name: string
  /** Without dots; '*' stands for all files. */
  extensions: string[]
}

export interface MessageBox {
  kind: 'info' | 'warning' | 'error'
  title: string
  message: string
  detail?: string
  buttons: string[]
  /** The button that Enter presses; the first when not given. */
  defaultButton?: number
  /** What a dismissed box answers; the last when not given. */
  cancelButton?: number
}

export interface OpenDialog {
  title: string
  choose: 'file' | 'folder' | 'either'
  several?: boolean
  filters?: DialogFilter[]
}

export interface SaveDialog {
  title: string
  defaultName: string
  filters: DialogFilter[]
}

type MenuItem = { label: string; run: () => void } | { label: string; role: MenuRole } | { separator: true }

export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'devTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'fullScreen'
  | 'minimize'

/** A menu without items is a plain label at the right end of the bar. */
export interface Menu {
  label: string
  items?: MenuItem[]
}

interface EmptyWindowOptions {
  title: string
  /** Of the shell's own texts, such as those of the file dialogs. */
  language: 'zh' | 'en'
  /** The browser that shows the window keeps its profile in a folder below this one. */
  userDataDir: string
  /** The application's own arguments; `--headless` and `--remote-debugging-port=N` are passed on to the browser. */
  arguments: readonly string[]
  width: number
  height: number
}

export interface WindowOptions extends EmptyWindowOptions {
  /** An empty window that is already on its way. */
  empty?: Promise<EmptyWindow>
  minWidth: number
  minHeight: number
  /** The page's own file. */
  page: string
  /** The functions that the page's `quorAPI` offers. */
  requestNames: string[]
  answer(request: string, args: unknown[]): Promise<IpcResult>
  /** An address that the page wanted to open in a new window or to leave for. It is never loaded. */
  onLeave(address: string): void
  onLoaded(): void
  onUnresponsive(): void
  onResponsive(): void
  /**
   * The window is gone: closed by the user or by `close`, or its browser has crashed, whose end `how` describes. Called
   * once.
   */
  onClosed(how: string, hasCrashed: boolean): void
}

export interface AppWindow {
  /** Sends an event to the page. Events arrive in the order in which they were pushed. */
  push(event: string, payload: unknown): void
  setMenu(menus: Menu[]): void
  /** Restores the window if it is minimised and brings it to the front. */
  focus(): Promise<void>
  /** Loads the page again, also when it hangs. */
  reload(): Promise<void>
  close(): Promise<void>
  /** Answers the index of the chosen button. */
  messageBox(box: MessageBox): Promise<number>
  /** The box for a page that hangs opens as a small window of its own. */
  messageBoxBeside(box: MessageBox): Promise<number>
  /** The chosen paths; none when cancelled. */
  openDialog(dialog: OpenDialog): Promise<string[]>
  saveDialog(dialog: SaveDialog): Promise<string | undefined>
}

/** Brings the window to the front. Answers false when there will be none, because the application is about to end. */
export type SecondStart = () => Promise<boolean>

/**
 * The right to be the only application that works on a data folder; it ends with the process. Answers false when
 * another has it, whose `onSecondStart` has then shown its window. One that is about to end is waited for.
 */
export type ClaimInstance = (userDataDir: string, onSecondStart: SecondStart) => Promise<boolean>

/** Opens a window without a page, for `openWindow` to take over: the browser takes longer to start than all of ours. */
export type OpenEmptyWindow = (options: EmptyWindowOptions) => Promise<EmptyWindow>

/** Opens the window and loads the page; answers as soon as the window can be used. Fails when there is no browser. */
export type OpenWindow = (options: WindowOptions) => Promise<AppWindow>

/** Opens a web address in the user's browser. */
export type OpenExternal = (address: string) => Promise<void>

/** Opens a file or folder with the program that the system has for it; answers what went wrong, or an empty text. */
export type OpenPath = (path: string) => Promise<string>

/** Seals short texts for this user on this machine. Throws when the protector itself fails. */
export type CreateSecretProtector = () => SecretProtector
