/** A folder for results, from the menu to the disk, in the real window. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'

// Playwright's locators are strict: if a double press opened two dialogs, the next button would be
// found twice and the press would fail.
test('somebody who presses everything twice makes a project, which is still the current one after a restart', async () => {
  const application = await startApplication()
  await application.page.getByRole('button', { name: '创建新文件' }).dblclick()
  await application.page.getByRole('button', { name: '选择文件夹' }).dblclick()
  // The folder has to be shown before it is confirmed, since the project is made in whichever one
  // is current.
  await expect.poll(() => application.page.inputValue('dialog.browse .path-field')).toBe(application.documents)
  await application.page.getByRole('button', { name: '选择当前文件夹' }).dblclick()
  await expect.poll(() => application.page.inputValue('.dialog [name=folder]')).toBe(application.documents)
  await application.page.fill('.dialog [name=name]', '大厦投标')
  await application.page.getByRole('button', { name: '创建项目文件夹' }).dblclick()
  await application.page.locator('.dialog').waitFor({ state: 'detached' })
  expect(existsSync(join(application.documents, '大厦投标'))).toBe(true)

  await application.stop()
  await application.start()
  // Taken only after the new start, as a locator belongs to the page it was made from. The name
  // must therefore come from what was stored.
  const chip = application.page.locator('#current-project')
  await expect.poll(() => chip.innerText()).toBe('项目：大厦投标')
  await expect.poll(() => chip.getAttribute('title')).toBe(join(application.documents, '大厦投标'))
})
