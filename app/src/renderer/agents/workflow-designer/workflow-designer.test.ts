/*
 * Drives the workflow designer in a real page and checks the outcome in the services behind it or
 * in the requests that reach a model server. Each test opens its own page, with one model
 * connection and two agents saved beforehand, fills in the form by mouse and keyboard, and then
 * compares what was stored, sent or left in the fields. Saving and running go on after a press
 * returns, so results are awaited by polling, by a toast or by where the focus goes.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startModelServer } from '../../../../test/support/model-server'
import { openPage } from '../../../../test/support/page-window'
import type { Services } from '../../../main/services'

/**
 * Takes the address first and answers the function that `openPage` runs on the services. The
 * default address is for tests that don't run a workflow. The save isn't awaited, so the next line
 * relies on the connection being listed at once. The descriptions `甲的职责` and `乙的职责` later tell
 * whose request is whose.
 */
const withAgents =
  (baseURL = 'http://127.0.0.1:1/v1') =>
  ({ models, agents }: Services) => {
    void models.save({ name: '主力', model: 'm', provider: 'p', apiKey: 'k', baseURL, standalone: true })
    const modelConfigId = models.list().configs[0]!.id
    for (const name of ['甲', '乙']) agents.save({ name, description: `${name}的职责`, modelConfigId })
  }

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()
/**
 * Counts from 1, like the numbers that the rows show.
 */
const step = (page: Page, number: number) => page.locator('.workflow-step').nth(number - 1)
const toastWith = (page: Page, text: string) => page.locator('.toast', { hasText: text }).waitFor()

/**
 * The click fails if several visible buttons have this name, so the tests that use this keep to
 * one workflow.
 */
async function editFirst(page: Page): Promise<void> {
  await page.click('[data-shows=workflows]')
  await press(page, '编辑')
}

test('the runner asks the models in the order that the designer shows, also after it was changed', async () => {
  await using provider = await startModelServer(({ index }) => `答${index}`)
  const { page, services } = await openPage({ prepare: withAgents(provider.baseURL) })
  // Starts the stored workflow and answers the requests of this run alone. The server keeps those
  // of earlier runs, so the count before the start is taken first: the second run waits for 6 and
  // slices from 3.
  const asked = async (count: number) => {
    const [workflow] = services.workflows.list()
    const before = provider.requests.length
    services.run.startTask({ mode: 'workflow', workflowId: workflow!.id, message: '做标书' })
    await expect.poll(() => provider.requests.length).toBe(before + count)
    return provider.requests.slice(before).map(({ body }) => JSON.stringify(body.messages))
  }

  await page.click('[data-page=agents]')
  await page.click('[data-shows=workflows]')
  await page.fill('.designer [name=name]', '解析后编制')
  await page.fill('.designer [name=memoryText]', '预算三百万')
  // Adding a step puts the focus on its agent select. From the empty option, ArrowDown reaches 甲
  // in the first step and End reaches 乙 in the second.
  await press(page, '＋ 添加步骤')
  await page.keyboard.press('ArrowDown')
  await press(page, '＋ 添加步骤')
  await page.keyboard.press('End')
  await press(page, '＋ 添加步骤')
  await step(page, 3).locator('[name=type]').selectOption('manual')
  await step(page, 3).locator('[name=stepName]').fill('收尾')
  await step(page, 3).locator('[name=modelConfigId]').selectOption({ label: '主力（m）' })
  await press(page, '创建多Agent')
  await toastWith(page, '多Agent编排创建成功')
  const first = await asked(3)
  expect(first).toEqual([
    expect.stringContaining('甲的职责'),
    expect.stringContaining('乙的职责'),
    expect.stringContaining('收尾'),
  ])
  for (const request of first) expect(request).toContain('预算三百万')
  // The server numbers its answers from 0, so the second request holds the first step's answer.
  expect(first[1]).toContain('答0')

  await editFirst(page)
  // Twice from the keyboard, with the same button.
  await step(page, 3).getByTitle('上移').press('Enter')
  // Goes to whatever has the focus. The first press moved the step from 3 to 2, and this one
  // brings it to 1 only if the focus went along with the button.
  await page.keyboard.press('Enter')
  await expect.poll(() => step(page, 1).locator('[name=stepName]').inputValue()).toBe('收尾')
  await expect.poll(() => step(page, 1).getByTitle('上移').isDisabled()).toBe(true)
  // Another press would otherwise move the next step up.
  await expect.poll(() => step(page, 1).locator(':focus').getAttribute('name')).toBe('type')
  await press(page, '创建多Agent')
  await toastWith(page, '多Agent编排已更新')
  expect(await asked(3)).toEqual([
    expect.stringContaining('收尾'),
    expect.stringContaining('甲的职责'),
    expect.stringContaining('乙的职责'),
  ])
})

// Mends one fault after another, which fixes the order of the checks: name, steps, agent, model.
test('what is missing is said before anything is sent, and a step keeps what was chosen for its other type', async () => {
  const { page, services, asked } = await openPage({ prepare: withAgents() })
  await page.click('[data-page=agents]')
  await page.click('[data-shows=workflows]')
  const refused = async (message: string) => {
    await press(page, '创建多Agent')
    await toastWith(page, message)
  }
  await refused('请填写编排名称')
  await page.fill('.designer [name=name]', '流程')
  await refused('请至少添加一个执行步骤')
  await press(page, '＋ 添加步骤')
  await refused('存在未选择 Agent 的步骤，请补全或删除')
  await step(page, 1).locator('[name=agentId]').selectOption({ label: '甲' })
  await step(page, 1).locator('[name=type]').selectOption('manual')
  await refused('存在未选择模型的手动组合步骤')
  expect(asked.filter(({ name }) => name === 'workflowSave')).toEqual([])
  await step(page, 1).locator('[name=type]').selectOption('agent')
  // The agent select was taken away for the manual fields and drawn anew, so 甲 can only come from
  // the step that was kept.
  await expect.poll(() => step(page, 1).locator('[name=agentId] :checked').innerText()).toBe('甲')
  await press(page, '创建多Agent')
  await expect.poll(() => services.workflows.list()).toMatchObject([{ steps: [{ type: 'agent' }] }])
})

test('a memory file stays through an edit, is replaced by a new one and goes when it is removed', async () => {
  // `folder` is known only once `openPage` has answered; the function reads it later, when the
  // button is pressed.
  const { page, services, folder } = await openPage({
    answers: { pickFile: () => join(folder, '记忆.md') },
    // No agent has the id `gone`. The card says so, and the step can still be saved because the
    // select keeps the id.
    prepare: services => {
      withAgents()(services)
      const memoryFile = { name: '记忆.md', content: '旧' }
      services.workflows.save({ name: '流程', steps: [{ type: 'agent', agentId: 'gone' }], memoryFile })
    },
  })
  // The focus on the name field tells that the saving is over, and the store is read after that.
  const saved = async () => {
    await press(page, '创建多Agent')
    await page.locator('.designer [name=name]:focus').waitFor()
    return services.workflows.get(services.workflows.list()[0]!.id)!.memoryFile
  }
  // The file on disk differs from the stored content from the start, so an edit that read it again
  // without being asked would show.
  writeFileSync(join(folder, '记忆.md'), '新')
  await page.click('[data-page=agents]')
  await page.click('[data-shows=workflows]')
  await expect
    .poll(() => page.innerText('[data-panel=workflows] .card'))
    .toMatch(/🔀\s流程[\s\S]*1 步[\s\S]*1\. （Agent 已删除）[\s\S]*📄 记忆\.md/)
  await press(page, '编辑')
  expect(await saved()).toEqual({ name: '记忆.md', content: '旧' })
  await editFirst(page)
  await press(page, '选择 MD 文件')
  await toastWith(page, '已选择记忆文件：记忆.md')
  expect(await saved()).toEqual({ name: '记忆.md', content: '新' })
  await editFirst(page)
  await press(page, '移除')
  // The removal is an unsaved change, so beginning another edit asks first. Cancelling stays in
  // the form with the file removed, hence the null.
  await press(page, '编辑')
  await page.click('.above >> text=取消')
  expect(await saved()).toBeNull()
})

test('a list that arrives late leaves whoever fills in a step alone', async () => {
  const tools = Promise.withResolvers<unknown>()
  const { page } = await openPage({ prepare: withAgents(), answers: { toolList: () => tools.promise } })
  await page.click('[data-page=agents]')
  await page.click('[data-shows=workflows]')
  await press(page, '＋ 添加步骤')
  await step(page, 1).locator('[name=type]').selectOption('manual')
  const name = step(page, 1).locator('[name=stepName]')
  await name.pressSequentially('收尾')
  // The caret now stands between the two signs. A field drawn anew would lose it, and the next key
  // wouldn't give `收工尾`.
  await name.press('ArrowLeft')
  // A handle stays with this very element, whereas the locator would also find one that replaced
  // it.
  const field = await name.elementHandle()
  tools.resolve([])
  await page.locator('text=还没有可用工具').waitFor({ state: 'attached' })
  await page.keyboard.type('工')
  await expect.poll(() => name.inputValue()).toBe('收工尾')
  await expect.poll(() => field!.evaluate(element => element.isConnected)).toBe(true)
})
