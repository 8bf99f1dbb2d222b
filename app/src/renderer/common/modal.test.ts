/*
 * Drives the page's dialogs in a browser window through Playwright, with real presses and keys.
 * Each test starts from `openPage`, then brings up dialogs either by calling functions on `window`
 * or by pushing menu events. What stands in front is read back from the page and polled, because
 * closing may first wait for an answer and so ends later than the press.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage } from '../../../test/support/page-window'
// Tells what stands on the window.
import type {} from '../app'

/** Opens a dialog with one field through the functions that other scripts of the window use. */
const openDialog = (page: Page, title: string, noClose = false) =>
  page.evaluate(
    ([heading, fixed]) => {
      const { html, modalShell, openModal } = window
      openModal(modalShell(heading, html`<input><button data-close>关闭</button>`), { noClose: fixed })
    },
    [title, noClose] as const,
  )
/**
 * Dialogs that wait behind stay in the document, so only visible headings count. A question from
 * `confirmBox` has no `h2` and doesn't appear here.
 */
const titles = (page: Page) => page.locator('.dialog h2:visible').allInnerTexts()

test('one dialog is seen at a time; a press beside it closes it, one that begins inside does not', async () => {
  const { page } = await openPage()
  await openDialog(page, '甲')
  await openDialog(page, '乙 <b>')
  await expect.poll(() => titles(page)).toEqual(['乙 <b>'])

  // The mask listens for `mousedown` on itself alone. A press that starts on the heading and is
  // released at 5,5 therefore leaves 乙 open, as when a selection is dragged too far.
  await page.hover('.dialog h2')
  await page.mouse.down()
  await page.mouse.move(5, 5)
  await page.mouse.up()
  await expect.poll(() => titles(page)).toEqual(['乙 <b>'])
  await page.mouse.click(5, 5)
  await expect.poll(() => titles(page)).toEqual(['甲'])
  await page.mouse.click(5, 5)
  await expect.poll(() => titles(page)).toEqual([])

  await openDialog(page, '丙', true)
  await page.mouse.click(5, 5)
  await expect.poll(() => titles(page)).toEqual(['丙'])
  // The ✕ in the head carries `data-close` too, so the text picks the button in the body.
  await page.click('.dialog [data-close] >> text=关闭')
  await expect.poll(() => titles(page)).toEqual([])
})

test('what was typed outlasts other dialogs, and is given up only by who says so', async () => {
  const { page, push } = await openPage()
  await openDialog(page, '甲')
  await page.fill('.dialog input', '半个')
  await push('menuExportPackage', {})
  await push('menuReset', { leftovers: [] })
  // The reset dialog was pushed last and is in front. The first two presses close untouched
  // dialogs; the third meets the typed 半个 and raises the question that is cancelled below.
  for (const title of ['重新设置', '封装并另存', '甲']) {
    await expect.poll(() => titles(page)).toEqual([title])
    await page.mouse.click(5, 5)
  }
  await page.click('.mask.above >> text=取消')
  await expect.poll(async () => [await titles(page), await page.inputValue('.dialog input')]).toEqual([['甲'], '半个'])

  // What was stored is nobody's loss.
  await page.evaluate(() => window.forgetEdits(document.querySelector('.dialog')!))
  // Typing after `forgetEdits` counts as a new change, so closing asks again.
  await page.fill('.dialog input', '整个')
  await page.click('.dialog [data-close] >> text=关闭')
  await page.click('.mask.above .main')
  await expect.poll(() => titles(page)).toEqual([])
})

test('what two quick presses ask for opens once', async () => {
  const { page } = await openPage()
  await openDialog(page, '甲')
  await openDialog(page, '甲')
  // `void` keeps `evaluate` from returning the promises, the first of which stays open until
  // Escape. The second call finds its question standing and adds none.
  await page.evaluate(() => void [window.confirmBox('删除？'), window.confirmBox('删除？')])
  await page.keyboard.press('Escape')
  await page.click('.dialog [data-close] >> text=关闭')
  await expect.poll(() => page.locator('.mask').count()).toBe(0)
})

test('a dialog that is at work keeps its place when the menu asks for it again', async () => {
  // An answer that never comes keeps the dialog busy, so the second push is stacked on it instead
  // of replacing it: two masks.
  const { page, push } = await openPage({ answers: { appBuildPackage: () => new Promise(() => {}) } })
  await push('menuBuildPackage', {})
  await page.evaluate(() => document.querySelector('#package-path')!.setAttribute('value', '/封装'))
  await page.click('.dialog >> text=开始封装')
  await push('menuBuildPackage', {})
  await expect.poll(() => page.locator('.mask').count()).toBe(2)
})

test('whoever leaves is asked about a request that is half written', async () => {
  const { page, push, asked } = await openPage({ answers: { appLeave: () => true } })
  const hasLeft = () => asked.some(({ name }) => name === 'appLeave')
  await page.fill('#chat-input', '半句')
  await push('menuQuit', {})
  await page.click('.mask.above >> text=取消')
  await expect.poll(async () => [hasLeft(), await page.inputValue('#chat-input')]).toEqual([false, '半句'])
  // A lone space counts as nothing written, so no question holds up `appLeave`.
  await page.fill('#chat-input', ' ')
  await push('menuQuit', {})
  await expect.poll(hasLeft).toBe(true)
})

test('the keyboard stays in the dialog, and returns to where it was', async () => {
  const { page } = await openPage()
  await page.focus('[data-page=project]')
  await page.keyboard.press('Enter')
  for (let presses = 0; presses < 12; presses++) {
    await page.keyboard.press('Tab')
    await expect.poll(() => page.evaluate(() => document.activeElement?.closest('#page'))).toBeNull()
  }
  await page.focus('[data-close]')
  await page.keyboard.press('Enter')
  // `closeModal` gives the focus back to the element that had it when the dialog opened.
  await expect.poll(() => page.evaluate(() => (document.activeElement as HTMLElement).dataset.page)).toBe('project')
})
