/** A message box in a small window of its own, for the moment when the page can't show one. */
import { join } from 'node:path'
import { startBrowser } from './browser'
import type { MessageBox, WindowOptions } from './contract'
import { Overlay } from './overlay'

export async function askBeside(box: MessageBox, options: WindowOptions): Promise<number> {
  const browser = await startBrowser({
    ...options,
    // The page's own browser may be the one that hangs.
    profileDir: join(options.userDataDir, 'browser-message'),
    title: box.title,
    width: 480,
    height: 280,
  })
  const { page, pageId, ended } = browser
  page.tell('Page.enable')
  page.tell('Runtime.enable')
  const nothing = async () => {}
  const overlay = new Overlay({ page, frameId: pageId, language: options.language, run: nothing, onResized: nothing })
  void ended.then(() => overlay.dismissAll())
  const answer = await overlay.messageBox(box)
  await browser.close()
  return answer
}
