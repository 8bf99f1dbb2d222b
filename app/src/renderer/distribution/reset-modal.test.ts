/*
 * Puts real leftovers on the disk, a removed tool with a key and a replaced skill, and opens the
 * reset dialog with them. The dialog must name what a reset keeps and list the leftovers by kind,
 * and its button must delete them after a confirmation. A second tool that is still installed has
 * to survive this.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openPage } from '../../../test/support/page-window'
import { listLeftovers } from '../../main/application/leftovers'

test('the dialog says what a reset leaves, and empties what earlier deletions have left', async () => {
  let data = ''
  const { page, push, services } = await openPage({
    prepare({ tools, userDataDir }) {
      data = userDataDir
      const definition = { name: '询价', description: '查价', runtime: 'http' as const, params: [] }
      const http = {
        baseUrl: 'http://127.0.0.1:9/',
        method: 'GET' as const,
        headers: { Authorization: 'Bearer sk-left' },
      }
      const ids = ['询价', '留下'].map(name => tools.install({ ...definition, name, http }).id)
      tools.remove(ids[0]!)
      mkdirSync(join(userDataDir, 'skills-backup', '旧技能'), { recursive: true })
      writeFileSync(join(userDataDir, 'skills-backup', '旧技能', 'SKILL.md'), '旧')
    },
  })
  // The list is read from the prepared folders, so the counts below test the search on the disk as
  // well as the dialog.
  await push('menuReset', { leftovers: await listLeftovers(services) })
  const dialog = page.locator('.dialog')
  await expect.poll(() => dialog.innerText()).toMatch(/不会清空[\s\S]*含密钥[\s\S]*工具、编排[\s\S]*三元组知识库/)
  await expect.poll(() => dialog.innerText()).not.toContain('初始状态')
  const left = page.locator('.leftovers')
  await expect
    .poll(() => left.locator('li').allInnerTexts())
    .toEqual(['已删除的工具（含其中的密钥）：1', '被替换的旧版本技能：1', '工具与编排的调用日志：1'])
  await left.locator('button').click()
  await page.locator('[role=alertdialog] .main').click()
  // The box is removed only after a successful answer, so the folders can be read from here on.
  await left.waitFor({ state: 'detached' })
  expect(readdirSync(join(data, 'tools'))).toEqual(services.tools.list().map(({ id }) => id))
  expect(readdirSync(join(data, 'skills-backup'))).toEqual([])
  expect(services.tools.list().map(({ name }) => name)).toEqual(['留下'])
})
