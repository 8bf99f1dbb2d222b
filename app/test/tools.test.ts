/** The user's own tools in the life of the application. */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { startApplication } from './support/application'
import { leaveDialogs } from './support/dialogs'
import { scriptedPlugin } from './support/external'
import { callTools, startModelServer } from './support/model-server'
import { isRunning, pidIn } from './support/processes'
import { scratchDir } from './support/scratch'
import { scriptOf } from './support/tools'
import { openTools } from './support/tools-dialog'

/**
 * Without `file` it answers a price and writes to both logs. With `file` it starts a child that
 * never ends by itself and leaves the child's pid there, so a test can see whether ending the tool
 * ends its child too.
 */
const CODE = scriptOf(`
  console.log('日志一行')
  console.error('警告一行')
  if (!params.file) return { price: params.keyword + ' 4200', workDir: ctx.workDir }
  const child = require('child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 99)'])
  require('fs').writeFileSync(params.file, String(child.pid))`)

test('tools are made and imported by the page, called by an agent, and ended', async () => {
  // One file for the run that the user stops and one for the run that the application's end cuts
  // off.
  const [stopped, quit] = [join(scratchDir(), 'stopped'), join(scratchDir(), 'quit')]
  // The first answer calls three tools together. The second calls the price tool with a file,
  // which stays at work until the task is stopped, so no third answer is needed.
  await using provider = await startModelServer([
    callTools(['tool_price', { keyword: '钢筋' }], ['tool_echo', { text: '好' }], ['tool_pid', {}]),
    callTools(['tool_price', { keyword: '', file: stopped }]),
  ])
  const application = await startApplication()
  const { page } = application
  const { plugin, pids } = scriptedPlugin('own')
  const { baseURL } = provider
  await application.request('externalSavePlugin', plugin)
  await application.request('modelSave', {
    name: '甲',
    provider: 'p',
    model: 'm',
    apiKey: 'k',
    baseURL,
    standalone: true,
  })
  await page.reload()
  const press = (name: string) => page.getByRole('button', { name }).click()
  // Runs a tool from its card and answers the texts of the outcome's boxes: the result as JSON,
  // then the log and the warnings if there are any.
  const bench = async (name: string, value: string) => {
    await page
      .locator('.tool-list .card', { hasText: `tool_${name}` })
      .getByText('🧪 测试')
      .click()
    await page.fill('[data-value]', value)
    await press('▶ 运行测试')
    await page.getByText('✅ 调用成功').waitFor()
    const boxes = await page.locator('.tool-outcome textarea').allTextContents()
    await page.click('.dialog-head [data-close]')
    return boxes
  }

  await openTools(page)
  await press('➕ 新建工具')
  await page.fill('.dialog [name=name]', 'price')
  await page.fill('.dialog [name=desc]', '查价')
  await page.fill('.dialog [name=code]', CODE)
  await press('保存工具')
  // `workDir` is empty in a trial from the page; within a task, further down, it is a folder below
  // the application's home.
  expect(await bench('price', '水泥')).toEqual(['{"price":"水泥 4200","workDir":""}', '日志一行', '警告一行\n'])

  await press('📥 导入外部工具')
  await press('读取工具清单')
  await page.locator('.plugin-tools input').first().waitFor()
  // New tools come checked, so clicking from the third box on takes those off and leaves `echo`
  // and `pid`.
  await page.locator('.plugin-tools').evaluate(area => {
    for (const box of [...area.querySelectorAll('input')].slice(2)) box.click()
  })
  await press('导入选中')
  expect(await bench('echo', '嗨')).toEqual(['"own:嗨"'])
  await press('📥 导入外部工具')
  await press('读取工具清单')
  await page.locator('.plugin-tools input').first().waitFor()
  // The two tools imported before are tagged and no longer checked.
  await expect.poll(() => page.locator('.plugin-tools label:has(.tag) input:not(:checked)').count()).toBe(2)
  // The click now turns `pid` on and the new ones off, while `echo` stays off. So exactly one tool
  // is chosen, and it is one that can't be imported twice.
  await page.locator('.plugin-tools').evaluate(area => {
    for (const box of [...area.querySelectorAll('input')].slice(1)) box.click()
  })
  await press('导入选中')
  await page
    .locator('.toast.error', { hasText: '已导入 0 个工具，1 个没导入（pid：该工具（pid）已经导入过了' })
    .waitFor()
  await leaveDialogs(page)

  await page.click('[data-page=agents]')
  await page.fill('.dialog [name=name]', '助手')
  const fold = page.locator('.fold', { hasText: '🧰' })
  await fold.locator('summary').click()
  for (const box of await fold.getByRole('checkbox').all()) await box.check()
  await page.press('.dialog [name=name]', 'Enter')
  await page.locator('.toast', { hasText: 'Agent 已保存' }).waitFor()
  await page.click('.dialog-head [data-close]')
  await page.fill('#chat-input', '查钢筋')
  await page.press('#chat-input', 'Enter')

  // Once the pid is there, the second round has begun, so `requests[1]` exists and holds the
  // results of the first three calls.
  const grandchild = await pidIn(stopped)
  const { messages } = provider.requests[1]!.body
  expect(messages[0]!.content).toContain('工具名 tool_price')
  expect(messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.parse(content).result)).toEqual([
    { price: '钢筋 4200', workDir: expect.stringContaining(application.home) },
    'own:好',
    String(pids()),
  ])
  await page.click('#btn-stop')
  // Stopping the task must reach past the tool's process to the child that it started.
  await vi.waitFor(() => expect(isRunning(grandchild)).toBe(false))

  const listed = await application.request('toolList')
  const { id } = listed.ok ? listed.value.at(-1)! : expect.unreachable()
  // Not awaited, since this call has no end before the application quits. The `catch` keeps its
  // failure then from counting as an unhandled rejection.
  application.request('toolTest', { id, params: { keyword: '', file: quit } }).catch(() => {})
  const last = await pidIn(quit)
  // The application must leave with code 0 although a tool is still at work, and take that tool's
  // child with it.
  expect(await application.stop()).toBe(0)
  await vi.waitFor(() => expect(isRunning(last)).toBe(false))
  // The price tool ran four times: one trial, two calls by the agent and the run cut off by the
  // end. `echo` had a trial and a call, `pid` one call; the failed second import changed no count.
  expect(application.readRecord('tools:__guest__')).toMatchObject({
    registry: [{ calls: 4 }, { calls: 2 }, { calls: 1 }],
  })
})
