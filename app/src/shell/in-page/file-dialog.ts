/** The dialogs that choose files and folders, and a place to save to. One serves every system. */
import { $ } from '../../drawing/dom'
import { elementOf, html, setMarkup } from '../../drawing/html'
import type { DialogFilter, OpenDialog, SaveDialog } from '../contract'
import type { FolderEntry, Place } from '../overlay-protocol'
import { createFileList, type FileList } from './file-list'
import { askQuestion } from './message-box'
import type { ShellWindow } from './shell-window'
import type { Texts } from './texts'

/** The part that both dialogs share: places, path, rows, filters and the buttons. */
interface Browser {
  dialog: HTMLDialogElement
  list: FileList
  folder(): string
  filter(): DialogFilter | undefined
  go(path: string): Promise<void>
  complain(error: unknown): void
  close(paths: string[]): void
  closed: Promise<string[]>
}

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

export async function chooseFiles(shell: ShellWindow, options: OpenDialog): Promise<string[]> {
  const { choose, several = false } = options
  const { texts } = shell
  const takesFolders = choose !== 'file'

  const browser = createBrowser(shell, {
    title: options.title,
    filters: choose === 'folder' ? [] : options.filters,
    several,
    foldersOnly: choose === 'folder',
    canCreateFolder: choose === 'folder',
    acceptLabel: texts.open,
    onChange: paint,
    onFile: ({ path }) => browser.close([path]),
    onTyped: paths => {
      if (paths.length > 1 && !several) browser.complain(new Error(texts.onlyOne))
      else if (choose === 'folder') browser.complain(new Error(texts.notAFolder))
      else browser.close(paths)
    },
    onAccept: accept,
  })
  const button = $<HTMLButtonElement>('.accept', browser.dialog)
  // Until the folder has been read there is nothing to take.
  button.disabled = true

  function paint(): void {
    const chosen = browser.list.chosen()
    const current = takesFolders && chosen.length === 0
    button.textContent = current ? texts.chooseThisFolder : takesFolders ? texts.choose : texts.open
    button.disabled = !current && chosen.length === 0
    $('.status', browser.dialog).textContent = several && chosen.length > 1 ? texts.chosen(chosen.length) : ''
  }

  function accept(): void {
    const chosen = browser.list.chosen()
    const [first] = chosen
    if (!first) browser.close([browser.folder()])
    else if (takesFolders || chosen.every(({ isFolder }) => !isFolder)) browser.close(chosen.map(({ path }) => path))
    else if (chosen.length === 1) void browser.go(first.path)
    else browser.complain(new Error(texts.notTheseFiles))
  }

  return browser.closed
}

export async function chooseSavePath(shell: ShellWindow, options: SaveDialog): Promise<string[]> {
  const { texts, requests } = shell
  const browser = createBrowser(shell, {
    title: options.title,
    filters: options.filters,
    canCreateFolder: true,
    acceptLabel: texts.save,
    nameField: options.defaultName,
    onChange: () => {
      const [chosen] = browser.list.chosen()
      if (chosen && !chosen.isFolder) name.value = chosen.name
    },
    onFile: () => void save(),
    onTyped: ([path]) => {
      name.value = path ?? ''
      void save()
    },
    onAccept: () => void save(),
  })
  const name = $<HTMLInputElement>('.name-field', browser.dialog)
  // The name without its ending is what most people change.
  name.focus()
  name.setSelectionRange(0, options.defaultName.replace(/\.[^.]*$/, '').length)

  async function save(): Promise<void> {
    try {
      const { path, exists } = await requests.saveTarget(
        browser.folder(),
        name.value,
        browser.filter()?.extensions ?? [],
      )
      if (!exists || (await agreesToReplace(shell, path))) browser.close([path])
    } catch (error) {
      browser.complain(error)
    }
  }

  return browser.closed
}

async function agreesToReplace(shell: ShellWindow, path: string): Promise<boolean> {
  const { texts } = shell
  const answer = await askQuestion(shell, {
    kind: 'warning',
    title: texts.replaceTitle,
    message: texts.replaceQuestion(path.split(/[\\/]/).pop()!),
    detail: texts.replaceDetail,
    buttons: [texts.replace, texts.cancel],
    defaultButton: 1,
  })
  return answer === 0
}

function createBrowser({ root, texts, translate, requests }: ShellWindow, options: BrowserOptions): Browser {
  const { filters = [], foldersOnly = false } = options
  const list = createFileList({
    several: options.several ?? false,
    onOpen: entry => (entry.isFolder ? void go(entry.path) : options.onFile(entry)),
    onChange: () => options.onChange(),
    onUp: () => void goUp(),
  })
  const dialog = elementOf<HTMLDialogElement>(frameMarkup(texts, translate, options))
  $('.files-place', dialog).replaceWith(list.element)

  const pathField = $<HTMLInputElement>('.path-field', dialog)
  const status = $('.status', dialog)
  const filterField = dialog.querySelector<HTMLSelectElement>('.filter-field')
  const filter = () => filters[Number(filterField?.value ?? 0)]
  let folder = ''
  let parent: string | null = null
  let asked = 0
  let settle: (paths: string[]) => void
  const closed = new Promise<string[]>(resolve => {
    settle = resolve
  })

  function close(paths: string[]): void {
    dialog.close()
    dialog.remove()
    settle(paths)
  }

  function complain(error: unknown): void {
    status.textContent = translate((error as Error).message)
    status.classList.add('bad')
  }

  async function go(path: string, typedBefore = pathField.value): Promise<void> {
    const question = ++asked
    list.element.ariaBusy = 'true'
    try {
      const view = await requests.listFolder(path, filter()?.extensions ?? null)
      // A slow folder never replaces the one that was opened after it.
      if (question !== asked) return
      folder = view.path
      parent = view.parent
      // Nor what was typed meanwhile.
      if (pathField.value === typedBefore) pathField.value = folder
      status.textContent = view.omitted > 0 ? texts.omitted(view.omitted) : ''
      status.classList.remove('bad')
      for (const place of dialog.querySelectorAll('.place')) {
        place.classList.toggle('on', (place as HTMLElement).dataset.path === folder)
      }
      list.show(foldersOnly ? view.entries.filter(({ isFolder }) => isFolder) : view.entries, texts.empty)
    } catch (error) {
      if (question === asked) complain(error)
    }
    if (question === asked) list.element.ariaBusy = null
  }

  async function goUp(): Promise<void> {
    if (parent !== null) await go(parent)
  }

  async function goTyped(): Promise<void> {
    try {
      const found = await requests.findTyped(pathField.value, folder)
      const [first] = found
      if (found.length === 1 && first!.isFolder) await go(first!.path)
      else if (found.length > 0) options.onTyped(found.map(({ path }) => path))
    } catch (error) {
      complain(error)
    }
  }

  async function createFolder(name: string): Promise<void> {
    try {
      await go(await requests.createFolder(folder, name))
      folderForm?.setAttribute('hidden', '')
    } catch (error) {
      complain(error)
    }
  }

  const folderForm = dialog.querySelector('.folder-form')
  const folderName = dialog.querySelector<HTMLInputElement>('.folder-form input')
  const actions: Record<string, () => void> = {
    up: () => void goUp(),
    cancel: () => close([]),
    accept: options.onAccept,
    'new-folder': () => {
      folderForm?.toggleAttribute('hidden')
      folderName?.focus()
    },
    'create-folder': () => void createFolder(folderName!.value),
  }
  dialog.addEventListener('click', event => {
    const target = event.target as HTMLElement
    const place = target.closest<HTMLElement>('.place')
    if (place) void go(place.dataset.path!)
    const action = target.closest<HTMLElement>('[data-action]')?.dataset.action
    if (action) actions[action]!()
  })
  dialog.addEventListener('keydown', event => {
    const field = event.target as HTMLElement
    if (event.key !== 'Enter' || event.isComposing || !field.matches('input')) return
    event.preventDefault()
    if (field === pathField) void goTyped()
    else if (field === folderName) actions['create-folder']!()
    else options.onAccept()
  })
  pathField.addEventListener('paste', event => {
    const lines =
      event.clipboardData
        ?.getData('text/plain')
        .trim()
        .split(/[\r\n]+/) ?? []
    if (lines.length < 2) return
    // The field has one line; quotes keep the paths apart.
    event.preventDefault()
    pathField.value = lines.map(line => (line.includes('"') ? line : `"${line.trim()}"`)).join(' ')
  })
  dialog.addEventListener('cancel', () => close([]))
  filterField?.addEventListener('change', () => void go(folder))

  root.append(dialog)
  dialog.showModal()
  list.element.focus()
  void requests.places().then(places => {
    setMarkup($('.places', dialog), html`${places.map(place => placeMarkup(texts, place))}`)
    if (asked === 0) return go(places[0]!.path, '')
  })
  return { dialog, list, folder: () => folder, filter, go, complain, close, closed }
}

const placeMarkup = (texts: Texts, { name, path }: Place) =>
  html`<button class="place" data-path="${path}" title="${path}">${name === 'drive' ? path : texts[name]}</button>`

function frameMarkup(texts: Texts, translate: ShellWindow['translate'], options: BrowserOptions) {
  const { filters = [], canCreateFolder, acceptLabel, nameField } = options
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
