/**
 * Starts the whole application for a test, without a visible window, on folders of its own:
 *
 *   const application = await startApplication({ settings: { appTitle: '测试' } })
 *   await application.page.getByRole('button', { name: '系统设置' }).click()
 *
 * - `page` is the real page in the real window, as Playwright sees it; `request` sends one of its requests.
 * - `userDataDir`, `home` and `documents` are scratch folders; nothing outside them is touched.
 * - `opened()` tells which addresses and paths would have been opened outside the window.
 * - `choose(path, …)` answers the open file dialog. Menu and boxes are found like anything else on the page:
 *   `page.locator('.menu-title')`, `page.getByRole('dialog')`.
 * - `kill()` ends it as a power cut does, `stop()` in order; `start()` starts it again on the same folders.
 * - `records` and `settings` lie in the data folder before the first start; `readRecord` reads them afterwards.
 *
 * It ends with the test. A start takes about a second, so let one test follow a story rather than start anew.
 */
import { onTestFinished } from 'vitest'
import { type ApplicationOptions, RunningApplication } from './running-application'
import { scratchDir } from './scratch'

export async function startApplication(options?: ApplicationOptions): Promise<RunningApplication> {
  const folder = scratchDir()
  const application = await RunningApplication.start(folder, options)
  onTestFinished(async () => void (await application.stop()))
  return application
}
