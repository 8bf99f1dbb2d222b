/** The application as a window among others on the user's desktop. */
import { once } from 'node:events'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { browserOn } from '../src/shell/profile-use'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { startModelServer } from './support/model-server'
import { isRunning } from './support/processes'
import { connect } from './support/running-application'

test('a second start brings the minimised window back, and a web address opens in the user’s browser', async () => {
  const application = await startApplication()
  const { page } = application
  // The state of the window is read and set through the DevTools protocol, since the page's own
  // scripts cannot minimise it.
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send('Browser.getWindowForTarget')
  const state = async () => (await session.send('Browser.getWindowForTarget')).bounds.windowState
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
  await expect.poll(state).toBe('minimized')

  // The second process has to end by itself with code 0, while the window of the first one goes
  // from minimised to normal.
  const [code] = await once(application.spawn(), 'exit')
  expect(code).toBe(0)
  await expect.poll(state).toBe('normal')

  const address = page.url()
  await page.evaluate(() => {
    // Only the web address may reach the user's browser. The file and script links are clicked in
    // the same way and must leave no entry, and the blank in the query arrives as %20.
    for (const href of ['https://example.invalid/a?b=c&d=e f', 'file:///etc/passwd', 'javascript:0']) {
      const link = Object.assign(document.createElement('a'), { href, target: '_blank' })
      document.body.append(link)
      link.click()
    }
    // This would lead the application's own window away. The address is opened outside instead,
    // and the page must still be at its old URL afterwards.
    location.href = 'http://example.invalid/script'
  })
  await expect
    .poll(() => application.opened())
    .toEqual([{ address: 'https://example.invalid/a?b=c&d=e%20f' }, { address: 'http://example.invalid/script' }])
  expect(page.url()).toBe(address)
})

test('each entry of the side menu and of the File menu opens a dialog of its own, and the last one quits', async () => {
  const application = await startApplication()
  const { page } = application
  // A set counts a repeated heading once, so two entries that open the same dialog make the final
  // count too small.
  const titles = new Set<string>()
  const readDialog = async () => {
    titles.add(await page.innerText('#modal-root h2'))
    await page.locator('#modal-root [data-close]').first().click()
  }
  const choose = async (name: string) => {
    await page.getByRole('menuitem', { name: 'File' }).click()
    await page.getByRole('menuitem', { name }).click()
  }
  // The label is filled in only after loading, so waiting for it keeps the first click from coming
  // too early.
  await expect.poll(() => page.textContent('#version-label')).not.toBe('')
  for (const entry of await page.locator('#menu .menu-item').all()) {
    await entry.click()
    await readDialog()
  }
  for (const name of ['整体封装', '封装并另存', '导入封装包', '重新设置']) {
    await choose(name)
    await readDialog()
  }
  // The File menu gives four of these headings, which leaves twelve for the side menu.
  expect(titles.size).toBe(16)

  // The window may be gone before the click is confirmed.
  choose('退出').catch(() => {})
  await expect.poll(() => application.log()).toContain('[main] window closed')
  expect(await application.stop()).toBe(0)
})

test('a page that only takes long comes back by itself when its user waits', async () => {
  const application = await startApplication()
  const { page } = application
  const session = await page.context().newCDPSession(page)
  // The mark is set before the endless loop, so it later tells whether this is still the same
  // document. The call cannot return while the loop runs, so it is not awaited, and its rejection
  // is swallowed.
  page.evaluate('window.marked = true; for (;;);').catch(() => {})
  // The message box runs in a browser with a profile folder of its own. The port file in that
  // folder is what the test connects by, so it has to exist first.
  const portFile = join(application.userDataDir, 'browser-message', 'DevToolsActivePort')
  await expect.poll(() => existsSync(portFile)).toBe(true)
  const box = await connect(portFile)
  const wait = box.contexts()[0]!.pages()[0]!.getByRole('button', { name: '继续等待' })
  await wait.waitFor()
  // The box may be gone before the click is confirmed.
  wait.click().catch(() => {})
  await expect.poll(() => box.isConnected()).toBe(false)
  // The session was opened before the page hung, and through it the loop can be ended from
  // outside. The page then answers again without being loaded anew.
  await session.send('Runtime.terminateExecution')
  await expect.poll(() => application.log()).toContain('[main] 界面已恢复响应')
  expect(await page.evaluate('marked')).toBe(true)
  expect(application.log()).not.toContain('用户选择重新加载界面')
})

test('work goes on when the browser crashes, and only a window that somebody closes ends the application', async () => {
  // The model's answer is held back until this promise resolves, so the crash is certain to come
  // before the task can finish.
  const goOn = Promise.withResolvers<void>()
  await using models = await startModelServer(async () => {
    await goOn.promise
    return '写好了'
  })
  const application = await startApplication()
  const profile = join(application.userDataDir, 'browser')
  // The process is looked up at each call, because after the first crash another browser runs on
  // the same profile.
  const crash = () => process.kill(browserOn(profile)!, 'SIGKILL')
  const connection = { name: 'M', provider: 'p', model: 'm', apiKey: 'k', baseURL: models.baseURL, standalone: true }
  await application.request('modelSave', connection)
  const { id } = answered(await application.request('taskStart', { mode: 'manual', message: '写周报' }))
  // The answer is released only once the new window is there. From here on the page is read from
  // the application each time, as the earlier one died with its browser.
  await application.nextWindow(async () => crash())
  goOn.resolve()
  const status = async () => answered(await application.request('taskGet', id)).status
  await expect.poll(status).toBe('done')
  await application.page.getByText('写周报').first().waitFor()
  // Loading it anew is no end.
  await application.page.reload()

  // The second crash does not lead straight to a new window: a question appears first, in a
  // browser on the same profile, and has to be answered.
  await application.nextWindow(async () => {
    const portFile = join(profile, 'DevToolsActivePort')
    crash()
    await expect.poll(() => existsSync(portFile)).toBe(true)
    const question = (await connect(portFile)).contexts()[0]!.pages()[0]!
    await question.getByText('浏览器连续意外退出').waitFor()
    // The port file of the question's browser is removed before the click, so that one found
    // afterwards belongs to the reopened window.
    rmSync(portFile)
    // The question may be gone before the click is confirmed.
    question
      .getByRole('button', { name: '重新打开界面' })
      .click()
      .catch(() => {})
  })
  expect(await status()).toBe('done')
  // Unlike the crashes and the reload, closing the page counts as the user's own act, and the
  // process has to end after it.
  await application.page.close()
  await expect.poll(() => application.log()).toMatch(/window closed/)
  await expect.poll(() => isRunning(application.pid)).toBe(false)
})
