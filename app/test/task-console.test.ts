/** Several tasks at once, in the real window. */
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { type Piece, startModelServer } from './support/model-server'
import { TEAM_CONNECTION } from './support/team-models'

/** Moments that the test decides about. */
const gate = () => Promise.withResolvers<void>()

// Both answers halt at the same two gates. So the reload surely falls between 开头 and 中段, and the
// stop of 甲 between 中段 and 结尾.
test('tasks go on while the window is reloaded; each opens with its process, and the rest of its answer arrives', async () => {
  const [afterReload, atTheEnd] = [gate(), gate()]
  async function* answer(name: string): AsyncGenerator<Piece> {
    yield { reasoning: `${name}要想一想` }
    yield `${name}的开头。`
    await afterReload.promise
    yield `${name}的中段。`
    await atTheEnd.promise
    yield `${name}的结尾。`
  }
  // One server serves both tasks and tells them apart by the request's messages: "写甲" leads to the
  // answer of 甲.
  await using provider = await startModelServer(({ body }) =>
    answer(/写([甲乙])/.exec(JSON.stringify(body.messages))![1]!),
  )
  const { page, request } = await openConsole(provider.baseURL)
  const chat = page.locator('#chat-messages')
  const card = (name: string) => page.locator('.task', { hasText: `写${name}` })
  const send = async (text: string) => {
    await page.fill('#chat-input', text)
    await page.press('#chat-input', 'Enter')
  }

  await send('写甲')
  await chat.getByText('甲的开头。').waitFor()
  await send('写乙')
  await chat.getByText('乙的开头。').waitFor()
  // The chat has gone over to the newer task, while 甲 runs on unseen.
  await expect.poll(() => chat.innerText()).not.toContain('甲')
  await expect.poll(() => page.innerText('#run-chip')).toBe('并行任务：2 个运行中')

  await page.reload()
  await card('甲').locator('.task-open').click()
  await page.locator('#process-body', { hasText: '甲的开头。' }).waitFor()
  // After the reload the process has the beginning, but the chat shows a notice that the task is
  // running. The notice must give way once the next piece arrives.
  await expect.poll(() => chat.innerText()).toContain('该任务正在执行中')
  afterReload.resolve()
  await chat.getByText('甲的中段。').waitFor()
  await expect.poll(() => chat.innerText()).not.toMatch(/该任务正在执行中|乙/)

  await page.click('[data-tab=tasks]')
  // Stopped while the second gate is still shut, so 甲 can't finish by itself and be taken for
  // done.
  await card('甲').getByRole('button', { name: '停止' }).click()
  await page.locator('#process-head').getByText('已停止').waitFor()
  await page.click('[data-tab=tasks]')
  await card('甲').getByText('已停止').waitFor()
  atTheEnd.resolve()
  await card('乙').getByText('已完成').waitFor()
  await card('乙').locator('.task-open').click()
  // The result of 乙 must be whole, though its first piece came before the reload and it wasn't the
  // task opened after it.
  await page.locator('#result-body', { hasText: '乙的开头。乙的中段。乙的结尾。' }).waitFor()
  const tasks = await request('taskList')
  // The newer task comes first.
  expect(tasks.ok && tasks.value.map(({ message, status }) => [message, status])).toEqual([
    ['写乙', 'done'],
    ['写甲', 'stopped'],
  ])
})

test('a model that fails says why in the chat, and the task can be continued', async () => {
  // Taken in order: the first request fails with 401, the second gets the text.
  await using provider = await startModelServer([{ status: 401, error: 'invalid <b>key</b>' }, '第二次成功。'])
  const { page } = await openConsole(provider.baseURL)
  const chat = page.locator('#chat-messages')
  await page.fill('#chat-input', '写标书')
  await page.click('#btn-send')
  await page.locator('.ending.bad', { hasText: '【执行失败】接口返回 HTTP 401' }).waitFor()
  // `innerText` has the tags only if they are shown as text; had the page taken them as markup,
  // "<b>" would be missing.
  await expect.poll(() => chat.innerText()).toContain('invalid <b>key</b>')
  await page.click('[data-tab=tasks]')
  await page.click('.task [data-do=continue]')
  await page.fill('#chat-input', '再试一次')
  await page.click('#btn-send')
  await chat.getByText('第二次成功。').waitFor()
  await chat.getByText('任务完成').waitFor()
  // `[\s\S]*` also spans line breaks, so this checks the order: the failed round stays above the
  // second one in the same chat.
  await expect
    .poll(() => chat.innerText())
    .toMatch(/写标书[\s\S]*任务失败 ❌[\s\S]*第 2 轮[\s\S]*再试一次[\s\S]*第 2 轮 · [\s\S]*第二次成功。/)
  await page
    .locator('#result-body', { hasText: /第 1 轮[\s\S]*该轮执行失败[\s\S]*第 2 轮（最新）[\s\S]*再试一次/ })
    .waitFor()
})

/** With one model, which the manual mode has chosen. */
async function openConsole(baseURL: string) {
  const application = await startApplication()
  const { page } = application
  await application.request('modelSave', { ...TEAM_CONNECTION, baseURL })
  // The model was saved by a request and not on the page, so the page starts afresh with it.
  await page.reload()
  await page.click('[data-mode=manual]')
  // Waits until a model is chosen, so that a test can send its first message at once.
  await page.waitForFunction(() => document.querySelector<HTMLSelectElement>('#tb-model')?.value !== '')
  // Bound, because the tests take `request` out of the object and would lose its `this`.
  return { page, request: application.request.bind(application) }
}
