/*
 * Runs questions about a task's progress from end to end: a task runner works against a scripted
 * model server or a backend, and the events and requests that result are compared. The server's
 * replies are used up in the order of the requests, the task's own and the questions' alike, so
 * the indexes into `server.requests` depend on who asks when. Replies that stall or wait for a
 * promise hold a task in the middle of a step while it is asked about. The time limit is one
 * shared, changeable value, which tests lower to see a timeout without waiting for it.
 */
import { readdirSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startBackendServer } from '../../../../test/support/backend-server'
import { callTools, type ModelRequest, type Reply, startModelServer } from '../../../../test/support/model-server'
import { startOwnBackend } from '../../../../test/support/own-backend'
import { taskRunner } from '../../../../test/support/task-runner'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { AskEvent } from '../../../shared/tasks'
import { DshClient } from '../../connections/backend/dsh-client'
import { askFmtDur } from './snapshot'

/**
 * Must be hoisted: `vi.mock` is moved above the imports, and its factory could not reach an
 * ordinary constant of this module.
 */
const limits = vi.hoisted(() => ({ ASK_TIMEOUT_MS: 600_000 }))
vi.mock('../limits', async original => ({
  ...(await original<object>()),
  // A getter, so that a limit changed during a test is seen at the next read. A plain property
  // would keep the value from the time of loading.
  get ASK_TIMEOUT_MS() {
    return limits.ASK_TIMEOUT_MS
  },
}))

type Runner = ReturnType<typeof taskRunner>

/**
 * Tells a question from the task's own calls by the heading that `answerQuestion` puts before it.
 */
const isQuestion = ({ body }: ModelRequest) => JSON.stringify(body).includes('【用户提问】')

function ask({ run, events }: Runner, taskId: string, question = '到哪了？') {
  const { askId } = run.askTask({ taskId, question })
  // The runner's events of all kinds share one list; the id picks out those of this question.
  const told = () => (events as unknown as AskEvent[]).filter(event => event.askId === askId)
  const end = async () => {
    await vi.waitFor(() => expect(told().at(-1)?.done).toBe(true))
    // The end must be told exactly once, whether the answer succeeded, failed or was stopped.
    expect(told().filter(({ done }) => done)).toHaveLength(1)
    return told().at(-1)!
  }
  return { askId, told, end }
}

test('a question is answered piece by piece from where the task stands, and the task never learns of it', async () => {
  // Holds the task's second model call open after its first piece, so that the question falls into
  // a running step.
  const { promise: asked, resolve: goOn } = Promise.withResolvers<void>()
  async function* writing() {
    yield '第一章'
    await asked
    yield '完'
  }
  await using server = await startModelServer(request => {
    if (isQuestion(request)) return [{ reasoning: '看看' }, '在写', '第一章']
    return request.index === 0 ? callTools(['save_file', { path: '提纲.md', content: '甲' }]) : writing()
  })
  const runner = taskRunner({ baseURL: server.baseURL })
  const { id } = runner.run.startTask({ mode: 'manual', message: '写方案', skillIds: ['s'] })
  await vi.waitFor(() => expect(JSON.stringify(runner.eventsOf(id))).toContain('第一章'))
  // Taken while the step hangs. The same text after the answer shows that asking left no trace in
  // the task.
  const before = JSON.stringify(runner.run.getTask(id))

  const question = ask(runner, id)
  await question.end()
  expect(question.told().map(({ askId, taskId, ...news }) => news)).toEqual([
    { started: true, model: 'test/test-model' },
    { reasoningDelta: '看看' },
    { delta: '在写' },
    { delta: '第一章' },
    { done: true, text: '在写第一章' },
  ])
  // Requests 0 and 1 are the task's, the tool call and the writing; 2 is the question. Its message
  // 0 is the system prompt, 1 the snapshot with the question.
  const snapshot = server.requests[2]!.body.messages[1]!.content
  expect(snapshot).toMatch(/\[进度\] 步骤共 1 个，已完成 0 个，当前第 1 步执行中\n.*\n\[已产出文件\] .*提纲\.md\n/)
  expect(snapshot).toContain(
    '  - tool/call(save_file)｜参数：{"path":"提纲.md","content":"甲"}\n  - tool/result｜结果：',
  )
  expect(snapshot).toContain('[当前步骤已生成正文（尾段）]\n…第一章\n[等待用户确认] 否')
  expect(JSON.stringify(runner.run.getTask(id))).toBe(before)
  // A run is removed from the map before its end is told, so there is nothing left to stop.
  expect(runner.run.askStop(question.askId)).toEqual({ ok: false, message: '该问答已结束' })

  goOn()
  await runner.seen(id, 'taskEnd')
  // Written out now, because the second runner below knows the task only through what both have in
  // common.
  runner.run.flushSave()
  // Nobody has opened it since the start.
  await ask(taskRunner({ baseURL: server.baseURL, common: runner.common }), id).end()
  expect(server.requests[3]!.body.messages[1]!.content).toMatch(/已完成 1 个\n[\s\S]*…第一章完\n/)
})

test.each([
  [{ status: 401, error: 'bad key' }, /^接口返回 HTTP 401：.*\n（提示：HTTP 401 通常表示密钥未被识别/],
  [[{ reasoning: '只想不说' }], /^模型没有返回任何内容/],
  [['半', { error: '额度用完' }], /^额度用完\n（提示：账户的余额或额度已用完/],
  [['半', { stall: true }], /请求超时/],
] satisfies [Reply, RegExp][])('an answer that fails ends once, with its reason: %#', async (reply, message) => {
  // The first reply finishes the task, the second goes to the question.
  await using server = await startModelServer(['完成', reply])
  const runner = taskRunner({ baseURL: server.baseURL })
  const { id } = await runner.finish({})
  // Of the four patterns only the one for the stalled reply matches this text, so just that case
  // gets the short limit.
  if (message.test('请求超时')) limits.ASK_TIMEOUT_MS = 200
  // The limit is shared by the whole file; without this the next tests would run with 200 ms.
  onTestFinished(() => void Object.assign(limits, { ASK_TIMEOUT_MS: 600_000 }))
  expect((await ask(runner, id).end()).error).toMatch(message)
})

test('who is still to come is known while the first of several agents works', async () => {
  // The first agent finishes with 大纲, the second hangs after 一半, and the third has no step yet
  // when the snapshot is built.
  await using server = await startModelServer(['大纲', ['一半', { stall: true }]])
  const agents = ['策划', '写手', '校对'].map(name => ({ id: name, name, modelConfigId: 'm1', description: '' }))
  const { run, events } = taskRunner({ ...server, agents })
  const { id } = run.startTask({ mode: 'multi', agentIds: agents.map(agent => agent.id), message: '写标书' })
  await vi.waitUntil(() => events.some(({ event }) => event?.data.chunk?.text === '一半'))
  const said = run.buildProgressContext(run.tasks[0]!)
  expect(said).toContain('步骤共 3 个，已完成 1 个，当前第 2 步执行中')
  expect(said).toContain('第3步「校对」：待执行')
  await run.stopTask(id)
  // Once the task is stopped, the third agent is no longer to come and must not be announced.
  expect(run.buildProgressContext(run.tasks[0]!)).not.toContain('校对')
})

test('a stop and the quit close an answer’s request and keep its text; bad questions start nothing', async () => {
  await using server = await startModelServer(() => ['一半', { stall: true }])
  const runner = taskRunner({ baseURL: server.baseURL })
  const { id } = runner.run.startTask({ mode: 'manual', message: '写方案' })
  expect(() => ask(runner, id, ' ')).toThrow('请先输入想问的问题')
  expect(() => ask(runner, id, '问'.repeat(1001))).toThrow('问题过长')
  expect(() => ask(runner, 'none')).toThrow('任务不存在（可能已被删除）')
  // 1000 characters are still accepted; the 1001 above are one too many.
  const [one, other] = [ask(runner, id), ask(runner, id, '问'.repeat(1000))]
  // Two events each: the start, and the piece 一半 before the stall.
  await vi.waitFor(() => expect([one.told().length, other.told().length]).toEqual([2, 2]))
  const closed = () => server.requests.filter(({ closedAt }) => closedAt)
  runner.run.askStop(one.askId)
  expect(await one.end()).toMatchObject({ aborted: true, text: '一半' })
  // Exactly one request is closed, and it is a question. Those of the task and of the other
  // question stay open.
  await vi.waitFor(() => expect(closed().map(isQuestion)).toEqual([true]))
  expect(runner.run.getTask(id).status).toBe('running')
  await runner.run.dispose()
  expect(await other.end()).toMatchObject({ aborted: true })
})

test('a task whose own model is gone is told to no other vendor before its user agrees', async () => {
  await using server = await startModelServer(['写好了', '已完成'])
  const runner = taskRunner({ baseURL: server.baseURL })
  const { id } = await runner.finish({})
  const other = {
    id: 'm2',
    name: '备用',
    model: 'x',
    baseURL: server.baseURL,
    apiKey: 'k',
    standalone: true,
  } as ModelConfig
  // No id leads to a model any more, while another one is active: this is the case in which
  // `_pickAskModel` needs the user's consent.
  const later = taskRunner({
    common: runner.common,
    deps: { models: { get: () => null, getActive: () => other } },
  })
  expect(() => ask(later, id)).toThrow(`另一个大模型「备用 · x · ${new URL(server.baseURL).host}」`)
  // Still only the task's own request: the refusal comes before anything is sent.
  expect(server.requests).toHaveLength(1)
  later.run.askTask({ taskId: id, question: '到哪了？', otherVendor: true })
  await vi.waitFor(() => expect(server.requests).toHaveLength(2))
})

test('a question to a model of the bundled backend is asked without tools, and comes in pieces', async () => {
  await using server = await startModelServer([
    '完成',
    ['已', '完成'],
    [''],
    [''],
    callTools(['save_file', { path: 'a', content: '1' }]),
  ])
  const { manager, dsh, models } = await startOwnBackend()
  await models.save({ name: '甲', provider: 'p', model: 'm', apiKey: 'key', baseURL: server.baseURL })
  const runner = taskRunner({ model: models.getActive()!, deps: { dsh, backendManager: manager } })
  const { id, projectDir } = await runner.finish({})
  const question = ask(runner, id)
  expect((await question.end()).text).toBe('已完成')
  expect(question.told().flatMap(({ delta }) => delta ?? [])).toEqual(['已', '完成'])
  expect((await ask(runner, id).end()).error).toMatch(/^模型没有返回任何内容/)
  expect((await ask(runner, id).end()).error).toMatch(/^模型没有返回任何内容/)
  // The first request is the task's and may carry tools; those after it must have none.
  expect(server.requests.slice(1).flatMap(({ body }) => body.tools ?? [])).toEqual([])
  expect(readdirSync(projectDir)).toEqual([])
  await runner.run.dispose()
})

test('a backend that stays silent costs the time limit, and keeps no session', async () => {
  await using backend = await startBackendServer()
  const runner = taskRunner({
    model: { standalone: false },
    deps: { dsh: new DshClient(() => backend.port), backendManager: { status: 'running' } },
  })
  const { id } = runner.run.startTask({ mode: 'manual', message: '写方案' })
  // Waits until the task's prompt has arrived, so that its session is the first and the question's
  // becomes `s2`.
  await vi.waitFor(() => expect(backend.payloads('session.prompt')).toHaveLength(1))
  limits.ASK_TIMEOUT_MS = 100
  // The message rounds to whole seconds, and 100 ms come to 0.
  expect((await ask(runner, id).end()).error).toMatch(/^问答超时（0 秒）/)
  // Only the question's session is disposed of; the task's is still in use.
  await vi.waitFor(() => expect(backend.payloads('session.dispose')).toEqual([{ sessionId: 's2' }]))
  await runner.run.dispose()
})

test('durations', () => {
  // Rounded to whole seconds before it is split up: 59,499 ms stay 59 seconds, 59,500 become 60
  // and so a full minute. A negative duration counts as 0.
  expect([-5, 59_499, 59_500, 3_600_000].map(askFmtDur)).toEqual(['0 秒', '59 秒', '1 分 0 秒', '1 小时 0 分'])
})
