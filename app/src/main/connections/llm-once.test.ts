/*
 * Checks `askOnce` from end to end against servers that the tests start themselves. A direct call
 * goes to a model server with prepared replies, one for each request, or a function that makes
 * them. A routed call goes through a `DshClient` to a backend that reports the turn as events and
 * keeps a history. The tests look at the reply or the error's fields, and then at what the server
 * was asked, which shows continuations, repeats and sessions left behind. Servers are bound with
 * `await using`, so they are closed even when an expectation fails.
 */
import { expect, test, vi } from 'vitest'
import { BackendRefusal, type BackendServer, startBackendServer } from '../../../test/support/backend-server'
import { freePort } from '../../../test/support/free-port'
import { type Reply, startModelServer } from '../../../test/support/model-server'
import { PATIENCE_MS } from '../../../test/support/patience.mts'
import type { ModelConfig } from '../../shared/connections/chat-models'
import { DshClient } from './backend/dsh-client'
import { askOnce } from './llm-once'

/**
 * A standalone connection with a key but no address. The changes are spread last, so they win over
 * each value here.
 */
const connection = (changes: Partial<ModelConfig>): ModelConfig => ({
  id: 'm',
  name: '甲',
  provider: 'p',
  model: 'glm',
  apiKey: 'key-1',
  baseURL: '',
  api: '',
  standalone: true,
  contextWindow: 0,
  updatedAt: 0,
  ...changes,
})

/**
 * The slash at the end is there on purpose: the path expected in the first test has no doubled
 * slash.
 */
const direct = (baseURL: string) => connection({ baseURL: `${baseURL}/` })
/**
 * Not standalone, so the missing key passes the check in `askOnce` and the question goes to the
 * backend.
 */
const routed = connection({ standalone: false, apiKey: '' })

/**
 * Marks a reply as cut off by the output limit, which is what sets off a continuation.
 */
const LIMIT = { finish: 'length' }

test('the direct way sends both texts and answers the reply', async () => {
  await using server = await startModelServer([['答', '案', { usage: { total_tokens: 7 } }]])
  const reply = await askOnce({ modelConfig: direct(server.baseURL), system: '规则', user: '问题', maxTokens: 8192 })
  expect(reply).toEqual({ text: '答案', usage: { total_tokens: 7 }, mode: 'direct' })
  const { path, headers, body } = server.requests[0]!
  // The reply's two pieces and its usage are checked above; from here on it is the request. The
  // temperature of 0 was not asked for: `askOnce` fills it in.
  expect([path, headers.authorization]).toEqual(['/v1/chat/completions', 'Bearer key-1'])
  expect(body).toEqual({
    model: 'glm',
    messages: [
      { role: 'system', content: '规则' },
      { role: 'user', content: '问题' },
    ],
    stream: false,
    temperature: 0,
    max_tokens: 8192,
  })
})

// Each row holds a name, the server's single reply and the fields expected on the error. The
// refusals end in the hints by status, and a cut connection must give its cause instead of the
// bare "fetch failed". Where thoughts or blanks are all that came, the error has to be retryable.
test.each<[string, Reply, object]>([
  [
    '401',
    { status: 401, error: 'no' },
    { message: expect.stringMatching(/^接口返回 HTTP 401：.*\n（提示：HTTP 401 通常/) },
  ],
  [
    '429',
    { status: 429, error: 'slow', retryAfter: 3600 },
    { final: true, message: expect.stringContaining('（提示：触发限流，请降低并发或稍后重试）') },
  ],
  ['no JSON', { body: '<html>' }, { message: expect.stringMatching(/^模型返回内容无法解析为 JSON：/) }],
  [
    'only thoughts',
    [{ reasoning: '想' }],
    { retryable: true, message: expect.stringMatching(/^这次模型的思考内容占满/) },
  ],
  [
    'only parts that are thoughts',
    { body: '{"choices":[{"message":{"content":[{"type":"thinking","thinking":[{"type":"text","text":"想"}]}]}}]}' },
    { retryable: true, message: expect.stringMatching(/^这次模型的思考内容占满/) },
  ],
  [
    'thoughts in the text',
    ['<think>想', LIMIT],
    { retryable: true, message: expect.stringMatching(/^这次模型的思考/) },
  ],
  ['nothing', [' \n'], { empty: true, retryable: true, message: expect.stringMatching(/^这次接口返回了空内容（/) }],
  ['a cut connection', [{ cut: true }], { message: expect.stringMatching(/^模型调用失败：(?!fetch failed)/) }],
])('a failed direct call says why: %s', async (_what, reply, expected) => {
  await using server = await startModelServer([reply])
  // `toMatchObject` compares just the fields that a row names, so a field left out of a row is not
  // checked at all.
  await expect(askOnce({ modelConfig: direct(server.baseURL) })).rejects.toMatchObject(expected)
})

test('a reply in parts is joined', async () => {
  // The part without text is skipped, and the others are joined with nothing between them.
  const body = JSON.stringify({
    choices: [{ message: { content: [{ text: '甲' }, { type: 'image' }, { text: '乙' }] } }],
  })
  await using server = await startModelServer([{ body }])
  expect((await askOnce({ modelConfig: direct(server.baseURL) })).text).toBe('甲乙')
})

test('a key is masked in refusals, and an answer that happens to hold the same word stays whole', async () => {
  // One reply for each of the three calls below: a refusal, a body that isn't JSON and so is
  // quoted in the error, and a proper answer. Masking must reach the first two and leave the third
  // alone.
  await using server = await startModelServer([
    { status: 401, error: 'bad key lm-studio' },
    { body: 'bad key lm-studio' },
    ['用 lm-studio 运行'],
  ])
  const ask = () => askOnce({ modelConfig: connection({ baseURL: server.baseURL, apiKey: 'lm-studio' }) })
  await expect(ask()).rejects.toThrow('bad key ******')
  await expect(ask()).rejects.toThrow('bad key ******')
  expect((await ask()).text).toBe('用 lm-studio 运行')
})

// The first column completes the title. An overlap is dropped: after "…须佩戴红色袖标上" the second piece
// repeats those eight characters, and only "岗。" is added. A reopened code fence goes too. A row of
// dashes, though, looks like an overlap at any length, and there both pieces must be kept in full.
test.each<[string, Reply[], string]>([
  ['is continued', [['严禁在无人监护时', LIMIT], '进入。'], '严禁在无人监护时进入。'],
  ['is continued twice, under another name', [['甲', { finish: 'MAX_TOKENS' }], ['乙', LIMIT], '丙'], '甲乙丙'],
  ['is repeated in part', [['安全员须佩戴红色袖标上', LIMIT], '须佩戴红色袖标上岗。'], '安全员须佩戴红色袖标上岗。'],
  ['goes on in a new code block', [['{"a":"一', LIMIT], '```json\n二"}'], '{"a":"一二"}'],
  ['goes on with a line of signs', [['|------------', LIMIT], '-----------|'], '|-----------------------|'],
  ['stands behind thoughts', ['<think>想\n</think>\n\n答'], '答'],
  ['stands behind thoughts that a template has begun', ['想</think>答'], '答'],
  ['speaks of the marks', ['用 <think> 和 </think> 包住'], '用 <think> 和 </think> 包住'],
])('an answer that %s comes back whole', async (_what, replies, text) => {
  await using server = await startModelServer(replies)
  expect((await askOnce({ modelConfig: direct(server.baseURL), user: '问' })).text).toBe(text)
  const conversations = server.requests.map(({ body }) => body.messages.map(({ role }) => role).join(' '))
  // The first request is left out of the comparison. Those after it must have one shape, with the
  // text so far as a single assistant turn, even at the second continuation. Rows with one reply
  // expect an empty set, which means that no second request was made.
  expect(new Set(conversations.slice(1))).toEqual(new Set(replies.length > 1 ? ['system user assistant user'] : []))
})

test('an answer without an end fails, and says that asking again won’t help', async () => {
  // A function instead of a list, so that the replies never run out and only the limit in the code
  // can end the exchange.
  await using server = await startModelServer(() => ['还有', LIMIT])
  await expect(askOnce({ modelConfig: direct(server.baseURL) })).rejects.toMatchObject({
    final: true,
    message: '模型没有写完回答，自动续写后仍未结束：本次输出达到单次长度上限、内容未写完。请把要求拆小，或换一个模型',
  })
  // The question itself and three continuations.
  expect(server.requests).toHaveLength(4)
})

test('a lost network is waited for where the model has answered before; a wrong address fails at once', async () => {
  // The first call takes "一" and thereby shows that the address works. The second meets the cut
  // connection, asks again and takes "二".
  await using server = await startModelServer(['一', [{ cut: true }], '二'])
  const ask = ({ baseURL }: { baseURL: string }) => askOnce({ modelConfig: direct(baseURL) })
  expect([(await ask(server)).text, (await ask(server)).text]).toEqual(['一', '二'])
  // Nothing listens on a free port, so the connection is refused. The error is caught as a value
  // because two of its fields are looked at.
  const failure = await ask({ baseURL: `http://127.0.0.1:${await freePort()}/v1` }).catch(error => error)
  expect(failure.message).toMatch(/^模型调用失败：.*ECONNREFUSED.*\n（提示：该地址没有程序应答/)
  // Whoever works through many questions may ask this one again.
  expect(failure.final).toBeUndefined()
})

test('silence ends in the time-out, a cancelled call at once, and one cancelled before reaches nobody', async () => {
  // Two servers, so that the request which times out doesn't count among those of the cancelled
  // calls.
  await using server = await startModelServer(() => [{ stall: true }])
  await using silent = await startModelServer(() => [{ stall: true }])
  const timedOut = askOnce({ modelConfig: direct(silent.baseURL), timeoutMs: 600 })
  // 600 ms are rounded to whole seconds for the message: 0.6 becomes 1.
  await expect(timedOut).rejects.toThrow('模型调用超时（1 秒），可减少单次文本量后重试')
  const modelConfig = direct(server.baseURL)
  const caller = new AbortController()
  const call = askOnce({ modelConfig, signal: caller.signal })
  // Aborting before the request has arrived would test a call that never went out, which is the
  // case further down.
  await vi.waitFor(() => expect(server.requests).toHaveLength(1))
  caller.abort()
  await expect(call).rejects.toMatchObject({ message: '已停止', cancelled: true })
  await expect(askOnce({ modelConfig, signal: caller.signal })).rejects.toMatchObject({ cancelled: true })
  // Still the one request from before: the call with a signal already aborted sent none.
  expect(server.requests).toHaveLength(1)
})

test('a connection that can be called neither way fails before any request', async () => {
  await expect(askOnce({ modelConfig: null })).rejects.toThrow('未选择可用的模型配置')
  // The name in the message comes from `connection`. A standalone model without a key is refused
  // before its address is tried.
  await expect(askOnce({ modelConfig: connection({ apiKey: '', baseURL: 'http://127.0.0.1:1/v1' }) })).rejects.toThrow(
    '模型「甲」还没填密钥',
  )
  // The configuration is in order here; what is lacking is the `dsh` client, which the call
  // doesn't hand over.
  await expect(askOnce({ modelConfig: routed })).rejects.toThrow('后台模型不可用（未连接 DSH 后台）')
})

/** A backend whose turn sends these events as soon as it is asked. */
async function answeringBackend(events: [type: string, data?: object][], history: object[] = []) {
  const backend: BackendServer = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      // The events go out while the prompt is still being handled, so a listener has to be there
      // before the question is put.
      for (const [type, data] of events) backend.event(sessionId, type, data)
    },
    'session.history': () => ({ events: history.map(event => ({ event })) }),
  })
  const dsh = new DshClient(() => backend.port)
  // Holds the event socket open for the whole test. Waiting until the backend counts it keeps the
  // events of a quick turn from being lost.
  const leave = dsh.subscribeMux(() => {})
  await vi.waitFor(() => expect(backend.sockets()).toBe(1))
  return {
    backend,
    dsh,
    leave,
    async [Symbol.asyncDispose]() {
      // One test has already called this by the time it gets here, so leaving twice must do no
      // harm.
      leave()
      await backend.close()
    },
  }
}

/**
 * The builders for what a backend says: a streamed piece of text, the end of a turn with its
 * reason, and a finished message as the history holds it.
 */
const delta = (text: string): [string, object] => ['assistant/chunk', { chunk: { type: 'text-delta', text } }]
const end = (kind: string, error?: object): [string, object] => ['turn/end', { reason: { kind, error } }]
const said = (text: string) => ({
  type: 'assistant/message',
  data: { message: { role: 'assistant', content: [{ type: 'text', text }] } },
})

test('the backend answers in a session that is gone afterwards, and nobody listens on', async () => {
  await using server = await answeringBackend([delta('答'), delta('案'), end('completed')])
  const reply = await askOnce({
    modelConfig: { ...routed, fromHarness: true },
    ...server,
    system: '规则',
    user: '问题',
  })
  expect(reply).toEqual({ text: '答案', usage: null, mode: 'harness' })
  expect(server.backend.payloads('session.selectModel')).toEqual([{ sessionId: 's1', provider: 'p', model: 'glm' }])
  // A prompt carries one text, so the rules and the question are joined by an empty line.
  expect(server.backend.payloads('session.prompt')).toEqual([
    { sessionId: 's1', mode: 'queue', content: [{ type: 'text', text: '规则\n\n问题' }] },
  ])
  // The reply doesn't wait for the session to be disposed of, hence the waiting here.
  await vi.waitFor(() => expect(server.backend.payloads('session.dispose')).toEqual([{ sessionId: 's1' }]))
  // Once the test's own subscription is gone the count must fall to 0; a listener left behind by
  // `askOnce` would keep the socket open.
  server.leave()
  await vi.waitFor(() => expect(server.backend.sockets()).toBe(0))
})

// Text that has arrived doesn't save a turn that ends in another way than "completed". In the last
// row the history is empty as well, so there is nothing to fall back on.
test.each<[string, [string, object?][], object]>([
  ['an error', [end('error', { message: '额度用尽' })], { message: '后台抽取失败：额度用尽' }],
  [
    'a turn that broke off',
    [delta('答'), end('limit')],
    { message: expect.stringMatching(/^后台抽取失败：模型没有写完/) },
  ],
  ['a cancelled turn', [delta('答'), end('cancelled')], { message: '已停止', cancelled: true }],
  ['a tool', [delta('答'), ['tool/call', { name: 'bash' }]], { message: expect.stringContaining('试图调用本机工具') }],
  ['no text', [end('completed')], { retryable: true, message: expect.stringMatching(/^这次后台模型没有输出内容/) }],
])('the backend disappoints: %s', async (_what, events, expected) => {
  await using server = await answeringBackend(events)
  await expect(askOnce({ modelConfig: routed, ...server })).rejects.toMatchObject(expected)
  // A session is disposed of after a failure too.
  await vi.waitFor(() => expect(server.backend.payloads('session.dispose')).toHaveLength(1))
})

test('a reply that was never streamed is found in the history', async () => {
  // The turn ends without a single piece of text. Of the two messages in the history the last one
  // counts.
  await using server = await answeringBackend([end('completed')], [said('旧'), said('新')])
  expect((await askOnce({ modelConfig: routed, ...server })).text).toBe('新')
})

test('a turn that ended before the event socket was open is noticed when it opens', async () => {
  const history: object[] = []
  // The turn is written to the history only and no event is ever sent, so the end can be noticed
  // only by reading it.
  await using backend = await startBackendServer({
    'session.prompt': () =>
      void history.push(said('快'), { type: 'turn/end', data: { reason: { kind: 'completed' } } }),
    'session.history': () => ({ events: history.map(event => ({ event })) }),
  })
  // The socket's first try finds nobody, as it does while the backend is starting.
  let tries = 0
  // Only the fourth request for the port is answered with 1. The number depends on how many calls
  // come before the socket's, so it must change when they do.
  const dsh = new DshClient(() => (tries++ === 3 ? 1 : backend.port))
  expect((await askOnce({ modelConfig: routed, dsh, timeoutMs: PATIENCE_MS })).text).toBe('快')
})

test('a question is asked again when its backend has ended meanwhile', async () => {
  await using backend = await startBackendServer({
    'session.prompt': ({ sessionId }) => {
      // The first session gets no events, just a cut socket after 100 ms. Its history is then
      // refused as unknown, and the question must be put again in a new session.
      if (sessionId === 's1') return void setTimeout(backend.cutSockets, 100)
      backend.event(sessionId, 'turn/end')
    },
    'session.history': ({ sessionId }) => {
      if (sessionId === 's1') throw new BackendRefusal('unknown-session', '会话不存在')
      return { events: [{ event: said('又在') }, { event: { type: 'turn/end' } }] }
    },
  })
  const dsh = new DshClient(() => backend.port)
  expect((await askOnce({ modelConfig: routed, dsh, timeoutMs: PATIENCE_MS })).text).toBe('又在')
})

test('a backend that stays silent ends in the time-out, and the caller can stop the wait', async () => {
  await using server = await answeringBackend([delta('答')])
  // 100 ms round down to 0 seconds in the message.
  await expect(askOnce({ modelConfig: routed, ...server, timeoutMs: 100 })).rejects.toThrow('模型调用超时（0 秒）')
  // The signal fires long before the default time-out of three minutes, so the error must come
  // from the caller's stop.
  const signal = AbortSignal.timeout(50)
  await expect(askOnce({ modelConfig: routed, ...server, signal })).rejects.toMatchObject({ cancelled: true })
  // Two calls, two sessions: neither way of giving up may leave one behind.
  await vi.waitFor(() => expect(server.backend.payloads('session.dispose')).toHaveLength(2))
})
