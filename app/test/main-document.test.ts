/** Several agents write one Word document, and the user steers them from the window. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { chineseLeft } from './support/chinese-left'
import { type Agents, actingAs, LONG_TEXT, runsInsertScript, saves } from './support/document-tasks'
import { startModelServer } from './support/model-server'
import { pictureService } from './support/pictures'
import { paragraphsOf, writeDocx } from './support/word'

/**
 * Sets up an application whose agents are played by one scripted model server. The agents are
 * saved in the order of the object's keys and their ids returned in that order, which makes it the
 * order of the steps. The server is closed when the calling test ends.
 */
async function applicationWith(agents: Agents, lang: string) {
  const server = await startModelServer(actingAs(agents))
  onTestFinished(() => server.close())
  const application = await startApplication({ env: { QUOR_VANE_LANG: lang } })
  const connection = { name: 'M', provider: 'p', model: 'm', apiKey: 'k', baseURL: server.baseURL, standalone: true }
  const { id: modelConfigId } = answered(await application.request('modelSave', connection)).configs[0]!
  // The numbers tell the two pictures apart: they come back as `<11>` and `<33>` in the paragraphs
  // of the finished document.
  const { baseUrl } = await pictureService({ 基坑: 11, 塔吊: 33 })
  const [service] = answered(await application.request('externalSaveHttp', { name: '图库', baseUrl })).httpServices
  const agentIds: string[] = []
  for (const name of Object.keys(agents)) {
    // Just the agent that collects pictures is given the picture service.
    const pluginIds = name === '图片归集' ? [service!.id] : []
    const saved = await application.request('agentSave', { name, description: '做事', modelConfigId, pluginIds })
    // Saving answers with the whole list, from which the new agent is picked by its name.
    agentIds.push(answered(saved).find(agent => agent.name === name)!.id)
  }
  const taskOf = async (id: string) => answered(await application.request('taskGet', id))
  return { application, server, agentIds, taskOf }
}

test('a workflow drafts, takes back a marked copy, and puts pictures under the marks', async () => {
  // The parts are handed over as 10, 2 and the one without a number. The document must have them
  // as 一, 二, 十, so they are ordered by number; sorted as text, 10 would come before 2.
  const 编写 = () => saves({ '方案.内容10.md': '# 十', '方案.内容2.md': '## 二', '方案.内容.md': `# 一\n${LONG_TEXT}` })
  const agents = { 编写, 图片归集: () => '', 图片插入: runsInsertScript }
  const { application, server, agentIds, taskOf } = await applicationWith(agents, 'zh')
  const { page } = application
  const steps = agentIds.map(agentId => ({ type: 'agent' as const, agentId }))
  const [workflow] = answered(await application.request('workflowSave', { name: '标书', steps }))
  // The workflow was saved by a request and not in the window, so the page is loaded again before
  // it is chosen there.
  await page.reload()
  await page.click('[data-mode=workflow]')
  await page.selectOption('#tb-workflow', workflow!.id)
  await page.click('#tb-mainfile')
  await page.fill('.dialog [name=name]', '方案.docx')
  await page.click('.dialog .main')
  await page.fill('#chat-input', '写方案')
  await page.click('#btn-send')

  const dialog = page.locator('.dialog:has(.step-confirm)')
  await expect
    .poll(() => dialog.innerText())
    .toContain('第 1 步（编写） 已完成，主载体文件：主载体文件已由本步骤 Agent 真实创建')
  const { id } = answered(await application.request('taskList'))[0]!
  const { path } = (await taskOf(id)).mainFile!
  expect(paragraphsOf(path)).toEqual(['一', LONG_TEXT, '二', '十'])

  const marks = ['在此插入图片：基坑', '在此插入图片：无图', '在此插入图片：塔吊']
  // The user's copy has the same name but lies in another folder. It carries three marked
  // paragraphs and a fourth mark, given separately, whose markup must stay text.
  const marked = writeDocx(
    join(application.home, '方案.docx'),
    marks.map(text => `!${text}`),
    ['!<b>表内</b>'],
  )
  await dialog.locator('[data-do=attach]').click()
  await application.choose(marked)
  // The document so far must be kept as a backup before the marked copy takes its place.
  await expect
    .poll(() => dialog.locator('.attached').innerText())
    .toMatch(/方案\.docx\.标注前备份[\s\S]*4\. 第1段｜<b>表内<\/b>/)
  // Neither a click beside the dialog nor another dialog opened over it may lose the question or
  // the attached copy.
  await page.mouse.click(5, 400)
  await page.evaluate(() => window.openModal(window.modalShell('别的', window.html`对话`)))
  await page.click('[data-close]')
  await dialog.locator('.attached .notice').waitFor()
  // The count has not grown, so the next step has not begun while the question is open.
  expect(server.requests).toHaveLength(2)
  await dialog.locator('[data-do=continue]').click()

  // One click on continue leads to the question after step 3, so step 2 has not stopped for one.
  await expect.poll(() => dialog.innerText()).toMatch(/第 3 步（图片插入） 已完成.*真实修改（大小 \d+ → \d+ 字节）/)
  expect(server.requests[2]!.body.messages[0]!.content).toContain('标注4｜第1段｜文字：<b>表内</b>')
  // Each picture stands where its mark was, with its title below. The mark for which the service
  // has no picture stays as text.
  expect(paragraphsOf(path)).toEqual(['<11>', '基坑', marks[1], '<33>', '塔吊'])
  await dialog.locator('[data-do=stop]').click()
  await expect.poll(() => taskOf(id)).toMatchObject({ status: 'stopped', error: '用户在主载体文件校验后选择停止' })
  // Stopping the task keeps the document that was written so far.
  expect(existsSync(path)).toBe(true)
})

test('tasks that wait ask one after the other, in English, and outlast a reload, a kill and a quit', async () => {
  const { application, agentIds, taskOf } = await applicationWith({ '<i>Reader</i>': () => 'ok' }, 'en')
  const path = writeDocx(join(application.home, '<img src=x>.docx'), ['!标注'])
  // The same agent takes both steps, which puts a question between them.
  const steps = { mode: 'multi' as const, agentIds: [agentIds[0]!, agentIds[0]!] }
  const params = { ...steps, attachments: [{ name: 'a', path }] }
  // The page is looked up at each call, because the application is started again further down and
  // a page kept from before would be of no use.
  const dialog = () => application.page.locator('.dialog:has(.step-confirm)')
  const isAsked = (message: string) => expect.poll(() => dialog().innerText()).toContain(`Task: ${message}`)
  const ids: string[] = []
  // The first task opens the dialog. Those after it wait their turn and announce themselves with a
  // toast, so the order of the questions is fixed.
  for (const message of ['one', 'two', 'three', 'four']) {
    ids.push(answered(await application.request('taskStart', { ...params, message })).id)
    if (ids.length === 1) await isAsked('one')
    else await application.page.locator('.toast', { hasText: `Another task (${message})` }).waitFor()
  }
  const { page } = application
  await expect
    .poll(() => dialog().innerText())
    .toMatch(/Step 1 \(<i>Reader<\/i>\) is done and has not changed[\s\S]*<img src=x>\.docx/)
  await dialog().locator('[data-do=attach]').click()
  await application.choose(path)
  await expect.poll(() => dialog().innerText()).toContain('1. paragraph 1 | 标注')
  await expect.poll(() => chineseLeft(page)).toEqual([])

  // The second task is stopped while it waits, so the dialog must pass from the first straight to
  // the third.
  await application.request('taskStop', ids[1]!)
  await dialog().locator('[data-do=continue]').click()
  await isAsked('three')
  const goOn = () => application.request('taskConfirmStep', { taskId: ids[0]!, action: 'continue' })
  // The confirmation is sent again at each poll, past the window, until the first task is done;
  // the dialog meanwhile belongs to the third.
  await expect.poll(async () => (await goOn()) && (await taskOf(ids[0]!)).status).toBe('done')
  await page.reload()
  await isAsked('three')
  await application.request('taskStop', ids[2]!)
  await isAsked('four')
  // A task that waits for its confirmation still counts as running.
  expect((await Promise.all(ids.map(taskOf))).map(({ status }) => status)).toEqual([
    'done',
    'stopped',
    'stopped',
    'running',
  ])

  // Both ways of ending meet the same task. After the kill it is continued until it asks again,
  // and that question is the one the quit interrupts.
  for (const [end, told] of [
    ['kill', '等待您确认'],
    ['stop', '退出软件'],
  ] as const) {
    if (end === 'kill') await application.kill()
    else expect(await application.stop()).toBe(0)
    await application.start()
    expect(await taskOf(ids[3]!)).toMatchObject({ status: 'failed', error: expect.stringContaining(told) })
    // No attachment is sent along, so the path in the dialog shows that the task has kept its
    // document.
    await application.request('taskStart', { ...steps, message: 'again', continueTaskId: ids[3] })
    await expect.poll(() => dialog().innerText()).toContain(path)
  }
})
