/** Tasks whose agent is bound to plug-ins, programs and HTTP services. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { externalService, scriptedPlugin, serve } from '../../../../test/support/external'
import { callTools, type ModelRequest, type Script, startModelServer } from '../../../../test/support/model-server'
import { isRunning } from '../../../../test/support/processes'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import type { AgentRecord } from '../../../shared/agents'
import type { HttpService, LocalApp, McpPlugin } from '../../../shared/connections/external'
import { killTree } from '../../../system/process-trees'
import { uuid } from '../../../system/util'
import { pickLocalApp } from '../../model-loop/built-in/local-app'

type Resource = Partial<McpPlugin> | Partial<LocalApp> | Partial<HttpService>

/**
 * Saves the resources in an external service, binds them all to one agent and runs its tasks
 * against a scripted model. The ids stand in the order of the resources, so tests can pick one by
 * its index.
 */
async function boundTo(resources: Resource[], script: Script) {
  const server = await startModelServer(script)
  const external = externalService()
  const pluginIds = resources.map(resource => {
    // The kind is told by the keys alone: baseUrl makes an HTTP service, path a local app, and
    // anything else is saved as a plug-in. The id is that of the last entry in the list that comes
    // back.
    if ('baseUrl' in resource) return external.saveHttpService(resource).httpServices.at(-1)!.id
    const saved = 'path' in resource ? external.saveApp(resource).apps : external.savePlugin(resource).plugins
    return saved.at(-1)!.id
  })
  const agent: Partial<AgentRecord> = {
    id: 'a',
    name: '助手',
    description: '',
    modelConfigId: 'm1',
    skillIds: [],
    toolIds: [],
    pluginIds,
  }
  const runner = taskRunner({ baseURL: server.baseURL, agents: [agent], deps: { external } })
  // Registered here so that connections and server are also closed when a test fails halfway.
  onTestFinished(async () => void (await Promise.all([runner.run.disposeMcp(), server.close()])))
  const task = (message = '做') => ({ mode: 'single' as const, agentIds: ['a'], message })
  return { ...runner, server, external, pluginIds, task }
}

/**
 * Takes the tool messages from the whole conversation in a request, in their order, so results of
 * earlier rounds are included. Each content has to be JSON.
 */
const resultsIn = ({ body }: ModelRequest) =>
  body.messages.filter(({ role }) => role === 'tool').map(({ content }) => JSON.parse(content))

test('twenty tasks at once share one process, and each gets its own answer', async () => {
  const { plugin, pids } = scriptedPlugin('one')
  const { finish, task } = await boundTo([plugin], request => {
    // The number has to be in the last message of every request, be it the task's text or the echo
    // that came back; without a match the destructuring would throw.
    const [text] = /第\d+号/.exec(request.body.messages.at(-1)!.content)!
    // The echo becomes the final text, so task 第3号 must end with one:第3号. An answer that went to
    // the wrong task would show in the comparison below.
    return resultsIn(request).length > 0 ? [resultsIn(request)[0].result] : callTools(['mcp_one_echo', { text }])
  })
  const messages = Array.from({ length: 20 }, (_, index) => `第${index}号`)
  const done = await Promise.all(messages.map(message => finish(task(message))))
  expect(done.map(({ finalText }) => finalText)).toEqual(messages.map(message => `one:${message}`))
  // One noted process id for twenty tasks proves that they shared the connection instead of
  // opening one each.
  expect(pids()).toHaveLength(1)
})

test('plug-ins with Chinese names are each reached, beside one that is dead', async () => {
  const plugins = [
    scriptedPlugin('地图').plugin,
    { name: '坏', command: 'no-such-command' },
    scriptedPlugin('天气').plugin,
  ]
  const { finish, task, server, run, pluginIds } = await boundTo(plugins, ({ index, body }) => {
    // Neither Chinese name shows up in the tool names, so both tools start with mcp_plugin_echo.
    // The first is called exactly that; the second is found by the shared beginning.
    const echoes = body.tools.filter(({ function: fn }: { function: { name: string } }) =>
      fn.name.startsWith('mcp_plugin_echo'),
    )
    // The different texts show which plug-in was reached: 1 must come back from 地图 and 2 from 天气.
    return index > 0 ? '好' : callTools([echoes[0].function.name, { text: 1 }], [echoes[1].function.name, { text: 2 }])
  })
  const { status, steps } = await finish(task())
  expect(status).toBe('done')
  expect(server.requests[0]!.body.tools[0].function).toEqual({
    name: 'mcp_plugin_echo',
    description: '[MCP 插件「地图」工具：echo]',
    parameters: { type: 'object', properties: { text: { type: 'string' } } },
  })
  expect(resultsIn(server.requests[1]!).map(({ result }) => result)).toEqual(['地图:1', '天气:2'])
  // The failed connection appears among the step's events like a tool call with its result, while
  // the step itself still ends as done.
  expect(steps[0]!.events.filter(({ type }) => type.startsWith('tool/')).slice(0, 2)).toMatchObject([
    { data: { name: 'mcp/connect', arguments: { plugin: '坏' } } },
    { data: { success: false, error: expect.stringContaining('MCP 插件「坏」连接失败') } },
  ])
  // Asked for directly, the tool has its own name, echo, without the prefix that the model sees.
  expect((await run.listMcpTools(pluginIds[0]!)).tools[0]).toMatchObject({ name: 'echo', schema: { type: 'object' } })
})

test('a step whose only plug-in is dead fails with the reason', async () => {
  const { finish, task, server } = await boundTo([{ name: '坏', command: 'no-such-command' }], [])
  expect((await finish(task())).error).toContain('任务无法执行：MCP 插件「坏」连接失败：MCP 进程错误：')
  // The model is never asked, which is why an empty script is enough.
  expect(server.requests).toEqual([])
})

test('a stop does not wait for a plug-in that is connecting, which lives on', async () => {
  const { plugin, pids } = scriptedPlugin('silent')
  const { run, task, seen } = await boundTo([plugin], ['好'])
  const { id } = run.startTask(task())
  // The stop must come while the plug-in is being connected, so the test first waits until its
  // process has noted itself.
  await vi.waitFor(() => expect(pids()).toHaveLength(1))
  await run.stopTask(id)
  await seen(id, 'stepEnd')
  expect(run.getTask(id).steps[0]!.status).toBe('stopped')
  // The connection doesn't belong to the stopped step, so its process keeps running until the
  // clean-up of boundTo.
  expect(isRunning(pids()[0]!)).toBe(true)
})

test('a program starts once with the arguments of the model, and outlives the step', async () => {
  const folder = scratchDir()
  const path = join(folder, `${uuid()}.sh`)
  // The script notes its first argument in its current folder, which must therefore be the scratch
  // folder, and then sleeps so that it is still running when the later calls and checks look for
  // it.
  writeFileSync(path, '#!/bin/sh\necho "$1" >> started\nsleep 60\n', { mode: 0o755 })
  const start = (app: string) => ['start_local_app', { app, args: ['图 一'] }] as [string, object]
  const { finish, task, server, run, pluginIds } = await boundTo(
    [
      { name: '地图', path },
      { name: '信', path: join(folder, 'letter') },
    ],
    [callTools(start('地'), start('地图'), start('信'), start('无')), '好'],
  )
  // Written without the right to be executed, so that starting 信 fails.
  writeFileSync(join(folder, 'letter'), '')
  await finish(task())
  // The answers follow the order of the calls: 地 is enough to start 地图, the full name then finds
  // it running under the same pid, 信 can't be started, and 无 matches nothing.
  const [first, ...later] = resultsIn(server.requests[1]!)
  // The program outlives the step by design, so the test has to end it.
  onTestFinished(() => killTree(first.pid))
  expect(first.message).toContain('进程正常')
  expect(later).toMatchObject([
    { reused: true, pid: first.pid },
    { success: false, error: expect.stringContaining('启动失败：') },
    { error: '未找到要启动的软件「无」，已登记：地图 / 信' },
  ])
  // The script writes in its own time, hence the polling. A single line proves one start, and 图 一
  // on it proves that the space didn't split the argument.
  await expect.poll(() => readFileSync(join(folder, 'started'), 'utf8')).toBe('图 一\n')
  expect(isRunning(first.pid)).toBe(true)
  await expect(run.listMcpTools(pluginIds[0]!)).rejects.toThrow('所选资源不是 MCP 插件')
})

/** Notes what it is asked to do. */
async function shop(name: string, orders: string[]) {
  const baseUrl = await serve(({ method }, response) => {
    // Other methods get the same answer but aren't noted, so a GET such as probeHttp sends never
    // counts as an order.
    if (method === 'POST') orders.push(name)
    response.end('{"ok":true}')
  })
  return { name, baseUrl }
}

/**
 * Without a name the arguments have no service key at all.
 */
const ordering = (service?: string) =>
  ['call_http_api', { ...(service && { service }), method: 'POST', path: '/orders', body: {} }] as [string, object]

test('each call reaches the service that it names, and one that names none reaches nobody', async () => {
  const orders: string[] = []
  const services = [await shop('ERP', orders), await shop('商城', orders), await shop('ERP', orders)]
  // Two services are called ERP, so the bare name is ambiguous and is refused; with its address
  // added, the name means the third one.
  const second = `ERP（${services[2]!.baseUrl}）`
  const calls = [ordering('商城'), ordering(second), ordering(), ordering('ERP'), ordering('仓库')]
  const { finish, task, server } = await boundTo(services, [callTools(...calls), '好'])
  await finish(task())
  expect(orders).toEqual(['商城', 'ERP'])
  const results = resultsIn(server.requests[1]!)
  expect(results.map(({ success }) => success)).toEqual([true, true, false, false, false])
  // Both ERP services note the same name in orders, so only the address tells which of them was
  // reached.
  expect(results[1].url).toContain(services[2]!.baseUrl)
  expect(results[4].error).toContain(second)
  const { parameters } = server.requests[0]!.body.tools.at(-1).function
  expect(parameters.properties.service.enum).toContain('商城')
})

test('a service that was deleted is named before the step begins, and its orders go nowhere else', async () => {
  const orders: string[] = []
  const services = [await shop('ERP', orders), await shop('商城', orders)]
  const letter = { name: '信', path: join(scratchDir(), 'letter') }
  const map = { name: '地图', path: join(scratchDir(), 'map') }
  const script = [
    callTools(ordering(), ordering('ERP'), ['start_local_app', {}], ['start_local_app', { app: '信' }]),
    '好',
  ]
  const { finish, task, server, external, pluginIds, events } = await boundTo([...services, letter, map], script)
  // Deleted after the agent was bound, so it still holds both ids. One service and one program are
  // left, and a call that names none must not fall to them.
  external.removeHttpService(pluginIds[0]!)
  external.removeApp(pluginIds[2]!)
  const { steps } = await finish(task('向 ERP 下单'))
  // 商城 still works and would have noted an order that was passed on to it.
  expect(orders).toEqual([])
  expect(resultsIn(server.requests[1]!).map(({ error }) => error)).toEqual([
    expect.stringContaining('没有说明要调用哪个服务'),
    expect.stringContaining('HTTP 服务「ERP」已被删除'),
    expect.stringContaining('未找到要启动的软件'),
    expect.stringContaining('本地软件「信」已被删除'),
  ])
  // The loss is told in three places: at the start of the step, in the first event of the task,
  // and in the messages to the model.
  expect(steps[0]!.events[0]!.data.chunk?.text).toContain(
    '已不存在，相关操作不会执行，也不会用别的代替，请重新选择：ERP、信',
  )
  expect(JSON.stringify(events[0])).toContain('「助手」绑定的外部接口或工具有的已不存在')
  expect(JSON.stringify(server.requests[0]!.body.messages)).toContain('有 2 个已不存在：ERP、信')
})

// Case doesn't matter. MAP picks the program of exactly that name although Map Pro comes first and
// contains it, and earth is found through the path.
test.each([
  ['MAP', 1],
  ['pro', 0],
  ['earth', 1],
  [' ', 0],
])('the hint "%s" picks program %i', (hint, index) => {
  const apps = [
    { name: 'Map Pro', path: '/a' },
    { name: 'Map', path: '/Earth' },
  ]
  expect(pickLocalApp(apps, hint)).toBe(apps[index])
})
