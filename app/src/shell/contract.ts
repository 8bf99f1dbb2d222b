/**
 * What the main process asks of the desktop: a window, its boxes and dialogs, and things opened outside it.
 */
import type { IpcResult } from '../shared/ipc-result'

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

export type MenuItem = { label: string; run: () => void } | { label: string; role: MenuRole } | { separator: true }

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
  | 'close'

/** A menu without items is a plain label at the right end of the bar. */
export interface Menu {
  label: string
  items?: MenuItem[]
}

export interface WindowOptions {
  title: string
  width: number
  height: number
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
  onClosed(): void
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
