/*
 * These tests run whole tasks against a scripted backend, mostly over the real client and its
 * socket. Each handler for session.prompt plays one turn of the model: it sends events for the
 * session and usually ends the turn. The runner turns these into the step's text, tokens, status
 * and error, and consults session.history for the final answer or for what it missed. The later
 * cases cover retries, broken connections, restarts, stops and time limits. Handlers often count
 * the prompts received so far to decide which turn to play, so the order of prompts is part of
 * each script.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { BackendRefusal, type BackendServer, startBackendServer } from '../../../../test/support/backend-server'
import { externalService } from '../../../../test/support/external'
import { taskRunner } from '../../../../test/support/task-runner'
import { type BackendFrame, DshClient } from '../../connections/backend/dsh-client'

/**
 * With standalone false the step goes through a backend session, and the provider and model are
 * what session.selectModel must receive.
 */
const routed = { standalone: false, provider: 'deepseek', model: 'deepseek-chat' }

/** A runner that speaks to the backend over its real client. */
async function runnerOn(backend: BackendServer) {
  const dsh = new DshClient(() => backend.port)
  const runner = taskRunner({ model: routed, deps: { dsh, backendManager: { status: 'running' } } })
  // Waits for the client's event socket. The scripts send events while the prompt is still being
  // handled, and without a listener those would be missed.
  await expect.poll(() => backend.sockets()).toBe(1)
  // Lets a test hold the runner with "using". Resources are released in reverse order of
  // declaration, so the runner goes before the backend that it talks to.
  return { ...runner, [Symbol.dispose]: () => runner.run.dispose() }
}

/**
 * A session history with a single assistant message, in the nested shape that the backend reports.
 */
const answer = (text: string) => ({
  events: [
    {
      event: { type: 'assistant/message', data: { message: { role: 'assistant', content: [{ type: 'text', text }] } } },
    },
  ],
})

test('a step runs as a session in its output folder, even when its turn ends before the prompt is answered', async () => {
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      backend.event(sessionId, 'assistant/chunk', { chunk: { type: 'text-delta', text: '草稿' } })
      // An event of another session arrives on the same stream; its text must not reach this step.
      backend.event('另一个会话', 'assistant/chunk', { chunk: { type: 'text-delta', text: '别人的' } })
      const usage = { promptTokens: 120, completionTokens: 7 }
      backend.event(sessionId, 'assistant/chunk', { chunk: { type: 'usage', usage } })
      // Sent from inside the prompt's handler, so the turn is over before the prompt has its
      // reply.
      backend.event(sessionId, 'turn/end', { reason: { kind: 'completed' } })
    },
    'session.history': () => answer(' 定稿 '),
  })
  using runner = await runnerOn(backend)
  const task = await runner.finish({ message: '写标书' })
  // The text comes from the history, trimmed, and replaces the streamed draft 草稿.
  expect(task).toMatchObject({ status: 'done', finalText: '定稿' })
  // The usage event gives 120 and 7, so the total is 127 and nothing has to be estimated.
  expect(task.steps[0]).toMatchObject({ tokens: { input: 120, output: 7, total: 127, estimated: false } })
  // Filtering drops events without text, such as the usage, and leaves only the step's own chunk.
  expect(task.steps[0]!.events.map(({ data }) => data.chunk?.text).filter(Boolean)).toEqual(['草稿'])
  expect(backend.payloads('session.create')).toEqual([{ cwd: task.projectDir }])
  expect(backend.payloads('session.selectModel')).toMatchObject([{ provider: 'deepseek', model: 'deepseek-chat' }])
  // The platform's rules come first, and the user's message must be the very end of the prompt.
  expect(backend.payloads('session.prompt')[0].content[0].text).toMatch(
    /【文件保存与命名规则[\s\S]*\n\n【用户任务】\n写标书$/,
  )
})

// Each row gives the reason of a turn's end, the resulting status and the error. An error without
// a message is shown as JSON, a missing one gets a fixed sentence, and a turn that ends with no
// reason at all counts as done. An unknown reason such as limit is a failure.
test.each([
  [{ kind: 'error', error: { message: '密钥无效' } }, 'failed', 'Agent 执行失败：密钥无效'],
  [
    { kind: 'error', error: { message: 'Insufficient Balance' } },
    'failed',
    expect.stringMatching(/：Insufficient Balance\n（提示：账户的余额或额度已用完/),
  ],
  [{ kind: 'error', error: { code: 7 } }, 'failed', 'Agent 执行失败：{"code":7}'],
  [{ kind: 'error' }, 'failed', 'Agent 执行失败：后台没有给出原因'],
  [{ kind: 'interrupted' }, 'stopped', '任务已被停止'],
  [{ kind: 'limit' }, 'failed', expect.stringContaining('模型会话被后台终止')],
  [undefined, 'done', ''],
])('a turn that ends with %j leaves the task %s', async (reason, status, error) => {
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      backend.event(sessionId, 'assistant/chunk', { chunk: { type: 'text-delta', text: '写到这里' } })
      backend.event(sessionId, 'turn/end', { reason })
    },
  })
  using runner = await runnerOn(backend)
  // The text streamed before the end is kept whatever the status.
  expect(await runner.finish({})).toMatchObject({ status, error, finalText: '写到这里' })
})

test('a backend that reaches no provider is asked again, unless the model had begun', async () => {
  // One message is taken for each turn. The first two are failures to reach the provider, so the
  // prompt is repeated; the last entry would be used only if the runner asked once too often.
  const ends = ['getaddrinfo ENOTFOUND api', '429 Too Many Requests', 'fetch failed', '多余']
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      const message = ends.shift()!
      // Text arrives only in the third turn. From then on a repeat could duplicate work, so the
      // same sort of failure now ends the step.
      if (message === 'fetch failed')
        backend.event(sessionId, 'assistant/chunk', { chunk: { type: 'text-delta', text: '写' } })
      backend.event(sessionId, 'turn/end', { reason: { kind: 'error', error: { message } } })
    },
  })
  using runner = await runnerOn(backend)
  const task = await runner.finish({})
  expect(task).toMatchObject({ status: 'failed', error: 'Agent 执行失败：fetch failed', finalText: '写' })
  const notices = task.steps[0]!.events.flatMap(({ data }) => (data.chunk?.isNotice ? data.chunk.text.trim() : []))
  // Two notices for three turns: one for each repeat, and none for the final failure.
  expect(notices).toEqual([expect.stringContaining('连不上模型接口'), expect.stringContaining('模型接口繁忙')])
  // All the prompts must be identical, which includes the session they go to.
  expect(new Set(backend.payloads('session.prompt').map(payload => JSON.stringify(payload))).size).toBe(1)
})

test('a turn that ends while the event stream is down still ends its step, with all that it has cost', async () => {
  // Uses inputTokens and outputTokens where the first test has promptTokens and completionTokens,
  // so both spellings must be understood.
  const usage = (inputTokens: number) => ({
    event: { type: 'assistant/chunk', data: { chunk: { type: 'usage', usage: { inputTokens, outputTokens: 1 } } } },
  })
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      // This usage is sent live and appears again in the history, so it must be counted only once.
      backend.event(sessionId, 'assistant/chunk', usage(100).event.data)
      // The sockets are cut with the turn still open on the stream; its end can be found only in
      // the history.
      setTimeout(backend.cutSockets, 100)
    },
    'session.history': () => ({
      events: [
        ...[usage(100), usage(2000), ...answer('成果').events],
        { event: { type: 'turn/end', data: { reason: { kind: 'completed' } } } },
      ],
    }),
  })
  using runner = await runnerOn(backend)
  // The input is 100 + 2000 and the output 1 + 1, which makes 2102. Counting the live usage twice
  // would give an input of 2200.
  const tokens = { input: 2100, output: 2, total: 2102, estimated: false }
  expect(await runner.finish({})).toMatchObject({ status: 'done', finalText: '成果', totalTokens: tokens })
})

test('a step whose backend has started anew goes on there with what it had, and not for ever', async () => {
  // One piece of text for each turn, after which the connection breaks. If a fifth prompt came,
  // the empty list would let the turn complete, and the expected failure would not happen.
  const answers = ['写到这里', '，再写', '，还写', '，又写']
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      const text = answers.shift()
      if (!text) return backend.event(sessionId, 'turn/end', { reason: { kind: 'completed' } })
      const call = { name: 'send', arguments: { to: text } }
      // The tool is called and answered in the first turn only, so later prompts can show whether
      // finished work is carried over.
      if (text === '写到这里') backend.event(sessionId, 'tool/call', call)
      if (text === '写到这里') backend.event(sessionId, 'tool/result', { ok: true, output: '已发' })
      backend.event(sessionId, 'assistant/chunk', { chunk: { type: 'text-delta', text } })
      setTimeout(backend.cutSockets, 100)
    },
    'session.history': () => {
      // The backend no longer knows the session, so nothing can be read back and the step has to
      // go on in a new one.
      throw new BackendRefusal('unknown-session', '会话不存在')
    },
  })
  using runner = await runnerOn(backend)
  const error = expect.stringContaining('会话已中断')
  expect(await runner.finish({})).toMatchObject({ status: 'failed', error })
  const prompts = backend.payloads('session.prompt').map(({ content }) => content[0].text)
  // The first prompt and three continuations; the fourth break fails the step.
  expect(prompts).toHaveLength(4)
  expect(prompts[0]).not.toContain('send')
  // Each continuation lists the finished call with its arguments, so that the model can tell it
  // was already made.
  for (const prompt of prompts.slice(1)) expect(prompt).toContain('- send {"to":"写到这里"}\n')
  // The fourth prompt holds the first three pieces joined in order, placed just before the user's
  // task. The fourth piece arrives only after it.
  expect(prompts[3]).toContain('写到这里，再写，还写\n\n【用户任务】')
})

test('a step that goes on with a broken answer waits for a busy provider, and its own calls end that answer', async () => {
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      // The prompt being handled is already counted, so the first turn is 1. Turn 1 breaks off
      // after some text, turn 2 finds the provider busy without writing, and turn 3 makes a tool
      // call and completes.
      const turn = backend.payloads('session.prompt').length
      const text = turn === 1 ? '一、总则' : '已保存'
      const error = { message: turn === 2 ? '429 Too Many Requests' : '额度用完' }
      if (turn === 3) backend.event(sessionId, 'tool/call', { name: 'write' })
      if (turn === 3) backend.event(sessionId, 'tool/result', { ok: true })
      if (turn !== 2) backend.event(sessionId, 'assistant/chunk', { chunk: { type: 'text-delta', text } })
      backend.event(sessionId, 'turn/end', { reason: turn === 3 ? { kind: 'completed' } : { kind: 'error', error } })
    },
  })
  using runner = await runnerOn(backend)
  const { id, finalText } = await runner.finish({})
  expect(finalText).toBe('一、总则')
  const task = await runner.finish({ message: '继续', continueTaskId: id })
  // The result is 已保存 alone and not 一、总则已保存: the tool call in the continued step closes the broken
  // answer, and what follows is a new one.
  expect(task).toMatchObject({ status: 'done', finalText: '已保存' })
})

test('what an outside backend can’t use is named in the task, and not demanded of its model', async () => {
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => backend.event(sessionId, 'turn/end'),
  })
  const external = externalService()
  external.saveApp({ name: '记事本', path: '/notes' })
  // This service differs from the next in having a header. It is the one that must be reported as
  // unusable, while the plain one stays available.
  external.saveHttpService({ name: '订单', baseUrl: 'http://127.0.0.1:9', headers: { 'X-Key': 'secret' } })
  external.saveHttpService({ name: '天气', baseUrl: 'http://127.0.0.1:9' })
  const { apps, httpServices } = external.get()
  const { run, finish } = taskRunner({
    model: routed,
    deps: { external, dsh: new DshClient(() => backend.port), backendManager: { status: 'running' } },
  })
  const task = await finish({ pluginIds: [...apps, ...httpServices].map(({ id }) => id) })
  // The notice is the first event of the step, so the user sees it ahead of anything that the
  // model writes.
  expect(task.steps[0]!.events[0]!.data.chunk.text).toMatch(/在那里用不了.*：订单、记事本）/)
  const prompt: string = backend.payloads('session.prompt')[0].content[0].text
  // Neither the tool for local apps, the description of the service nor its header value may reach
  // the model.
  expect(prompt).not.toMatch(/start_local_app|HTTP 服务「订单」|secret/)
  // The usable service is described as usual, and the other two are named only as things that this
  // step can't use.
  expect(prompt).toMatch(/HTTP 服务「天气」[\s\S]*【本步不能使用的绑定内容】订单、记事本：/)
  await run.dispose()
})

test.each([true, false])(
  'turns that a backend calls interrupted go on where it is being restarted: %s',
  async isRestarting => {
    await using backend = await startBackendServer({
      'session.prompt': ({ sessionId }) => {
        // Only the first turn is interrupted. A runner that goes on gets a completed second turn,
        // and one that doesn't never sees it.
        const kind = backend.payloads('session.prompt').length === 1 ? 'interrupted' : 'completed'
        backend.event(sessionId, 'assistant/chunk', { chunk: { type: 'text-delta', text: kind } })
        backend.event(sessionId, 'turn/end', { reason: { kind } })
      },
    })
    const dsh = new DshClient(() => backend.port)
    const backendManager = { status: 'running', isRestarting }
    const { run, finish } = taskRunner({ model: routed, deps: { dsh, backendManager } })
    await expect.poll(() => backend.sockets()).toBe(1)
    // The same reason means two things: during a restart the step goes on and is done, otherwise
    // it counts as a stop.
    expect(await finish({})).toMatchObject(
      isRestarting ? { status: 'done' } : { status: 'stopped', error: '任务已被停止' },
    )
    await run.dispose()
  },
)

test('a refused prompt fails the step with the reason', async () => {
  await using backend = await startBackendServer({
    'session.prompt': () => {
      throw new BackendRefusal('busy', '后台正忙')
    },
  })
  using runner = await runnerOn(backend)
  // The refusal's message is the whole error, without the prefix that failed turns get.
  expect(await runner.finish({})).toMatchObject({ status: 'failed', error: '后台正忙' })
})

test('a stop cancels the session of its own task only', async () => {
  await using backend = await startBackendServer()
  using runner = await runnerOn(backend)
  const { run, seen, eventsOf } = runner
  const [first, second] = ['甲', '乙'].map(message => run.startTask({ mode: 'manual', message }))
  // Both prompts must have arrived before the stop, so that there are two open sessions to tell
  // apart.
  await expect.poll(() => backend.payloads('session.prompt')).toHaveLength(2)
  await run.stopTask(first!.id)
  await seen(first!.id, 'stepEnd')
  expect(backend.payloads('session.cancel')).toEqual([{ sessionId: first!.steps[0]!.sessionId }])
  expect(eventsOf(first!.id).some(({ taskStopping }) => taskStopping)).toBe(true)
  expect(second!.status).toBe('running')
  // The second task has to be still able to finish normally, which shows that its session was left
  // alone.
  backend.event(second!.steps[0]!.sessionId!, 'turn/end')
  expect(await seen(second!.id, 'taskEnd')).toMatchObject({ taskEnd: { status: 'done' } })
})

test('a session ends with the application, whoever started the backend', async () => {
  await using backend = await startBackendServer()
  using runner = await runnerOn(backend)
  const task = runner.run.startTask({ mode: 'manual', message: '写标书' })
  // The task must have a running session, or there would be nothing for dispose to cancel.
  await expect.poll(() => backend.payloads('session.prompt')).toHaveLength(1)
  await runner.run.dispose()
  expect(backend.payloads('session.cancel')).toEqual([{ sessionId: task.steps[0]!.sessionId }])
})

// Runs after failed tests too, so fake timers can't leak into the next one.
afterEach(() => void vi.useRealTimers())

test.each([
  ['nothing comes', false, 10, '模型接口无响应：提交后 10 分钟'],
  ['it never ends', true, 120, '执行超时（120 分钟）'],
])('a session is given up and cancelled when %s', async (_what, answers, minutes, error) => {
  // Only the timeouts are faked. setImmediate stays real, because the loop below needs it to let
  // pending promises run.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const requests: string[] = []
  // Does nothing until the runner subscribes; then it is the runner's own listener, through which
  // the test delivers events without a socket.
  let tell = (_frame: BackendFrame) => {}
  const { run, seen } = taskRunner({
    model: routed,
    deps: {
      backendManager: { status: 'running' },
      dsh: {
        rpc: async method => {
          requests.push(method)
          return { sessionId: 's1' } as never
        },
        subscribeMux: listener => {
          tell = listener
          return () => {}
        },
      },
    },
  })
  const { id } = run.startTask({ mode: 'manual', message: '写标书' })
  // Time may be moved only once the prompt has been sent.
  while (!requests.includes('session.prompt')) await new Promise(setImmediate)
  // Any event of the session shows that the backend is alive. It lifts the limit of 10 minutes for
  // a first sign, and only the limit of 120 minutes remains.
  if (answers) tell({ method: 'session/event', payload: { sessionId: 's1', event: { type: 'step/start', data: {} } } })
  // Stops one millisecond short, at 599,999 ms for 10 minutes, where the session must still be
  // open. The last millisecond then sets off the cancel, which pins the limit exactly.
  vi.advanceTimersByTime(minutes * 60_000 - 1)
  expect(requests).not.toContain('session.cancel')
  vi.advanceTimersByTime(1)
  expect((await seen(id, 'taskEnd')).taskEnd).toMatchObject({ status: 'failed', error: expect.stringContaining(error) })
  expect(requests).toContain('session.cancel')
})
