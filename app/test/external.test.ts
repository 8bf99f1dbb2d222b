/** The user's plug-ins, services and programs in the life of the application, with real MCP servers. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { killTree } from '../src/system/process-trees'
import { uuid } from '../src/system/util'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { realServer, scriptedPlugin, serveEverything } from './support/external'
import { freePort } from './support/free-port'
import { callTools, type ModelRequest, startModelServer } from './support/model-server'
import { isRunning } from './support/processes'
import { scratchDir } from './support/scratch'

/**
 * Each tool message holds its result as JSON. The results are later taken apart by position, so
 * they have to come in the order of the calls.
 */
const resultsIn = ({ body }: ModelRequest) =>
  body.messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.parse(content))

test('an agent uses all that was registered; a quit ends only the plug-ins', async () => {
  const folder = scratchDir()
  // The first answer makes seven calls at once and the second closes the task. The fourth call
  // aims at a path beside the folder that the file server is given, so it has to be refused.
  await using provider = await startModelServer([
    callTools(
      ['mcp_local_get_sum', { a: 2, b: 40 }],
      ['mcp_remote_get_sum', { a: 3, b: 40 }],
      ['mcp_files_write_file', { path: join(folder, '方案.txt'), content: '第一章' }],
      ['mcp_files_write_file', { path: join(folder, '..', uuid()), content: '' }],
      ['mcp_own_pid', {}],
      ['call_http_api', { method: 'GET', path: '/' }],
      ['start_local_app', {}],
    ),
    '都做完了',
  ])
  const [application, remote] = await Promise.all([startApplication(), freePort().then(serveEverything)])
  const { page } = application
  const said = (text: string) => page.locator('.toast', { hasText: text }).waitFor()
  const form = page.locator('#external-plugins')
  // The test button is enabled again only when the trial has ended, so the toast is read after
  // that. The last toast is taken because both plug-ins bring the same words about thirteen tools.
  const testAndSave = async (name: string) => {
    await form.locator('[name=name]').fill(name)
    await form.locator('.test').click()
    await form.locator('.test:enabled').waitFor()
    await expect.poll(() => page.locator('.toast').last().innerText()).toContain('连接成功：13 个工具')
    await form.getByRole('button', { name: '保存插件' }).click()
    await said(`插件已保存：${name}`)
  }
  await page.click('[data-page=external]')
  await form.locator('[name=command]').fill(process.execPath)
  await form.locator('[name=args]').fill(realServer('everything'))
  await testAndSave('local')
  await form.locator('[name=transport]').selectOption('streamable-http')
  // No field is named here: the text goes to whatever has the focus. Choosing the transport
  // therefore has to put the cursor into the address field.
  await page.keyboard.insertText(remote.url)
  await testAndSave('remote')
  await page.click('.dialog-head [data-close]')

  const port = await freePort()
  const service = join(folder, 'service.cjs')
  const program = join(folder, `${uuid()}.sh`)
  // The service answers with its own process id, which lets the test find out later whether it
  // outlived the application, and end it.
  writeFileSync(
    service,
    `require('http').createServer((_, answer) => answer.end(String(process.pid))).listen(${port}, '127.0.0.1')`,
  )
  // The file has to be executable to be started as a program. It sleeps long enough to be still
  // alive after the quit, and would end by itself in the end.
  writeFileSync(program, '#!/bin/sh\nsleep 120\n', { mode: 0o755 })
  await application.request('externalSavePlugin', {
    name: 'files',
    command: process.execPath,
    args: [realServer('filesystem'), folder],
  })
  await application.request('externalSavePlugin', scriptedPlugin('own').plugin)
  await application.request('externalSaveApp', { name: '地图', path: program })
  // The address comes without a scheme, and both paths of the command are quoted, so blanks in
  // them do not split it.
  await application.request('externalSaveHttp', {
    name: '图库',
    baseUrl: `127.0.0.1:${port}`,
    startCommand: `"${process.execPath}" "${service}"`,
  })
  await application.request('modelSave', {
    name: '甲',
    provider: 'p',
    model: 'm',
    apiKey: 'k',
    baseURL: provider.baseURL,
    standalone: true,
  })
  // The last plug-ins, the program, the service and the model were saved behind the page's back,
  // so it is loaded anew before they are chosen.
  await page.reload()
  await page.click('[data-page=agents]')
  await page.fill('.dialog [name=name]', '助手')
  await page.locator('.fold', { hasText: '绑定外部接口' }).locator('summary').click()
  for (const name of ['图库', '地图', 'local', 'remote', 'files', 'own'])
    await page.getByRole('checkbox', { name }).first().check()
  await page.press('.dialog [name=name]', 'Enter')
  await said('Agent 已保存')
  await page.click('.dialog-head [data-close]')
  await page.fill('#chat-input', '都用一遍')
  await page.press('#chat-input', 'Enter')
  await page.locator('#chat-messages', { hasText: '都做完了' }).waitFor()

  // The second request to the model carries the results of all seven calls.
  const [local, distant, written, refused, own, asked, started] = resultsIn(provider.requests[1]!)
  const staying = [Number(asked.response), started.pid]
  // The two processes are meant to survive the quit, so the test has to end them itself. This is
  // registered before the assertions, so that it happens even if one of them fails.
  onTestFinished(() => staying.forEach(killTree))
  // The sums tell the two servers apart: 2 + 40 came from the local one and 3 + 40 from the remote
  // one.
  expect([local.result, distant.result]).toEqual([expect.stringContaining('42'), expect.stringContaining('43')])
  expect([written.success, refused.success]).toEqual([true, false])
  expect(readFileSync(join(folder, '方案.txt'), 'utf8')).toBe('第一章')
  expect(await application.stop()).toBe(0)
  // After the quit the plug-in's process is gone, while the service and the program still run.
  expect([Number(own.result), ...staying].map(isRunning)).toEqual([false, true, true])
})

test('a step on our own backend has the plug-ins that are bound to it, whichever were written there', async () => {
  // The first task uses up two answers, the call and its closing word, and the second task takes
  // the third.
  await using provider = await startModelServer([callTools(['mcp_own_echo', { text: '好' }]), '完', '完'])
  const application = await startApplication({ settings: { autoStartBackend: true } })
  const { page } = application
  await page.locator('#backend-badge', { hasText: '后台运行中' }).waitFor()
  const connection = { name: '甲', provider: 'p', model: 'm', apiKey: 'k', baseURL: provider.baseURL }
  await application.request('modelSave', connection)
  const [own, other] = [scriptedPlugin('own'), scriptedPlugin('other')]
  for (const { plugin } of [own, other]) await application.request('externalSavePlugin', plugin)
  await page.click('[data-page=external]')
  await page.click('.apply')
  // The backend is restarted with both plug-ins in its configuration. The tasks may start only
  // after that, or they would meet a backend that does not know them.
  await page.locator('.toast', { hasText: '已写入 2 个插件配置并重启后台' }).waitFor()
  // The last request of a finished task is returned, since it holds the tools that were offered
  // and the results so far.
  const finish = async (pluginIds: string[]) => {
    const { id } = answered(await application.request('taskStart', { mode: 'manual', message: '做', pluginIds }))
    await expect.poll(() => application.request('taskGet', id)).toMatchObject({ value: { status: 'done' } })
    return provider.requests.at(-1)!
  }
  const { plugins } = answered(await application.request('externalGet'))
  const withOwn = await finish([plugins.find(({ name }) => name === 'own')!.id])
  expect(resultsIn(withOwn)).toMatchObject([{ result: 'own:好' }])
  // Both plug-ins were written to the backend, yet the model may be offered only the bound one,
  // and none at all when the list is empty.
  expect(JSON.stringify(withOwn.body.tools)).not.toContain('mcp_other')
  expect(JSON.stringify((await finish([])).body.tools)).not.toContain('mcp_')
  await application.stop()
  // The first plug-in was started exactly once and has ended with the application. The other has
  // no process id at all, so it was never started.
  expect([own.pids().map(isRunning), other.pids()]).toEqual([[false], []])
})
