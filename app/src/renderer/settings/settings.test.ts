import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openPage } from '../../../test/support/page-window'

const open = async (page: Page) => {
  await expect.poll(() => page.textContent('#version-label')).not.toBe('')
  await page.click('[data-page=settings]')
}

test('fields are saved, a number out of range is brought into it, and the dialog says so', async () => {
  const { page, services, toast } = await openPage()
  await open(page)
  await page.fill('[name=toolResultMaxChars]', '50')
  await page.fill('[name=backendPort]', '')
  await page.fill('[name=dshCommand]', ' ')
  await page.selectOption('[name=backendMode]', 'external')
  await page.uncheck('[name=kbEnabled]')
  await page.fill('[name=appTitle]', ' 某某<b>助手 ')
  await page.click('text=保存设置')
  await expect.poll(toast).toContain('工具结果写回上下文的最大字符数：50 → 800')
  expect(services.settings.getRaw()).toMatchObject({
    toolResultMaxChars: 800,
    backendPort: 3210,
    dshCommand: 'dsh',
    backendMode: 'external',
    kbEnabled: false,
  })
  await expect.poll(() => page.title()).toBe('某某<b>助手')
  await expect.poll(() => page.innerText('.app-title')).toBe('某某<b>助手')
  await page.click('[data-page=settings]')
  await expect.poll(() => page.inputValue('[name=toolResultMaxChars]')).toBe('800')
})

test('a save that fails keeps the dialog and what was typed', async () => {
  const { page, toast } = await openPage({ answers: { settingsSet: () => Promise.reject(new Error('磁盘已满')) } })
  await open(page)
  await page.fill('[name=appTitle]', '新名称')
  await page.click('text=保存设置')
  await expect.poll(toast).toBe('磁盘已满')
  await expect.poll(() => page.inputValue('[name=appTitle]')).toBe('新名称')
  await expect.poll(() => page.isEnabled('text=保存设置')).toBe(true)
})

test.each([
  ['nothing', '', '📋'],
  ['a long word', '企业智能', '企业'],
  ['a picture that is missing', '/gone/logo.png', '/g'],
  ['a file name without a folder', 'logo.png', 'lo'],
])('a logo of %s', async (_what, appBrand, shown) => {
  const { page } = await openPage({ prepare: ({ settings }) => void settings.set({ appBrand }) })
  await expect.poll(() => page.innerText('.app-logo')).toBe(shown)
})

test('a logo picture is read from its file', async () => {
  const picture = 'R0lGODlhAQABAAAAACwAAAAAAQABAAA='
  const { page, folder, services } = await openPage()
  const path = join(folder, 'logo.GIF')
  writeFileSync(path, Buffer.from(picture, 'base64'))
  services.settings.set({ appBrand: path })
  await page.reload()
  const logo = page.locator('.app-logo img')
  await expect.poll(() => logo.getAttribute('src')).toBe(`data:image/gif;base64,${picture}`)
  await expect.poll(() => page.getAttribute('.app-logo', 'title')).toBe(path)
})

test('a whitelisted script that changes counts no more until it is confirmed again, and the log tells the story', async () => {
  const { page, folder, toast } = await openPage()
  const script = join(folder, '清理.py')
  writeFileSync(script, 'print(1)')
  await open(page)
  const section = page.locator('#whitelist')
  await section.locator('#whitelist-path').fill(script)
  await section.locator('text=加入白名单').click()
  const card = section.locator('.card')
  await expect.poll(() => card.innerText()).toContain('已启用')
  await expect.poll(() => section.locator('#whitelist-path').inputValue()).toBe('')

  await card.locator('text=停用').click()
  await expect.poll(() => card.innerText()).toContain('已停用')
  writeFileSync(script, 'print(2)')
  await card.locator('text=启用').click()
  await expect.poll(toast).toContain('指纹不一致')
  await card.locator('text=重新确认').click()
  await expect.poll(toast).toContain('已按脚本当前内容重新确认指纹')
  await card.getByRole('button', { name: '启用' }).click()
  await expect.poll(() => card.innerText()).toContain('已启用（指纹一致')

  await section.locator('[data-audit]').check()
  const audit = section.locator('.audit')
  await expect.poll(() => audit.innerText()).toContain('（共 4 条，显示最近 4 条）')
  const actions = async () => (await audit.innerText()).match(/白名单(\w+)/g)
  await expect.poll(actions).toEqual(['白名单enable', '白名单reconfirm', '白名单disable', '白名单add'])
})

test('a double click makes one rule, and deletes one', async () => {
  const { page, folder, services, asked } = await openPage()
  await open(page)
  const section = page.locator('#local-commands')
  for (const [index, pattern] of ['甲', '乙', '丙'].entries()) {
    await section.locator('[name=pattern]').fill(pattern)
    await section.locator('[name=script]').fill(join(folder, 'a.py'))
    await section.locator('text=保存规则').dblclick()
    await section.locator('.card').nth(index).waitFor()
  }
  // A slow one: its second press meets the card that has moved up.
  await section.locator('[data-do=remove]').first().click()
  await expect.poll(() => section.locator('.card').count()).toBe(2)
  await section.locator('[data-do=remove]').first().dispatchEvent('click', { detail: 2 })
  await page.evaluate(() => quorAPI.localCommands())
  expect(asked.filter(({ name }) => name === 'localCommandsSave')).toHaveLength(3)
  expect(services.settings.getRaw().localCommands.map(({ pattern }) => pattern)).toEqual(['乙', '丙'])
})

test('a rule for a local command is made, edited and deleted', async () => {
  const { page, folder, services, toast } = await openPage()
  await open(page)
  const section = page.locator('#local-commands')
  const field = (name: string) => section.locator(`[name=${name}]`)
  const save = section.locator('text=保存规则')

  await save.click()
  await expect.poll(toast).toBe('请填写触发正则')
  await field('pattern').fill('录屏 (\\d+')
  await field('script').fill(join(folder, '录屏.py'))
  await save.click()
  await expect.poll(toast).toContain('正则')
  await expect.poll(() => field('pattern').inputValue()).toBe('录屏 (\\d+')
  await field('pattern').fill('录屏 (\\d+) 秒')
  await field('script').fill(join(folder, '录屏.py'))
  await field('args').fill('start\n\n {1} ')
  await save.click()
  await expect.poll(toast).toBe('规则已保存（命中即 0 token 直接执行）')
  const [rule] = services.settings.getRaw().localCommands
  expect(rule).toMatchObject({ name: '本地命令', argsTemplate: ['start', '{1}'], timeoutMs: 900_000 })

  await section.locator('text=填入表单修改').click()
  await expect.poll(() => field('args').inputValue()).toBe('start\n{1}')
  await field('name').fill('录屏')
  await save.click()
  await expect.poll(toast).toBe('规则已更新')
  expect(services.settings.getRaw().localCommands).toMatchObject([{ id: rule!.id, name: '录屏' }])

  await section.locator('text=填入表单修改').click()
  await section.locator('.card >> text=删除').click()
  await expect.poll(() => section.locator('.list').innerText()).toContain('暂无本地直呼规则')
  await expect.poll(() => field('pattern').inputValue()).toBe('')
})
