/** What the whitelist and the local commands share: scripts to pick, paths to shorten, answers to show. */
import type { IpcResult } from '../../shared/ipc-result'
import type { DialogFilter } from '../../shell/contract'
import { html, type Markup, pressed, redrawList, toast } from '../common'

export const SCRIPT_FILTERS: DialogFilter[] = [
  { name: '脚本文件', extensions: ['py', 'ps1', 'bat', 'cmd', 'js', 'mjs'] },
  { name: '所有文件', extensions: ['*'] },
]

/** The end of a path tells more than its beginning. */
export const shortPath = (path: string): string => (path.length > 62 ? `…${path.slice(-60)}` : path)

export interface ListView<Entry> {
  element: HTMLElement
  /** Stands before the reason when the list can't be read. */
  unreadable: string
  whenEmpty: string
  card: (entry: Entry) => Markup
  /** What tells an entry from the others: the `data-id` of its card. */
  keyOf: (entry: Entry) => string
  /** What is shown. */
  entries: Entry[]
}

export function showList<Entry>(view: ListView<Entry>, answer: IpcResult<Entry[]>): void {
  const { element, unreadable, whenEmpty, card, keyOf } = view
  if (answer.ok) view.entries = answer.value
  const notice = answer.ok
    ? view.entries.length === 0 && html`<p class="empty">${whenEmpty}</p>`
    : html`<p class="notice bad">${unreadable}${answer.error.message}</p>`
  // Cards that stay keep the keyboard.
  redrawList(element, notice ? [['', notice]] : view.entries.map(entry => [keyOf(entry), card(entry)] as const))
}

/** The section's buttons name their actions. One on a card gets the entry that the card shows. */
export function wireActions<Entry>(
  section: HTMLElement,
  view: ListView<Entry>,
  actions: Record<string, (entry: Entry) => unknown>,
): void {
  let isBusy = false
  section.addEventListener('click', async event => {
    const { action, id } = pressed(event)
    // A second press would save the rule again, or delete the entry that has moved up.
    if (!action || isBusy || event.detail > 1) return
    isBusy = true
    try {
      await actions[action]!(view.entries.find(entry => view.keyOf(entry) === id)!)
    } finally {
      isBusy = false
    }
  })
}

/** Every action answers with the list as it is now. A refusal leaves what is shown. Answers whether it was done. */
export function showChange<Entry>(view: ListView<Entry>, answer: IpcResult<Entry[]>, success: string): boolean {
  if (!answer.ok) {
    toast(answer.error.message, 'error', 6000)
    return false
  }
  showList(view, answer)
  toast(success, 'success')
  return true
}
