/** The dialogs that choose files and folders, and a place to save to. One serves every system. */
import { $ } from '../../drawing/dom'
import type { OpenDialog, SaveDialog } from '../contract'
import { FileBrowser } from './file-browser'
import { askQuestion } from './message-box'
import type { ShellWindow } from './shell-window'

/**
 * Gives the chosen paths, or an empty list when the user cancels. FileBrowser does the moving
 * about; the functions here decide what may be taken.
 */
export async function chooseFiles(shell: ShellWindow, options: OpenDialog): Promise<string[]> {
  const { choose, several = false } = options
  const { texts } = shell
  // True for any mode but plain files. It makes an empty selection mean the folder on show.
  const takesFolders = choose !== 'file'

  const browser = new FileBrowser(shell, {
    title: options.title,
    filters: choose === 'folder' ? [] : options.filters,
    several,
    foldersOnly: choose === 'folder',
    canCreateFolder: choose === 'folder',
    acceptLabel: texts.open,
    onChange: paint,
    onFile: ({ path }) => browser.close([path]),
    // A single folder never gets here, as FileBrowser opens it. So in folder mode a single path
    // must be something else, which explains the complaint.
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
    // With nothing marked, a dialog that takes folders offers the current one and keeps its button
    // enabled; one for files disables it.
    const current = takesFolders && chosen.length === 0
    button.textContent = current ? texts.chooseThisFolder : takesFolders ? texts.choose : texts.open
    button.disabled = !current && chosen.length === 0
    $('.status', browser.dialog).textContent = several && chosen.length > 1 ? texts.chosen(chosen.length) : ''
  }

  function accept(): void {
    const chosen = browser.list.chosen()
    const [first] = chosen
    // Nothing marked can only be accepted where folders are taken, as paint disables the button
    // otherwise.
    if (!first) browser.close([browser.folder])
    else if (takesFolders || chosen.every(({ isFolder }) => !isFolder)) browser.close(chosen.map(({ path }) => path))
    else if (chosen.length === 1) void browser.go(first.path)
    else browser.complain(new Error(texts.notTheseFiles))
  }

  return browser.closed
}

export async function chooseSavePath(shell: ShellWindow, options: SaveDialog): Promise<string[]> {
  const { texts, requests } = shell
  const browser = new FileBrowser(shell, {
    title: options.title,
    filters: options.filters,
    canCreateFolder: true,
    acceptLabel: texts.save,
    nameField: options.defaultName,
    // Marking a file offers its name for replacing. Marking a folder leaves the typed name alone.
    onChange: () => {
      const [chosen] = browser.list.chosen()
      if (chosen && !chosen.isFolder) name.value = chosen.name
    },
    onFile: () => void save(),
    // A path from the path field goes whole into the name field; saveTarget resolves it, so it may
    // lie outside the folder on show.
    onTyped: ([path]) => {
      name.value = path ?? ''
      void save()
    },
    onAccept: () => void save(),
  })
  // The callbacks above use this constant, so none of them may run before the constructor has
  // returned.
  const name = $<HTMLInputElement>('.name-field', browser.dialog)
  // The name without its ending is what most people change.
  name.focus()
  // Only the last ending is left out: for data.tar.gz the first 8 characters, data.tar, are
  // selected.
  name.setSelectionRange(0, options.defaultName.replace(/\.[^.]*$/, '').length)

  // Closes only with a path that is free or that the user agreed to replace. After a refusal or an
  // error the dialog stays open with the name as it was.
  async function save(): Promise<void> {
    try {
      const { path, exists } = await requests.saveTarget(browser.folder, name.value, browser.filter()?.extensions ?? [])
      if (!exists || (await agreesToReplace(shell, path))) browser.close([path])
    } catch (error) {
      browser.complain(error)
    }
  }

  return browser.closed
}

/**
 * The answer is the index of a button, so the order of the buttons matters: only 0 replaces, and
 * the default, 1, is to cancel. The question shows just the last part of the path, whichever slash
 * it uses.
 */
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
