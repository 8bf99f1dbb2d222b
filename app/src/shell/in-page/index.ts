/**
 * The shell's part in the window. It draws above the page, in a shadow root that the page's styles don't reach, and runs
 * beside the page's scripts, which can't reach it either.
 */
import type { MessageBox } from '../contract'
import type { OverlayEvents } from '../overlay-protocol'
import { openChannel } from './channel'
import { chooseFiles, chooseSavePath } from './file-dialog'
import { createMenuBar } from './menu-bar'
import { askQuestion } from './message-box'
import { watchPage } from './page-habits'
import { requestsOver, type ShellWindow } from './shell-window'
import { STYLES } from './styles'
import { textsIn } from './texts'

/** The main process writes Chinese; `translate` turns that into the user's language. */
export function startOverlay(language: 'zh' | 'en' = 'zh', translate = (text: string) => text): void {
  const { request, on } = openChannel()
  if (window !== window.top) return
  const requests = requestsOver(request)
  watchPage(requests)
  addEventListener('pagehide', () => void requests.leaving())
  const ready = firstElement().then(() => {
    const shell: ShellWindow = { root: createRoot(), texts: textsIn(language), translate, requests }
    return { shell, menuBar: createMenuBar(shell) }
  })
  on('menus', menus => void ready.then(({ menuBar }) => menuBar.show(menus as OverlayEvents['menus'])))
  on('dialog', event => void ready.then(({ shell }) => openDialog(shell, event as OverlayEvents['dialog'])))
}

async function openDialog(shell: ShellWindow, { id, view }: OverlayEvents['dialog']): Promise<void> {
  const answer =
    view.kind === 'message'
      ? await askQuestion(shell, translated(view.box, shell.translate))
      : view.kind === 'open'
        ? await chooseFiles(shell, view.dialog)
        : await chooseSavePath(shell, view.dialog)
  await shell.requests.closeDialog(id, answer)
}

const translated = (box: MessageBox, translate: ShellWindow['translate']): MessageBox => ({
  ...box,
  title: translate(box.title),
  message: translate(box.message),
  detail: box.detail && translate(box.detail),
  buttons: box.buttons.map(translate),
})

/** The script begins before there is anything to draw in. */
async function firstElement(): Promise<void> {
  if (document.documentElement) return
  await new Promise<void>(resolve => {
    const observer = new MutationObserver(() => {
      observer.disconnect()
      resolve()
    })
    observer.observe(document, { childList: true })
  })
}

function createRoot(): ShadowRoot {
  const host = document.createElement('oltrane-shell')
  host.translate = false
  const root = host.attachShadow({ mode: 'open' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(STYLES)
  root.adoptedStyleSheets = [sheet]
  // Keys pressed in the shell's boxes mean nothing to the page below.
  for (const type of ['keydown', 'keyup', 'keypress', 'paste'])
    host.addEventListener(type, event => event.stopPropagation())
  document.documentElement.append(host)
  return root
}
