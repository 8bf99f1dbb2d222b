/** The rows of a folder: chosen with the mouse or the keyboard, several of them with Shift and Ctrl as everywhere else. */
import { $$ } from '../../drawing/dom'
import { elementOf, html, setMarkup } from '../../drawing/html'
import { fmtDate } from '../../drawing/times'
import type { FolderEntry } from '../overlay-protocol'

interface FileListOptions {
  label: string
  several: boolean
  /** Double click or Enter. */
  onOpen(entry: FolderEntry): void
  /**
   * Runs after each repaint and at the end of show, even if the same row is chosen again; chosen()
   * already gives the new rows by then.
   */
  onChange(): void
  onUp(): void
}

export interface FileList {
  element: HTMLElement
  show(entries: FolderEntry[], emptyText: string): void
  chosen(): FolderEntry[]
}

const ICONS = {
  folder: 'M3 6.5a1 1 0 0 1 1-1h5l2 2.500h9a1 1 0 0 1 1 1v9a1 1 0 0 1-1 1H4a1 1 0 0 1-1-1z',
  file: 'M6 3.500h8l4.500 4.500v12.500H6zM14 3.500V8h4.500',
}
const PAGE_ROWS = 10
/** Letters typed within this time make one word. */
const TYPING_MS = 800

export function createFileList({ label, several, onOpen, onChange, onUp }: FileListOptions): FileList {
  const element = elementOf(
    html`<div class="files" role="listbox" aria-label="${label}" tabindex="0" aria-multiselectable="${String(several)}"></div>`,
  )
  let entries: FolderEntry[] = []
  // Positions in entries, not the entries themselves, so they mean something only until show puts
  // in another list.
  let chosen = new Set<number>()
  /** Where a range begins, and the row that the keys move from. */
  let anchor = 0
  let current = 0
  let typed = { text: '', at: 0 }

  const rows = () => $$('.file', element)

  function paint(): void {
    for (const [index, row] of rows().entries()) row.setAttribute('aria-selected', String(chosen.has(index)))
    const row = rows()[current]
    if (row) element.setAttribute('aria-activedescendant', row.id)
    row?.scrollIntoView({ block: 'nearest' })
    onChange()
  }

  function choose(index: number, { range = false, add = false } = {}): void {
    // Callers pass positions without checking them: -1 from a name that isn't found or from
    // ArrowUp on row 0, or one past the end from ArrowDown. They stop here, and the choice stays
    // as it was.
    if (!entries[index]) return
    if (several && range) {
      // The anchor stays put while a range changes. With anchor 5 and index 2 the rows are 2 to 5,
      // and a following Shift click on 7 gives 5 to 7.
      const [first, last] = index < anchor ? [index, anchor] : [anchor, index]
      chosen = new Set(Array.from({ length: last - first + 1 }, (_, offset) => first + offset))
    } else if (several && add) {
      // delete answers whether the row was in the set, so a row that was chosen is dropped and
      // another is added.
      if (!chosen.delete(index)) chosen.add(index)
      anchor = index
    } else {
      chosen = new Set([index])
      anchor = index
    }
    current = index
    paint()
  }

  function chooseByName(letter: string): void {
    const now = Date.now()
    // An "r" and an "e" 300 ms later look for "re"; after 800 ms or more the "e" begins a new
    // word. A letter that finds nothing still counts towards the word.
    typed = { text: (now - typed.at < TYPING_MS ? typed.text : '') + letter.toLowerCase(), at: now }
    choose(entries.findIndex(({ name }) => name.toLowerCase().startsWith(typed.text)))
  }

  element.addEventListener('click', event => {
    const row = (event.target as HTMLElement).closest<HTMLElement>('.file')
    if (!row) return
    choose(rows().indexOf(row), { range: event.shiftKey, add: event.ctrlKey || event.metaKey })
  })
  element.addEventListener('dblclick', event => {
    const row = (event.target as HTMLElement).closest<HTMLElement>('.file')
    if (row) onOpen(entries[rows().indexOf(row)]!)
  })
  element.addEventListener('keydown', event => {
    // Where each key leads. With nothing chosen ArrowDown takes row 0 instead of skipping it. In
    // 25 rows PageDown from row 20 stops at 24; in an empty list it gives -1, which choose
    // ignores.
    const moves: Record<string, number> = {
      ArrowDown: chosen.size > 0 ? current + 1 : 0,
      ArrowUp: current - 1,
      PageDown: Math.min(current + PAGE_ROWS, entries.length - 1),
      PageUp: Math.max(current - PAGE_ROWS, 0),
      Home: 0,
      End: entries.length - 1,
    }
    const withControl = event.ctrlKey || event.metaKey
    // Asked before the moves, or Alt+ArrowUp would go up a row instead of a folder.
    if (event.altKey ? event.key === 'ArrowUp' : event.key === 'Backspace') onUp()
    else if (event.key in moves) choose(moves[event.key]!, { range: event.shiftKey })
    else if (event.key === 'Enter' && chosen.has(current)) onOpen(entries[current]!)
    else if (event.key === 'a' && withControl && several) {
      chosen = new Set(entries.keys())
      paint()
    } else if (event.key.length === 1 && !withControl && !event.altKey) chooseByName(event.key)
    else return
    // Reached only by keys that did something here; others keep what the browser does with them.
    event.preventDefault()
  })

  return {
    element,
    show(next, emptyText) {
      entries = next
      chosen = new Set()
      anchor = 0
      current = 0
      setMarkup(element, entries.length > 0 ? html`${entries.map(rowMarkup)}` : html`<p class="empty">${emptyText}</p>`)
      element.scrollTop = 0
      onChange()
    },
    // The set keeps the order of the clicks, so the rows are sorted back into that of the list.
    // Without the comparison 10 would come before 2.
    chosen: () => [...chosen].sort((a, b) => a - b).map(index => entries[index]!),
  }
}

const rowMarkup = ({ name, isFolder, size, modified }: FolderEntry, index: number) => html`
  <div class="file" role="option" id="file-${index}" aria-selected="false">
    <svg class="${isFolder ? 'folder' : ''}" viewBox="0 0 24 24" aria-hidden="true"><path d="${isFolder ? ICONS.folder : ICONS.file}"/></svg>
    <span class="file-name" title="${name}">${name}</span>
    <span>${fmtDate(modified).slice(0, -3)}</span>
    <span class="file-size">${!isFolder && sizeText(size)}</span>
  </div>`

/**
 * Below 10 a value keeps one decimal, from there on it is rounded: 1536 gives "1.5 KB", 20480
 * gives "20 KB".
 */
function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  const [value, unit] =
    bytes < 1024 ** 2 ? [bytes / 1024, 'KB'] : bytes < 1024 ** 3 ? [bytes / 1024 ** 2, 'MB'] : [bytes / 1024 ** 3, 'GB']
  return `${value < 10 ? value.toFixed(1) : Math.round(value)} ${unit}`
}
