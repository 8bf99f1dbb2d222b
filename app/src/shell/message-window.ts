/** A message box in a small window of its own, for the moment when the page can't show one. */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startBrowser } from './browser'
import type { Session } from './connection'
import type { MessageBox, WindowOptions } from './contract'
import { Overlay } from './overlay'
import type { WindowFrame } from './window-frame'

const SIZE = { width: 480, height: 230 }

export async function askBeside(box: MessageBox, options: WindowOptions, main: WindowFrame): Promise<number> {
  // The page's own browser may be the one that hangs.
  const profileDir = join(options.userDataDir, 'browser-message')
  const browser = await startBrowser({
    ...options,
    profileDir,
    // Only what the overlay draws is translated.
    title: options.language === 'zh' ? box.title : options.title,
    ...SIZE,
    position: await main.positionFor(SIZE),
  })
  const { page, pageId, ended } = browser
  page.tell('Page.enable')
  page.tell('Runtime.enable')
  const nothing = async () => {}
  const overlay = new Overlay({ page, frameId: pageId, language: options.language, run: nothing, onResized: nothing })
  void ended.then(() => overlay.dismissAll())
  await documentIsThere(page)
  const answer = await overlay.messageBox(box)
  await browser.close()
  // So short a run leaves megabytes behind that no later one clears away.
  await rm(profileDir, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  return answer
}

/** A box that opens sooner goes with the empty document that every window begins with. */
async function documentIsThere(page: Session): Promise<void> {
  const expression = "location.protocol === 'file:' && document.readyState === 'complete'"
  for (;;) {
    const { result } = await page.send<{ result: { value: boolean } }>('Runtime.evaluate', { expression })
    if (result.value) return
    await wait(20)
  }
}
