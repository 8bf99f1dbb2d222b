/** What the dialogs that choose and save share: places, path, rows, filters and the buttons. */
import { $ } from '../../drawing/dom'
import { elementOf, html, setMarkup } from '../../drawing/html'
import type { DialogFilter } from '../contract'
import type { FolderEntry, Place } from '../overlay-protocol'
import { createFileList, type FileList } from './file-list'
import type { ShellWindow } from './shell-window'
import type { Texts } from './texts'

/**
 * Without filters there is no filter field, and without nameField no name row; an empty name still
 * shows the row. What a choice means is left to the callbacks: the browser itself closes only when
 * it is cancelled.
 */
interface BrowserOptions {
  title: string
  filters?: DialogFilter[]
  several?: boolean
  foldersOnly?: boolean
  canCreateFolder: boolean
  acceptLabel: string
  nameField?: string
  onChange(): void
  onFile(entry: FolderEntry): void
  onTyped(paths: string[]): void
  onAccept(): void
}

/** Shows as soon as it is made. */
export class FileBrowser {
  readonly dialog: HTMLDialogElement
  readonly list: FileList
  /**
   * Settled by close and by nothing else. Cancelling gives an empty list rather than a rejection,
   * so whoever waits needs no catch for it.
   */
  readonly closed: Promise<string[]>
  /**
   * Changes only when a listing has arrived, so it always belongs to the rows on show. Typed
   * relative paths and new folders are resolved against it.
   */
  folder = ''
  private _parent: string | null = null
  /**
   * Counts the calls of go. The latest number tells whether an answer is still wanted, and 0 that
   * no folder has been asked for yet.
   */
  private _asked = 0
  /**
   * Set within the constructor, since a promise runs its function at once; hence the exclamation
   * mark.
   */
  private _settle!: (paths: string[]) => void
  private readonly _pathField: HTMLInputElement

  constructor(
    private readonly _shell: ShellWindow,
    private readonly _options: BrowserOptions,
  ) {
    this.closed = new Promise(resolve => {
      this._settle = resolve
    })
    this.list = createFileList({
      label: _shell.texts.entries,
      several: _options.several ?? false,
      onOpen: entry => (entry.isFolder ? void this.go(entry.path) : _options.onFile(entry)),
      onChange: () => _options.onChange(),
      onUp: () => void this._goUp(),
    })
    this.dialog = elementOf<HTMLDialogElement>(frameMarkup(_shell.texts, _shell.translate, _options))
    $('.files-place', this.dialog).replaceWith(this.list.element)
    this._pathField = $<HTMLInputElement>('.path-field', this.dialog)
    this._listen()

    // showModal throws for a dialog that isn't in the document, so it is appended first.
    _shell.root.append(this.dialog)
    this.dialog.showModal()
    this.list.element.focus()
    void this._showPlaces()
  }

  /**
   * The field's value is an index into the filters. Without the field the index is 0, which finds
   * nothing in a missing or empty list, and undefined then means all files.
   */
  filter(): DialogFilter | undefined {
    return this._options.filters?.[Number(this.dialog.querySelector<HTMLSelectElement>('.filter-field')?.value ?? 0)]
  }

  /**
   * Closing from code raises no cancel event, so this doesn't call itself through the listener.
   * The element is removed because every dialog builds its own.
   */
  close(paths: string[]): void {
    this.dialog.close()
    this.dialog.remove()
    this._settle(paths)
  }

  /**
   * Errors from the main process arrive worded in Chinese; translating them here puts them into
   * the window's language.
   */
  complain(error: unknown): void {
    this._showStatus(this._shell.translate((error as Error).message), true)
  }

  /**
   * Every change of folder comes through here. typedBefore is read at the moment of the call,
   * before any waiting, so that text typed during the wait can be told apart.
   */
  async go(path: string, typedBefore = this._pathField.value): Promise<void> {
    const { requests, texts } = this._shell
    // If folder A is asked for as 1 and B as 2, a late answer for A finds 2 in _asked and is
    // dropped, and so are its error and its end of the busy state.
    const question = ++this._asked
    this.list.element.ariaBusy = 'true'
    try {
      const view = await requests.listFolder(path, this.filter()?.extensions ?? null)
      // A slow folder never replaces the one that was opened after it.
      if (question !== this._asked) return
      // Nothing is changed before the listing has succeeded. After a failure the old folder, its
      // parent and its rows still belong together.
      this.folder = view.path
      this._parent = view.parent
      // Nor what was typed meanwhile.
      if (this._pathField.value === typedBefore) this._pathField.value = view.path
      this._showStatus(view.omitted > 0 ? texts.omitted(view.omitted) : '', false)
      // toggle answers whether the class is now on, which serves as the value of ariaCurrent. The
      // paths must be equal, so a folder inside a place marks none, while two places with one path
      // are both marked.
      for (const place of this.dialog.querySelectorAll<HTMLElement>('.place')) {
        place.ariaCurrent = String(place.classList.toggle('on', place.dataset.path === view.path))
      }
      const shown = this._options.foldersOnly ? view.entries.filter(({ isFolder }) => isFolder) : view.entries
      this.list.show(shown, texts.empty)
    } catch (error) {
      if (question === this._asked) this.complain(error)
    }
    if (question === this._asked) this.list.element.ariaBusy = null
  }

  private _listen(): void {
    const { dialog, _pathField: pathField } = this
    const folderName = dialog.querySelector<HTMLInputElement>('.folder-form input')!
    // The keys are the data-action values in frameMarkup. A button with a value that is missing
    // here would throw when clicked.
    const actions: Record<string, () => void> = {
      up: () => void this._goUp(),
      cancel: () => this.close([]),
      accept: this._options.onAccept,
      'new-folder': () => {
        $('.folder-form', dialog).toggleAttribute('hidden')
        folderName.focus()
      },
      'create-folder': () => void this._createFolder(folderName.value),
    }
    // Listens on the dialog as a whole because the places are filled in later. closest is needed
    // since a click may land on the drawing inside a button.
    dialog.addEventListener('click', event => {
      const target = event.target as HTMLElement
      const place = target.closest<HTMLElement>('.place')
      if (place) void this.go(place.dataset.path!)
      const action = target.closest<HTMLElement>('[data-action]')?.dataset.action
      if (action) actions[action]!()
    })
    dialog.addEventListener('keydown', event => {
      const field = event.target as HTMLElement
      // Enter also confirms a word in an input method, which must not accept the dialog. Enter
      // outside the input fields is left alone, so buttons keep their own behaviour.
      if (event.key !== 'Enter' || event.isComposing || !field.matches('input')) return
      event.preventDefault()
      if (field === pathField) void this._goTyped()
      else if (field === folderName) actions['create-folder']!()
      else this._options.onAccept()
    })
    pathField.addEventListener('paste', event => pasteLines(event, pathField))
    // Escape raises cancel. Without this the dialog would vanish while closed stayed unsettled,
    // and the caller would wait for ever.
    dialog.addEventListener('cancel', () => this.close([]))
    // The endings are applied by the main process, so another filter needs a new listing of the
    // same folder.
    dialog.querySelector('.filter-field')?.addEventListener('change', () => void this.go(this.folder))
  }

  private async _showPlaces(): Promise<void> {
    const places = await this._shell.requests.places()
    setMarkup($('.places', this.dialog), html`${places.map(place => placeMarkup(this._shell.texts, place))}`)
    // Skipped when a folder has been asked for while the places were loading. The empty string
    // stands for the untouched field, so a path typed in that time isn't overwritten.
    if (this._asked === 0) await this.go(places[0]!.path, '')
  }

  /**
   * The parent is null at a root and until the first listing has come; then there is nowhere to
   * go.
   */
  private async _goUp(): Promise<void> {
    if (this._parent !== null) await this.go(this._parent)
  }

  private async _goTyped(): Promise<void> {
    try {
      const found = await this._shell.requests.findTyped(this._pathField.value, this.folder)
      const [first] = found
      // A single folder is opened here. A single file, or several paths of either kind, goes to
      // the dialog's owner, and an empty field does nothing.
      if (found.length === 1 && first!.isFolder) await this.go(first!.path)
      else if (found.length > 0) this._options.onTyped(found.map(({ path }) => path))
    } catch (error) {
      this.complain(error)
    }
  }

  private async _createFolder(name: string): Promise<void> {
    try {
      // go reports its own failures, so the form is hidden once the folder has been made, even if
      // it can't be listed. When making it fails, the form stays with the name in it to be
      // corrected.
      await this.go(await this._shell.requests.createFolder(this.folder, name))
      $('.folder-form', this.dialog).hidden = true
    } catch (error) {
      this.complain(error)
    }
  }

  private _showStatus(text: string, isBad: boolean): void {
    const status = $('.status', this.dialog)
    status.textContent = text
    status.classList.toggle('bad', isBad)
  }
}

/** The field has one line; quotes keep the paths apart. */
function pasteLines(event: ClipboardEvent, field: HTMLInputElement): void {
  // Trimmed first, so one path copied with its line break still counts as one line and is pasted
  // in the usual way.
  const lines = (event.clipboardData?.getData('text/plain') ?? '').trim().split(/[\r\n]+/)
  if (lines.length < 2) return
  event.preventDefault()
  // The lines C:\a b and C:\c become "C:\a b" "C:\c", which findTyped takes apart again by the
  // quotes. This replaces the whole content of the field, not just the selection.
  field.value = lines.map(line => (line.includes('"') ? line : `"${line.trim()}"`)).join(' ')
}

/**
 * A drive is labelled with its path; every other name is a key of Texts, so a new kind of place
 * needs a text as well.
 */
const placeMarkup = (texts: Texts, { name, path }: Place) =>
  html`<button class="place" data-path="${path}" title="${path}">${name === 'drive' ? path : texts[name]}</button>`

function frameMarkup(texts: Texts, translate: ShellWindow['translate'], options: BrowserOptions) {
  const { filters = [], canCreateFolder, acceptLabel, nameField } = options
  // The title and the filter names come from the caller and are translated here, while texts is
  // already in the window's language.
  const title = translate(options.title)
  return html`
    <dialog class="browse" aria-label="${title}">
      <header>${title}</header>
      <div class="path-row">
        <button class="icon" data-action="up" title="${texts.up}" aria-label="${texts.up}">
          <svg viewBox="0 0 24 24" aria-hidden="true"><path d="M12 19V6M6 11.500L12 5.500l6 6"/></svg>
        </button>
        <input class="path-field" aria-label="${texts.path}" title="${texts.pathHint}" placeholder="${texts.pathHint}" spellcheck="false">
        ${canCreateFolder && html`<button data-action="new-folder">${texts.newFolder}</button>`}
      </div>
      <div class="folder-form" hidden>
        <input aria-label="${texts.newFolderName}" placeholder="${texts.newFolderName}" spellcheck="false">
        <button data-action="create-folder">${texts.create}</button>
      </div>
      <div class="columns">
        <nav class="places"></nav>
        <div class="files-place"></div>
      </div>
      ${
        nameField !== undefined &&
        html`<label class="name-row">${texts.fileName}<input class="name-field" value="${nameField}" spellcheck="false"></label>`
      }
      <footer>
        <span class="status" role="status"></span>
        ${
          filters.length > 0 &&
          html`<select class="filter-field" aria-label="${texts.fileType}">${filters.map(
            ({ name }, index) => html`<option value="${index}">${translate(name)}</option>`,
          )}</select>`
        }
        <button data-action="cancel">${texts.cancel}</button>
        <button class="accept main" data-action="accept">${acceptLabel}</button>
      </footer>
    </dialog>`
}
