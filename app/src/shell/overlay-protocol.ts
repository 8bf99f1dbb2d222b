/** What the main process and the shell's own part in the window say to each other. */
import type { MessageBox, OpenDialog, SaveDialog } from './contract'

interface MenuItemView {
  label: string
  shortcut?: string
}

export interface MenuView {
  label: string
  items?: (MenuItemView | 'separator')[]
}

export type DialogView =
  { kind: 'message'; box: MessageBox } | { kind: 'open'; dialog: OpenDialog } | { kind: 'save'; dialog: SaveDialog }

/** Pushed to the window. */
export interface OverlayEvents {
  menus: MenuView[]
  dialog: { id: number; view: DialogView }
}

export interface FolderEntry {
  name: string
  path: string
  isFolder: boolean
  size: number
  modified: number
}

export interface FolderView {
  path: string
  /** Nothing above a root. */
  parent: string | null
  entries: FolderEntry[]
  /** How many entries were left out of a very large folder. */
  omitted: number
}

export interface Place {
  name: 'recent' | 'home' | 'desktop' | 'documents' | 'downloads' | 'drive'
  path: string
}

export interface TypedPath {
  path: string
  isFolder: boolean
}

/** Asked by the window. */
export interface OverlayRequests {
  runMenuItem(menu: number, item: number): unknown
  /** A message box answers a button's index, the file dialogs paths. */
  closeDialog(id: number, answer: number | string[]): void
  zoom(step: -1 | 0 | 1): unknown
  /** The window has another size. */
  resized(): unknown
  /** The page goes: its window is being closed, or it is loaded anew. */
  leaving(): void
  places(): Promise<Place[]>
  listFolder(path: string, extensions: string[] | null): Promise<FolderView>
  /** What was typed or pasted: one path, or several in quotes or lines of their own. Fails when one doesn't exist. */
  findTyped(text: string, folder: string): Promise<TypedPath[]>
  createFolder(parent: string, name: string): Promise<string>
  saveTarget(folder: string, name: string, extensions: string[]): Promise<{ path: string; exists: boolean }>
}
