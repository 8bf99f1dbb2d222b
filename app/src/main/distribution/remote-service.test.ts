import { once } from 'node:events'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startCloudServer } from '../../../test/support/cloud-server'
import { callTools, startModelServer } from '../../../test/support/model-server'
import { taskRunner } from '../../../test/support/task-runner'
import type { WorkflowRecord } from '../../shared/agents/workflows'
import type { TaskEvent } from '../../shared/tasks'
import { RemoteService } from './remote-service'

const TOKEN = 'a&b+c/密'

function linked(cloudServerUrl: string, baseURL?: string) {
  const logged: string[] = []
  const workflow = { name: '编排', steps: [{ agentId: 'a' }, { agentId: 'b' }] } as WorkflowRecord
  const { run } = taskRunner({
    baseURL,
    agents: ['a', 'b'].map(id => ({ id, name: id, description: '', skillIds: [] })),
    deps: { workflows: { get: () => workflow }, emit: (_name, event) => remote.forwardTaskEvent(event as TaskEvent) },
  })
  const remote: RemoteService = new RemoteService({
    run,
    getSettings: () => ({ cloudServerUrl, remoteToken: TOKEN }),
    getScope: () => '__guest__',
    getMachineId: () => 'machine',
    log: line => logged.push(line),
  })
  onTestFinished(() => remote.stop())
  remote.start()
  return { remote, run, logged }
}

function stopClock() {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
}

/** The test runner's own ways to wait would move a clock that stands. */
async function until(isSo: () => boolean) {
  while (!isSo()) await nextTurn()
}

test('the phone starts a task in each mode and hears its steps and its end, cut short, but no streamed piece', async () => {
  await using cloud = await startCloudServer()
  const files = Array.from({ length: 12 }, (_, n): [string, object] => [
    'save_file',
    { path: `${n}.txt`, content: '甲' },
  ])
  await using models = await startModelServer(({ body }) =>
    body.tools && body.messages.length === 2 ? callTools(...files) : [`<p align="left">${'长'.repeat(1000)}</p>`],
  )
  linked(`${cloud.address.replace('http', 'HTTP')}/relay//`, models.baseURL)
  await expect.poll(() => cloud.dataOf('client:hello')).toMatchObject([{ machine_id: 'machine', client_type: 'pc' }])
  const { pathname, searchParams } = new URL(cloud.requests[0]!.url, cloud.address)
  expect([pathname, searchParams.get('token')]).toEqual(['/relay/api/v1/ws/remote', TOKEN])

  const modes = [{ skillIds: ['s'] }, { mode: 'single', agentIds: ['a'] }, { mode: 'multi', agentIds: ['a', 'b'] }]
  for (const mode of [...modes, { mode: 'workflow', workflowId: 'w' }]) {
    cloud.send({ type: 'task:submit', data: { text: '写'.repeat(300), ...mode } })
  }
  await expect.poll(() => cloud.dataOf('task:event').filter(({ taskEnd }) => taskEnd)).toHaveLength(4)
  const news = cloud
    .dataOf('client:reply')
    .map(({ taskId }) => cloud.dataOf('task:event').filter(event => event.taskId === taskId))
  expect(news.map(({ length }) => length)).toEqual([3, 3, 5, 5])
  const [start, end, { summary }] = news[0]!
  expect(start).toMatchObject({ stepIndex: 0, stepStart: { modelLabel: '测试连接（test-model）' } })
  expect(end.stepEnd).toEqual({ status: 'done', output: '长'.repeat(400), error: '' })
  expect([summary.message, summary.finalText, summary.artifacts].map(({ length }) => length)).toEqual([200, 600, 10])
})

test('commands are answered in order, whatever comes between them, and a stop ends the model’s request', async () => {
  await using cloud = await startCloudServer()
  await using models = await startModelServer(() => ['一', { stall: true }])
  const { run, remote } = linked(cloud.address, models.baseURL)
  await expect.poll(() => remote.getStatus().status).toBe('online')
  const { id: taskId } = run.startTask({ mode: 'manual', message: '写' })
  await expect.poll(() => models.requests).toHaveLength(1)

  const commands: [type: string, data: unknown, answer: object][] = [
    ['task:submit', null, { ok: false, error: '缺少任务内容 text' }],
    ['task:submit', { text: { toString: 1 } }, { ok: false }],
    ['task:submit', { text: '写', mode: 'single', agentIds: 'a' }, { ok: false }],
    ['task:submit', { text: '写', mode: 'multi', agentIds: [null, {}] }, { ok: false }],
    ['task:status', { taskId }, { ok: true, task: { status: 'running' } }],
    ['task:status', { taskId: [] }, { ok: false, task: null }],
    ['task:stop', 'text', { ok: false, error: '缺少 taskId' }],
    ['task:list', 7, { ok: true, tasks: [{ taskId }] }],
  ]
  const ids = Array.from({ length: 50 }, (_, n) => [n, `${n}`, { n }, undefined][n % 4])
  for (const [n, reply_id] of ids.entries()) {
    const [type, data] = commands[n % commands.length]!
    cloud.send(['{', 'null', '[1]', Buffer.from([255, 0]), '{"type":"constructor"}'][n % 5]!)
    cloud.send({ type, data, reply_id })
  }
  cloud.send({ type: 'server:ping' })
  await expect.poll(() => cloud.dataOf('client:pong')).toHaveLength(1)
  expect(cloud.frames.filter(({ type }) => type === 'client:reply').map(({ reply_id }) => reply_id)).toEqual(ids)
  expect(cloud.dataOf('client:reply')).toMatchObject(ids.map((_, n) => commands[n % commands.length]![2]))

  cloud.frames.length = 0
  cloud.send({ type: 'task:stop', data: { taskId } })
  await expect.poll(() => models.requests[0]!.closedAt).not.toBeNull()
  await expect
    .poll(() => cloud.dataOf('task:event').slice(0, 2))
    .toMatchObject([{ taskStopping: true }, { taskEnd: { status: 'stopped' } }])
})

test('a relay that is down is tried after growing pauses, and there is never more than one socket', async () => {
  await using cloud = await startCloudServer()
  cloud.refuses = true
  stopClock()
  const { remote } = linked(cloud.address)
  const status = () => remote.getStatus().status
  const triesAfter = async (seconds: number) => {
    await until(() => status() === 'error')
    vi.advanceTimersByTime(1000 * seconds - 1)
    expect(status()).toBe('error')
    vi.advanceTimersByTime(1)
    expect(status()).toBe('connecting')
  }
  for (const seconds of [5, 10, 20, 30, 30]) await triesAfter(seconds)
  cloud.refuses = false
  await until(() => cloud.frames.length === 1)
  expect(remote.getStatus()).toMatchObject({ status: 'online', error: null })
  cloud.cut()
  await triesAfter(5)

  for (let time = 0; time < 20; time++) {
    remote.stop()
    remote.start()
    remote.start()
    if (time % 3 === 0) await until(() => status() === 'online')
  }
  await until(() => status() === 'online' && cloud.sockets.size === 1)
  const [socket] = cloud.sockets
  let pings = 0
  socket!.on('ping', () => pings++)
  for (let check = 1; check <= 9; check++) {
    vi.advanceTimersByTime(15_000)
    await until(() => pings === check)
  }
  expect(status()).toBe('online')
  // Nobody says a word any more, as behind a router that has forgotten the line.
  socket!.pause()
  vi.advanceTimersByTime(60_000)
  expect(remote.getStatus()).toMatchObject({ status: 'connecting', error: '连接已中断：云端服务没有回应' })
  await until(() => status() === 'online')

  const closed = once([...cloud.sockets].at(-1)!, 'close')
  remote.stop()
  expect((await closed)[0]).toBe(1000)
  vi.advanceTimersByTime(600_000)
  expect(status()).toBe('off')
})

test('a task that the relay repeats is started once, also on the next line', async () => {
  await using cloud = await startCloudServer()
  await using models = await startModelServer(() => '好')
  const { remote, run } = linked(cloud.address, models.baseURL)
  const submitted = async (...commands: object[]) => {
    await expect.poll(() => remote.getStatus().status).toBe('online')
    cloud.frames.length = 0
    for (const command of commands) cloud.send({ type: 'task:submit', ...command })
    await expect.poll(() => cloud.dataOf('client:reply')).toHaveLength(commands.length)
    return cloud.dataOf('client:reply').map(({ taskId }) => run.tasks.findIndex(({ id }) => id === taskId))
  }
  const first = { reply_id: 7, data: { text: '写日报' } }
  expect(await submitted(first, first, { ...first, reply_id: 8 })).toEqual([0, 0, 1])
  cloud.cut()
  await expect.poll(() => remote.getStatus().status).toBe('error')
  remote.start()
  const unnamed = { data: first.data }
  expect(await submitted(first, { ...first, data: { text: '写周报' } }, unnamed, unnamed)).toEqual([0, 2, 3, 4])
})

test('a malformed address doesn’t give the credential away', () => {
  const { remote, logged } = linked('http://bad host:x')
  expect(remote.getStatus()).toMatchObject({ status: 'error', error: expect.stringMatching(/token=\*{6}$/) })
  expect(logged).toEqual([])
})
