import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { leaveDialogs } from '../../../test/support/dialogs'
import { openPage } from '../../../test/support/page-window'

test('a project is made, becomes the current one, and another can be chosen', async () => {
  const { page, folder, toast } = await openPage({ answers: { pickFolder: () => folder } })
  const create = async (name: string) => {
    await page.click('[data-page=project]')
    await page.click('text=选择文件夹')
    await page.fill('[name=name]', name)
    await page.click('text=创建项目文件夹')
    await page.locator('.dialog').waitFor({ state: 'detached' })
  }
  await create('甲 & "乙"'.replaceAll('"', "'"))
  await expect.poll(toast).toBe('项目创建成功')
  await create('丙')
  expect(existsSync(join(folder, '丙'))).toBe(true)
  await expect.poll(() => page.innerText('#current-project')).toBe('项目：丙')

  await page.click('[data-page=project]')
  await page.click('.projects .card:first-child')
  await expect.poll(() => page.innerText('#current-project')).toBe("项目：甲 & '乙'")
})

test('a name that no folder can have is refused, and what was typed stays', async () => {
  const { page, folder, toast } = await openPage({ answers: { pickFolder: () => folder } })
  mkdirSync(join(folder, 'base'))
  await page.click('[data-page=project]')
  await page.click('text=选择文件夹')
  await page.fill('[name=name]', 'a/b?')
  await page.click('text=创建项目文件夹')
  await expect.poll(toast).toBe('项目名称包含非法字符')
  await expect.poll(() => page.inputValue('[name=name]')).toBe('a/b?')
  expect(existsSync(join(folder, 'a'))).toBe(false)
  await expect.poll(() => page.innerText('#current-project')).toBe('项目：未创建')
})

test('a late answer leaves the dialog alone that has taken the place of the one that asked', async () => {
  const { promise: late, resolve: answer } = Promise.withResolvers<unknown>()
  const { page, toast } = await openPage({ answers: { projectCreate: () => late } })
  await page.click('[data-page=project]')
  await page.fill('[name=name]', '甲')
  await page.click('text=创建项目文件夹')
  await leaveDialogs(page)
  await page.click('[data-page=settings]')
  answer({ projects: [], currentProjectId: null })
  await expect.poll(toast).toBe('项目创建成功')
  await expect.poll(() => page.innerText('.dialog h2')).toBe('系统设置')
})
