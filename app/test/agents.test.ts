/** Agents in the real window: a newcomer's first one, and one that moves to another computer. */
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { startModelServer } from './support/model-server'

const MOST_PRESSES = 40
// Both are long stories.
const TIMEOUT = 60_000

/** Goes there as people without a mouse do. */
async function tabTo(page: Page, selector: string, key = 'Tab'): Promise<void> {
  // Looks before it presses, so a control that has the focus already needs no key. The 40th look
  // is the last, which allows for 39 presses on the way; after that the error names the selector.
  for (let presses = 0; presses < MOST_PRESSES; presses++) {
    if (await page.locator(`${selector}:focus`).count()) return
    await page.keyboard.press(key)
  }
  throw new Error(`The keyboard doesn't reach ${selector}.`)
}

/**
 * The close button is in the dialog's head, before the fields, so going backwards is the short
 * way.
 */
async function closeDialog(page: Page): Promise<void> {
  await tabTo(page, '.dialog-head [data-close]', 'Shift+Tab')
  await page.keyboard.press('Enter')
}

test('a newcomer gets from the empty window to an answer and goes on, by keyboard alone', {
  timeout: TIMEOUT,
}, async () => {
  // One answer for each request, in order: the first for the connection test, the other two for
  // the two questions in the chat.
  await using provider = await startModelServer([['p'], '资质要求共九项。', '第三项是安全生产许可证。'])
  const { page } = await startApplication()
  const said = (text: string) => page.locator('#chat-messages', { hasText: text }).waitFor()

  await tabTo(page, '[data-page=models]')
  await page.keyboard.press('Enter')
  await tabTo(page, '[name=preset]')
  // Past one that needs the backend.
  for (let step = 0; step < 3; step++) await page.keyboard.press('ArrowDown')
  await tabTo(page, '[name=apiKey]')
  await page.keyboard.type('sk-typed')
  // The address comes before the key in the form, hence backwards.
  await tabTo(page, '[name=baseURL]', 'Shift+Tab')
  // Selects what the preset has filled in, so that typing replaces it instead of adding to it.
  await page.keyboard.press('Control+A')
  await page.keyboard.type(provider.baseURL)
  await tabTo(page, '.test')
  await page.keyboard.press('Enter')
  await page.locator('#saved-models .card.on').waitFor()
  await closeDialog(page)

  await tabTo(page, '[data-page=agents]')
  await page.keyboard.press('Enter')
  // No Tab comes first: the name field must have the focus as soon as the dialog opens, and Enter
  // in it must save.
  await page.keyboard.type('投标助手')
  await page.keyboard.press('Enter')
  await page.locator('.toast', { hasText: 'Agent 已保存' }).waitFor()
  await closeDialog(page)

  await tabTo(page, '#chat-input')
  await page.keyboard.type('资质要求有几项？')
  await page.keyboard.press('Enter')
  await said('资质要求共九项。')
  await said('任务完成')

  await tabTo(page, '[data-tab=tasks]')
  await page.keyboard.press('Enter')
  await tabTo(page, '#task-list button:has-text("续接")')
  await page.keyboard.press('Enter')
  await tabTo(page, '#chat-input', 'Shift+Tab')
  await page.keyboard.type('第三项是什么？')
  await page.keyboard.press('Enter')
  await said('第三项是安全生产许可证。')
  // The first answer has to be part of the last request. Without it the model would get the second
  // question with nothing to relate it to.
  expect(JSON.stringify(provider.requests.at(-1)!.body.messages)).toContain('资质要求共九项。')
})

test('an exported agent is there after the next start of another computer, with that one’s model', {
  timeout: TIMEOUT,
}, async () => {
  // Both computers save the same connection, each for itself, so the agent's model can be found
  // again by what it is rather than by an id.
  const connection = { name: '主力', provider: 'p', model: 'm', baseURL: 'http://127.0.0.1:1/v1', standalone: true }
  const here = await startApplication()
  const models = await here.request('modelSave', connection)
  const modelConfigId = models.ok && models.value.configs[0]!.id
  await here.request('agentSave', { name: '写手/一号', modelConfigId: modelConfigId || '', memoryRules: '宋体小四' })
  // The agent was saved by a request and not in the page, which shows it after loading again.
  await here.page.reload()
  await here.page.click('[data-page=agents]')
  await here.page.click('[data-shows=agents]')
  await here.page.getByRole('button', { name: '导出', exact: true }).click()
  // The slash in the agent's name can't stand in a file name and becomes an underscore. The name
  // inside the package keeps it, as the imported row shows below.
  const file = join(here.documents, '写手_一号.agent.json')
  await here.choose(file)
  await here.page.locator('.toast', { hasText: `Agent 已导出：${file}` }).waitFor()

  const there = await startApplication()
  await there.request('modelSave', connection)
  // Imports are taken in at the start, so the files are laid down while the application is
  // stopped.
  await there.stop()
  const imports = join(there.home, '.dsh', 'agent-imports')
  mkdirSync(imports, { recursive: true })
  copyFileSync(file, join(imports, 'agent.agent.json'))
  // A package without any content. It must be reported by name and must not keep the good one
  // beside it from being imported.
  writeFileSync(join(imports, '另一个.json'), '{}')
  await there.start()
  const told = there.page.getByRole('dialog', { name: '部分 Agent 未导入' })
  await told.getByText('另一个.json：不是有效的 Agent 迁移包').waitFor()
  await told.getByRole('button', { name: '知道了' }).click()
  await there.page.click('[data-page=agents]')
  await there.page.click('[data-shows=agents]')
  const row = there.page.locator('[data-panel=agents] .card')
  await expect.poll(() => row.innerText()).toMatch(/🤖\s写手\/一号[\s\S]*模型：主力（m）/)
  await row.getByRole('button', { name: '编辑' }).click()
  // The row shows only name and model, so the form is opened to see that the rules have come along
  // as well.
  await expect.poll(() => there.page.inputValue('[name=memoryRules]')).toBe('宋体小四')
})
