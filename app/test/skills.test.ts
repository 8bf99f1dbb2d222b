/** Skills in the real window: uploaded and managed in their dialog, and written by a model. */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { expect, test, vi } from 'vitest'
import type { QuorAPI } from '../src/main/requests'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { chineseLeft } from './support/chinese-left'
import { callTools, type Reply, startModelServer } from './support/model-server'
import { skillText, writeFiles } from './support/skills'

/**
 * An empty PYTHON falls back to the path too, because of || instead of ??.
 */
const env = { PYTHON: process.env.PYTHON || '/usr/bin/python3' }

// Goes through the dialog in one window, and the steps build on each other: the skill "folder"
// from the first uploads is the one that fails in the batch, and "zipped" is the one promoted to
// "ours".
test('skills are uploaded, overwritten, switched, promoted and deleted, and reports wait their turn', async () => {
  const application = await startApplication({ env })
  const { page, documents } = application
  // The markup in "folder" has to show up as text. "lost" mentions a script that isn't there and
  // "needy" imports a module that isn't installed, so these two get reports.
  writeFiles(documents, {
    'folder/SKILL.md': skillText('folder', '<i>甲</i>'),
    'single.md': skillText('single'),
    'a/SKILL.md': skillText('a'),
    'b/SKILL.md': skillText('b'),
    'lost/SKILL.md': `${skillText('lost')}运行 scripts/gone.py`,
    'needy/SKILL.md': skillText('needy'),
    'needy/scripts/run.py': 'import needy',
  })
  writeFileSync(join(documents, 'zipped.zip'), zipSync({ 'top/SKILL.md': strToU8(skillText('zipped')) }))
  // Matched exactly, or "a" would find the rows of other skills as well.
  const row = (name: string) => page.locator('.skill', { has: page.getByText(name, { exact: true }) })
  // The press waits until the button is enabled, so an upload can't begin while an earlier one
  // still blocks it. The file dialog is answered after that.
  const upload = async (action: string, ...names: string[]) => {
    await page.press(`[data-do=${action}]:enabled`, 'Space')
    await application.choose(...names.map(name => join(documents, name)))
  }
  await page.click('[data-page=skills]')
  for (const source of ['zipped.zip', 'folder', 'single.md']) {
    await upload('upload', source)
    await row(source.split('.')[0]!).waitFor()
  }
  // The tags themselves must be readable. Had they been taken as markup, innerText would give 甲
  // alone.
  await expect.poll(() => row('folder').innerText()).toContain('<i>甲</i>')
  await expect.poll(() => page.textContent('#tb-skdev-base')).toContain('改进「single」')

  writeFiles(documents, { 'single.md': skillText('single', '第二版') })
  await upload('upload', 'single.md')
  // The name is taken by now, so the upload asks first, in a dialog above the dialog.
  await page.locator('.mask.above .main').press('Space')
  await row('single').getByText('第二版').waitFor()
  await row('single').locator('.switch').click()
  await row('single').getByText('已禁用').waitFor()
  await row('single').getByText('删除').click()
  await page.click('.mask.above .main')
  await row('single').waitFor({ state: 'detached' })
  await page.click('[data-do=promote]')
  await page.selectOption('.dialog select', 'zipped')
  await page.fill('.dialog input', 'ours')
  await page.press('.dialog input', 'Enter')
  await row('ours').getByText('系统技能').waitFor()
  await page.click('[data-do=sync]')
  await page.getByText('已同步 0 个系统技能').waitFor()

  // Listens before the batch begins, so no report can be missed, and leaves a mark on the body for
  // each skill reported.
  await page.evaluate(() => {
    const { quorAPI } = window as unknown as { quorAPI: QuorAPI }
    quorAPI.on('skillReport', ({ name }) => document.body.setAttribute(`data-reported-${name}`, ''))
  })
  // "folder" is installed already and makes the one failure; the other four succeed.
  await upload('batch', 'lost', 'folder', 'needy', 'a', 'b')
  await page.click('.dialog-foot .main')
  // Both reports are there while the result of the batch is still open. They must not push it
  // aside: they follow one at a time, "lost" first and "needy" after the way back to the list.
  await page.locator('[data-reported-lost][data-reported-needy]').waitFor()
  await page.getByText('成功 4 个，失败 1 个').waitFor()
  await page.click('.dialog-foot .main')
  await page.getByText('scripts/gone.py — 未随包上传').waitFor()
  await page.click('text=返回技能列表')
  await page.getByText('pip install needy').waitFor()
  await page.click('text=返回技能列表')
  await row('needy').waitFor()
})

/**
 * Starts an application whose model answers from the given array, one reply per request. The
 * caller keeps the array and adds to it before the step that needs a reply. With none left the
 * model stalls, which keeps a round running until it is stopped.
 */
async function developer(replies: Reply[], lang: string) {
  const server = await startModelServer(() => replies.shift() ?? [{ stall: true }])
  const application = await startApplication({ env: { ...env, QUOR_VANE_LANG: lang } })
  const connection = { name: 't', provider: 't', model: 'm', baseURL: server.baseURL, apiKey: 'k', standalone: true }
  const modelConfigId = answered(await application.request('modelSave', connection)).configs[0]!.id
  // The connection was saved behind the back of the window, which learns of it by loading again.
  await application.page.reload()
  const dir = join(application.userDataDir, 'skill-dev', 'adder')
  const save = (file: string, content: string): [string, object] => ['save_file', { path: join(dir, file), content }]
  // The result of the last tool call, as the application passed it on to the model. Throws while
  // the newest request ends in something that isn't JSON, so it has to be retried where the
  // request may still be on its way.
  const lastResult = () => JSON.parse(server.requests.at(-1)!.body.messages.at(-1)!.content)
  return { application, server, modelConfigId, dir, save, lastResult, [Symbol.asyncDispose]: server.close }
}

test('a model writes and mends a skill, an agent uses it, and it is improved from the chat', async () => {
  const replies: Reply[] = []
  await using world = await developer(replies, 'zh')
  const { application, server, modelConfigId, dir, save, lastResult } = world
  const { page, userDataDir } = application
  const script = join(dir, 'scripts', 'add.py')
  // Three rounds: a script with a syntax error that is compiled, the mended script that is run,
  // and a closing text. The error has to get back to the model in between.
  replies.push(
    callTools(save('scripts/add.py', 'print(40 +'), ['run_script', { script, args: ['-m', 'py_compile'] }]),
    callTools(save('scripts/add.py', 'print(40 + 2)'), save('SKILL.md', skillText('adder')), [
      'run_script',
      { script },
    ]),
    [{ reasoning: '想一想' }, '<b>好了</b>'],
  )
  await page.click('[data-page=skills]')
  await page.click('[data-do=develop]')
  await page.fill('[name=name]', 'adder')
  await page.fill('[name=requirement]', '做加法')
  await page.click('.dialog-foot .main')
  await page.locator('[data-do=install]').waitFor()
  await page.click('[data-do=install]')
  // The second request carries the results of the first round, the last one those of the second:
  // 40 + 2 printed as 42.
  expect(server.requests[1]!.body.messages.at(-1)!.content).toContain('SyntaxError')
  expect(lastResult()).toMatchObject({ success: true, stdout: '42\n' })
  await page.click('.dialog [data-close]')

  // Asks anew at each call, so that the skill can be compared before and after its improvement.
  const adder = async () => answered(await application.request('skillList')).find(({ name }) => name === 'adder')!
  const { id } = await adder()
  const installed = join(application.home, '.dsh', 'skills', 'adder')
  answered(await application.request('projectCreate', { baseDir: application.documents, name: '输出' }))
  answered(await application.request('agentSave', { name: '会计', modelConfigId, skillIds: [id] }))
  await page.reload()
  replies.push(callTools(['run_script', { script: join(installed, 'scripts', 'add.py') }]), '是四十二')
  await page.selectOption('#tb-agent', { index: 1 })
  await page.fill('#chat-input', '算一下')
  await page.press('#chat-input', 'Enter')
  await page.locator('#result-body').getByText('是四十二').waitFor()
  expect(lastResult().stdout).toBe('42\n')

  // Holds the answer between its halves until goOn is called, so that another task can be opened
  // while the first is still being written.
  const { promise: looked, resolve: goOn } = Promise.withResolvers<void>()
  const halves = async function* () {
    yield '前半'
    await looked
    yield '后半'
    yield* callTools(save('SKILL.md', skillText('adder', '第二版')))
  }
  replies.push(halves())
  await page.click('[data-mode=skdev]')
  await page.selectOption('#tb-skdev-base', 'adder')
  await page.fill('#chat-input', '改得更好')
  await page.press('#chat-input', 'Enter')
  await page.locator('.skdev-log').getByText('前半').waitFor()
  // The newest task comes first: 0 is the improvement, 1 the chat with the agent.
  const openCard = async (nth: number) => {
    await page.click('[data-tab=tasks]')
    await page.locator('.task-open').nth(nth).click()
  }
  await openCard(1)
  await page.locator('#result-body').getByText('是四十二').waitFor()
  goOn()
  // Once the result of saving is back, the second half has surely been received. Without this
  // wait, its absence from the view of the other task would prove nothing.
  await vi.waitFor(() => expect(lastResult().rel).toBe('SKILL.md'))
  for (const area of ['#chat-messages', '#panel-process'])
    await expect.poll(() => page.textContent(area)).not.toContain('后半')
  await openCard(0)
  // Back in its own task the text is complete, including the half that came while it was out of
  // sight, and nothing of the chat is mixed in.
  for (const area of ['#chat-messages', '#panel-process']) {
    await page.locator(area).getByText('前半后半').waitFor()
    await expect.poll(() => page.textContent(area)).not.toContain('四十二')
  }

  await page.click('#process-head [data-do=stop]')
  await page.locator('#result-body').getByText('用户已停止').waitFor()
  // The queue is empty, so the model stalls here. Stopping has to close that request and not just
  // change the view.
  await vi.waitFor(() => expect(server.requests.at(-1)!.closedAt).not.toBeNull())
  // The new SKILL.md is written by now, but in the development folder: a stopped round installs
  // nothing.
  expect((await adder()).description).toBe('Does adder')
  replies.push('已经写完')
  await page.click('[data-tab=tasks]')
  await page.getByText('继续修改：第 2 轮').click()
  await page.getByText('技能更新完成：已自动覆盖安装原技能「adder」（共 2 个文件）').waitFor()
  // The id stays the same, so the agent that was given this skill still has it.
  expect(await adder()).toMatchObject({ id, description: '第二版' })
  await page.locator('#result-body').getByText('技能更新已自动安装').waitFor()
  await expect.poll(() => page.locator('#result-body [data-do=install]').count()).toBe(0)
  // The second version saved just SKILL.md; the script must survive from the first. The replaced
  // skill is kept as a backup.
  expect(readFileSync(join(installed, 'scripts', 'add.py'), 'utf8')).toBe('print(40 + 2)')
  expect(readdirSync(join(userDataDir, 'skills-backup'))).toEqual([expect.stringMatching(/^adder-/)])
})

test('in English: an improvement under the name of another skill replaces nothing, a refused start keeps its text, and a restart its result', async () => {
  const replies: Reply[] = []
  await using world = await developer(replies, 'en')
  const { application, save, modelConfigId } = world
  const { page, home } = application
  writeFiles(join(home, '.dsh', 'skills'), {
    'adder/SKILL.md': skillText('adder'),
    'other/SKILL.md': skillText('other'),
  })
  await page.reload()
  // Markup that must stay text, followed by 10,000 characters without a space, which would widen
  // the panel if they weren't wrapped.
  const said = `<img src=x>${'长'.repeat(10_000)}`
  const usage = { prompt_tokens: 5, completion_tokens: 1 }
  // The improvement of "adder" calls itself "other", a name that another installed skill has.
  // Installing it without asking would overwrite that one.
  replies.push(callTools(save('SKILL.md', skillText('other', 'new')), save('scripts/图.txt', '')), [said, { usage }])
  const send = async () => {
    await page.fill('#chat-input', 'better')
    await page.press('#chat-input', 'Enter')
  }
  await page.click('[data-mode=skdev]')
  await page.selectOption('#tb-skdev-base', 'adder')
  await send()
  await page.getByText('The skill was not installed by itself').waitFor()
  expect(readFileSync(join(home, '.dsh', 'skills', 'other', 'SKILL.md'), 'utf8')).toBe(skillText('other'))
  await expect.poll(() => page.innerText('#chat-messages')).not.toContain('has replaced')
  await page.click('[data-sub=process]')
  await expect.poll(() => page.textContent('[data-line=text]')).toBe(said)
  await expect.poll(() => page.textContent('.skdev-log > :first-child')).toMatch(/^📁/)
  // Zero means that nothing sticks out sideways.
  await expect.poll(() => page.$eval('#process-body', body => body.scrollWidth - body.clientWidth)).toBe(0)
  await expect.poll(() => chineseLeft(page)).toEqual([])

  // With its model gone the next start is refused, and what was typed must still be in the field.
  answered(await application.request('modelRemove', modelConfigId))
  await send()
  await page.locator('#result-body').getByText('The chosen model does not exist').waitFor()
  await expect.poll(() => page.inputValue('#chat-input')).toBe('better')
  await page.click('[data-do=clear]')
  await expect.poll(() => page.innerText('#panel-process')).toContain('The development is forgotten')

  // What it has written can still be installed.
  await application.kill()
  await application.start()
  // Taken again from the application, since the earlier page belonged to the window that was
  // killed.
  const again = application.page
  await again.click('[data-page=skills]')
  await again.click('[data-do=develop]')
  await again.locator('.waiting').getByText('other').waitFor()
  await expect.poll(() => chineseLeft(again)).toEqual([])
  // Here the user decides to replace "other", and has to confirm it. Then its description is "new"
  // and nothing is left waiting.
  await again.click('.waiting [data-do=install]')
  await again.click('.mask.above .main')
  await again.locator('.waiting').waitFor({ state: 'hidden' })
  await again.click('[data-close]')
  await again.locator('.skill').getByText('new').waitFor()
  expect(answered(await application.request('skillDevWaiting'))).toEqual([])
})
