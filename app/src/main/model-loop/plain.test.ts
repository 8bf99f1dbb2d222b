/*
 * Runs standalone steps against a local model server that plays scripted replies, then compares
 * the returned text, the recorded events, the requests the server received and the error messages.
 * The time limits are getters over one shared object, so a test can change them even while a step
 * is running, and they are set anew before each test. A test starts its server first, because the
 * step needs the address, and looks at the requests after the run. Where a reply is scripted but
 * must not be fetched, the number of requests shows it.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { freePort } from '../../../test/support/free-port'
import { type Piece, type Reply, startModelServer } from '../../../test/support/model-server'
import { standaloneStep } from '../../../test/support/standalone-step'
import { streamedText } from '../tasks/events'

/**
 * Vitest moves vi.mock above the imports, so the object that the factories use has to be hoisted
 * with them. The zeros are replaced by beforeEach before a test runs.
 */
const limits = vi.hoisted(() => ({ segment: 0, total: 0, pause: 0, patience: 0 }))
// The real module is spread first, so only the three limits below are replaced.
vi.mock('./limits', async original => ({
  ...(await original<object>()),
  // A getter is read at each access. A plain property would keep the value from the time the
  // module was loaded, and later changes to the shared object would have no effect.
  get STANDALONE_SEGMENT_TIMEOUT_MS() {
    return limits.segment
  },
  get AUTO_RESUME_TOTAL_MS() {
    return limits.total
  },
  get BUSY_PATIENCE_MS() {
    return limits.patience
  },
}))
vi.mock('../connections/chat-models/busy', async original => ({
  ...(await original<object>()),
  ownPause: () => limits.pause,
}))
vi.mock('../connections/chat-models/limits', async original => ({
  ...(await original<object>()),
  get AUTO_RESUME_WAIT_MS() {
    return limits.pause
  },
}))
// In milliseconds: 20 minutes for a request, 100 minutes for the step, one hour of patience. The
// pause of 1 ms lets retries follow at once, so a test that needs a long pause has to set it.
beforeEach(() => void Object.assign(limits, { segment: 1_200_000, total: 6_000_000, pause: 1, patience: 3_600_000 }))

test('streams an answer: what was asked, what is shown, what it cost', async () => {
  await using server = await startModelServer([
    {
      pieces: [{ reasoning: '先想想' }, '钢', '筋', { usage: { prompt_tokens: 7, completion_tokens: 2 } }],
      chunkBytes: 50,
    },
  ])
  // The address gets three slashes at its end, and the path checked below must still come out
  // without doubled ones.
  const { run, step, eventTypes } = standaloneStep({ baseURL: `${server.baseURL}///` })
  expect(await run()).toBe('钢筋')
  const { path, headers, body } = server.requests[0]!
  expect([path, headers.authorization]).toEqual(['/v1/chat/completions', 'Bearer sk-test'])
  // The whole body is compared, so an additional field in the request, such as a list of tools,
  // fails the test.
  expect(body).toEqual({
    model: 'm',
    stream: true,
    messages: [
      { role: 'system', content: '【角色设定】' },
      { role: 'user', content: '写方案' },
    ],
  })
  // The total is 7 + 2, and it isn't an estimate because the stream itself reported its usage.
  expect(step.tokens).toEqual({ input: 7, output: 2, total: 9, estimated: false })
  expect(eventTypes()).toEqual([
    ...['turn/start', 'step/start', 'request/header', 'reasoning-delta', 'text-delta', 'text-delta'],
    ...['usage', 'finish', 'turn/end'],
  ])
})

// Thoughts don't count as written text, so what is written stays empty and runPlainStep puts its
// fixed sentence in place of the result.
test('a model that answers nothing is told as that, and no empty result passes for its work', async () => {
  await using server = await startModelServer(() => [{ reasoning: '想完了' }])
  expect(await standaloneStep({ baseURL: server.baseURL }).run()).toBe('（模型未输出文本）')
})

test('goes on after a cut connection, a stall and an answer that was too long, without gap or repeat', async () => {
  const text = '一二三四五六七八九十'
  // The slices hold 3, 2, 4 and 1 of the ten characters, so a lost or doubled one shows in the
  // comparison with the whole text.
  const replies: Reply[] = [
    [text.slice(0, 3), { cut: true }],
    [text.slice(3, 5), { stall: true }],
    [text.slice(5, 9), { finish: 'length' }],
    text.slice(9),
  ]
  await using server = await startModelServer(({ index }) => {
    // Only the request that stalls, the next one, has a short limit.
    limits.segment = index === 0 ? 2000 : 1_200_000
    return replies[index]!
  })
  const { run, step } = standaloneStep({ baseURL: server.baseURL })
  expect(await run()).toBe(text)
  // The fourth request carries the whole history: system and user at 0 and 1, the three fragments
  // at 2, 4 and 6, and after each the directive that names its interruption, at 3, 5 and 7.
  const last = server.requests[3]!.body.messages
  const said = last.filter(({ role }) => role === 'assistant').map(({ content }) => content)
  expect(said).toEqual([text.slice(0, 3), text.slice(3, 5), text.slice(5, 9)])
  expect(last[3]!.content).toContain('因网络/连接中断')
  expect(last[5]!.content).toContain('因单次请求达到 20 分钟上限被中断')
  expect(last[7]!.content).toContain('因单次输出达到长度上限被截断')
  expect([step._autoResumeCount, step._autoResumeNotes?.length]).toEqual([3, 3])
  // Only the stalled request has a closing time, as the step had to give it up itself.
  expect(server.requests.map(({ closedAt }) => closedAt !== null)).toEqual([false, true, false, false])
})

test('an answer that is being written is never cut, however long a single request may last', async () => {
  limits.segment = 4000
  const text = '一二三四五六七八九十'.repeat(2)
  // Twenty characters with 220 ms after each take about 4.4 seconds, longer than the limit of 4
  // seconds. A limit on the whole duration would cut this answer, one on silence doesn't.
  const slowly = Array.from(text, (character): Piece[] => [character, { pause: 220 }]).flat()
  await using server = await startModelServer([slowly])
  expect(await standaloneStep({ baseURL: server.baseURL }).run()).toBe(text)
})

test('a step that reaches its own limit while it writes is ended, and told with that limit', async () => {
  // The limit for a request is far longer than that of the step, so only the latter can end this
  // run.
  Object.assign(limits, { segment: 120_000, total: 1500 })
  const endless = async function* (): AsyncGenerator<Piece> {
    for (;;) yield* ['字', { pause: 50 }]
  }
  await using server = await startModelServer(endless)
  const { run } = standaloneStep({ baseURL: server.baseURL })
  // The text comes from timeoutMessage in plain.ts. The limit of 1500 ms shows as 0 minutes, and
  // nothing was resumed because the stream never broke off.
  await expect(run()).rejects.toThrow(/^本步已达到时间上限（0 分钟）：本步已自动续接 0 次/)
})

// The second answer differs slightly from what it repeats, “菜单”。 against “菜单”键。, so comparing
// whole texts wouldn't find the repetition. In both cases the first wording has to stay.
test.each([
  ['says that it goes on', '好的，继续：\n\n，直到听到提示音。'],
  ['begins again', '好的，以下是完整的手册：\n\n# 手册\n\n1. 按“菜单”。\n2. 手指按压三次，直到听到提示音。'],
])('a model that %s after a cut leaves neither a remark nor a repetition', async (_what, more) => {
  await using server = await startModelServer([
    ['# 手册\n\n1. 按“菜单”键。\n2. 手指按压三次', { finish: 'length' }],
    more,
  ])
  const { run } = standaloneStep({ baseURL: server.baseURL })
  expect(await run()).toBe('# 手册\n\n1. 按“菜单”键。\n2. 手指按压三次，直到听到提示音。')
})

// The third column is what must be put between the two parts. A heading needs an empty line around
// it and a table row one line break, but a heading cut within its words, a number such as 3.5 and
// plain sentences are joined directly. A part that brings its own line break gets no second one,
// and a table row equal to the one before it is not dropped as a repetition.
test.each([
  ['## 二、用电', '配电箱上锁。', '\n\n'],
  ['## 二、用', '电\n\n配电箱上锁。', ''],
  ['配电箱上锁。', '## 三、消防', '\n\n'],
  ['| 防护 | 两处 |', '| 电箱 | 一处 |', '\n'],
  ['| 是 | 是 |', '\n| 是 | 是 |\n| 否 | 是 |', ''],
  ['单价3', '.5元', ''],
  ['配电箱上锁。', '灭火器齐全。', ''],
])('a text that is cut between two lines keeps them apart: %s, %s', async (text, more, between) => {
  await using server = await startModelServer([[`# 报告\n\n${text}`, { finish: 'length' }], [more]])
  expect(await standaloneStep({ baseURL: server.baseURL }).run()).toBe(`# 报告\n\n${text}${between}${more}`)
})

test('thoughts that a template has begun, and words that are repeated after a cut, are no part of the answer', async () => {
  // The first reply closes a block of thoughts that it never opened, and all up to that tag must
  // go. The second begins with the ten characters that the first ended with, and they may stand
  // only once.
  await using server = await startModelServer([
    ['先想\n</think>\n\n一、总则：本工程采用商品混凝土', { finish: 'length' }],
    '本工程采用商品混凝土浇筑。',
  ])
  const { run } = standaloneStep({ baseURL: server.baseURL })
  expect(await run()).toBe('一、总则：本工程采用商品混凝土浇筑。')
  const [, , answer, directive] = server.requests[1]!.body.messages
  expect(answer!.content).toBe('一、总则：本工程采用商品混凝土')
  // It has no tools, and a report would stand in its text.
  expect(directive!.content).not.toMatch(/save_file|说明本步/)
})

test('in a small window the request is cut, but never the end of the text that the model is to continue', async () => {
  // The answer so far has 2504 characters and the input 4000, against a window of 4096 tokens. The
  // last four characters mark the end, which has to survive the shortening.
  const written = `${'文'.repeat(2500)}写到这里`
  await using server = await startModelServer([[written, { finish: 'length' }], '结束'])
  const inputs = { fullUser: '长'.repeat(4000) }
  await standaloneStep({ baseURL: server.baseURL, modelConfig: { contextWindow: 4096 }, inputs }).run()
  const [, request, answer] = server.requests[1]!.body.messages
  expect(request!.content).toContain('任务输入/附件过长')
  expect(answer!.content).toMatch(/写到这里$/)
})

test('goes on in the morning when the machine has slept', async () => {
  // Registered before the clock is changed, so that the real one returns even when the test fails.
  onTestFinished(() => void vi.useRealTimers())
  // Only Date is faked. Timers stay real, so the server and the pauses go on working while the
  // clock jumps.
  vi.useFakeTimers({ toFake: ['Date'] })
  async function* untilTheNight() {
    yield '晚上'
    // Ten hours are far beyond both the request's 20 minutes and the step's 100, so a step that
    // counted the time asleep would end here instead of going on.
    vi.setSystemTime(Date.now() + 10 * 3_600_000)
    yield { cut: true as const }
  }
  await using server = await startModelServer([untilTheNight(), ['，早上']])
  expect(await standaloneStep({ baseURL: server.baseURL }).run()).toBe('晚上，早上')
})

test('a lost network and a busy provider are waited for, longer each time, and the answer holds nothing of that', async () => {
  const lost: Reply = [{ cut: true }]
  const busy: Reply = { status: 429, error: 'too many requests', retryAfter: 0 }
  // Eight requests in all: four that are cut before any text, a busy one, one that breaks off
  // after a character, another lost one, and the rest of the answer.
  await using server = await startModelServer([...Array(4).fill(lost), busy, ['方', { cut: true }], lost, '案'])
  const { run, step } = standaloneStep({ baseURL: server.baseURL })
  expect(await run()).toBe('方案')
  // Keeps the first sentence of each notice. Notices are text chunks with a mark of their own,
  // which is how they stay out of the result.
  const notices = step.events.flatMap(({ data }) => (data.chunk?.isNotice ? data.chunk.text.trim().split('。')[0] : []))
  const [unreachable, waiting] = ['连不上模型接口', '模型接口繁忙'].map(
    why => `【软件自动续接】${why}，约 1 秒后自动重试`,
  )
  // Only the cut after written text is counted, as 1/3. Failures before any text are just waited
  // for, so four in a row don't use up the three continuations.
  expect(notices).toEqual([...Array(4).fill(unreachable), waiting, '【软件自动续接 1/3】因网络/连接中断', unreachable])
})

test('a provider that is busy in the middle of its answer is waited for like one that refuses, until patience ends', async () => {
  // A refusal inside a stream with no text before it, in place of an HTTP status that says so.
  const turnedAway: Reply = { body: 'data: {"error":{"message":"try later","code":429}}\n\n' }
  const busy: Reply[] = [turnedAway, turnedAway, ['方', { error: '429 rate limit' }], ['案', { error: 'Overloaded' }]]
  const end = ['。', { usage: { prompt_tokens: 1 } }]
  // Requests 0 to 3 meet the busy replies and 4 gets the end. Requests 5 and 6 belong to the two
  // later steps of this test, which use the same server.
  await using server = await startModelServer(({ index }) => busy[index] ?? [end, busy[2]!, turnedAway][index - 4]!)
  const { run, step } = standaloneStep({ baseURL: server.baseURL })
  expect(await run()).toBe('方案。')
  // Waiting for a busy provider is not counted as a continuation, even where text had already been
  // written.
  expect(step._autoResumeCount).toBeUndefined()
  const conversations = server.requests.map(({ body }) => body.messages.slice(2).map(({ content }) => content))
  // As long as nothing is written, the same request is repeated without a directive. The fifth
  // carries both fragments, each followed by one.
  expect(conversations.slice(0, 3)).toEqual([[], [], []])
  expect(conversations[4]).toEqual(['方', expect.stringContaining('繁忙'), '案', expect.stringContaining('繁忙')])

  // Without patience the first busy answer ends a step. The sixth request is thus the only one of
  // the next step, and its fragment remains in the events.
  limits.patience = 0
  const late = standaloneStep({ baseURL: server.baseURL })
  await expect(late.run()).rejects.toThrow(/^429 rate limit\n（提示：模型接口繁忙/)
  expect([server.requests.length, streamedText(late.step)]).toEqual([6, '方'])
  const unserved = standaloneStep({ baseURL: server.baseURL })
  await expect(unserved.run()).rejects.toThrow(/^try later\n（提示：模型接口繁忙/)
  expect(unserved.step.tokens.total).toBe(0)
})

test('an address where nobody answers ends the step after half a minute, and a stop at once', async () => {
  const address = `http://127.0.0.1:${await freePort()}/v1`
  const away = standaloneStep({ baseURL: address })
  await expect(away.run()).rejects.toThrow(/^多次重试仍连不上模型接口：.*ECONNREFUSED.*\n（提示：该地址没有程序应答/)
  const notices = away.step.events.filter(({ data }) => data.chunk?.isNotice)
  expect(notices).toHaveLength(5)

  // With a pause of an hour, only the stop can end this step in time.
  limits.pause = 3_600_000
  const stopped = standaloneStep({ baseURL: address })
  const ended = expect(stopped.run()).rejects.toMatchObject({ cancelled: true })
  // No model has answered, so this text can only be the notice about waiting, and it shows that
  // the pause has begun.
  await vi.waitFor(() => expect(stopped.eventTypes()).toContain('text-delta'))
  stopped.stop()
  await ended
})

test('gives up after three attempts to go on, and keeps what was written', async () => {
  const cut: Reply = ['半', { finish: 'length' }]
  await using server = await startModelServer([cut, cut, cut, cut, '多余'])
  const { run, step } = standaloneStep({ baseURL: server.baseURL })
  await expect(run()).rejects.toThrow('模型输出被终止（finish_reason=length）：本次输出达到单次长度上限、内容未写完')
  // The first request and three continuations make four, each adding one character. The fifth
  // reply is not fetched.
  expect([server.requests.length, step._partialText]).toEqual([4, '半半半半'])
})

// None of these would get better by waiting or continuing, and that includes status 500 and errors
// that follow written text. A second reply is ready, so a retry would show as a second request.
test.each([
  [
    'a refused key',
    { status: 401, error: 'invalid key' },
    /^接口返回 HTTP 401：.*invalid key.*\n（提示：HTTP 401 通常表示/,
  ],
  ['a wrong address', { status: 404, error: 'no such page' }, /接口地址可能填错/],
  ['a web page in place of an answer', { body: '<html>welcome</html>' }, /^接口返回 HTTP 200：<html>welcome/],
  ['an error with status 200', { body: '{"msg":"额度用完"}' }, /^接口返回 HTTP 200：{"msg":"额度用完"}$/],
  [
    'a fault of the server',
    { status: 500, error: 'model not found' },
    /^大模型接口返回服务端错误（HTTP 500）：model not found\n（说明/,
  ],
  ['an error inside the stream', ['半', { error: '额度用完' }], /^额度用完\n（提示：账户的余额或额度已用完/],
  ['a lost upstream', ['半', { error: 'upstream connect error' }], /^upstream connect error\n（提示：网关/],
  ['a refused key', ['半', { error: 'Invalid API key' }], /^Invalid API key$/],
  [
    'an error in a form of the provider’s own',
    { body: 'data: {"choices":[{"delta":{"content":"半"}}]}\n\ndata: {"code":"1002","message":"auth failed"}\n\n' },
    /^auth failed$/,
  ],
] satisfies [string, Reply, RegExp][])('fails at once on %s', async (_what, reply, message) => {
  await using server = await startModelServer([reply, '多余'])
  await expect(standaloneStep({ baseURL: server.baseURL }).run()).rejects.toThrow(message)
  expect(server.requests).toHaveLength(1)
})

test('serves an endpoint that neither streams nor takes as much as is thought', async () => {
  const refusal = "This model's maximum context length is 9000 tokens."
  // Streaming is refused first, so length is judged only once a request comes without it. The
  // input of 30,000 characters then has to be shortened until the whole body has at most 20,000.
  await using server = await startModelServer(({ body }) => {
    if (body.stream) return { status: 400, error: 'stream is not supported' }
    return JSON.stringify(body).length > 20_000 ? { status: 400, error: refusal } : '完成'
  })
  expect(await standaloneStep({ baseURL: server.baseURL, inputs: { fullUser: '长'.repeat(30_000) } }).run()).toBe(
    '完成',
  )
  expect(server.requests).toHaveLength(4)
})

// The last key contains a zero-width space, which can't be seen in a settings field.
test.each([
  [{ baseURL: '' }, '独立直连模型缺少接口地址'],
  [{ apiKey: '' }, '独立直连模型缺少 API 密钥'],
  [{ apiKey: 'sk-\u200B1' }, '独立直连模型的 API 密钥含有中文或不可见字符'],
])('asks for what the connection lacks', async (modelConfig, message) => {
  const { run, step } = standaloneStep({ baseURL: 'http://127.0.0.1:1', modelConfig })
  await expect(run()).rejects.toThrow(message)
  // The check comes before the step starts: not even the start of a turn is recorded.
  expect(step.events).toEqual([])
})

test('a stop closes the connection and ends the step, also in the pause before it would go on', async () => {
  await using server = await startModelServer([['一', { stall: true }], ['二', { finish: 'length' }], '多余'])
  const streaming = standaloneStep({ baseURL: server.baseURL })
  const stopped = expect(streaming.run()).rejects.toMatchObject({ message: '任务已被停止', cancelled: true })
  await vi.waitFor(() => expect(streaming.eventTypes()).toContain('text-delta'))
  streaming.stop()
  await stopped
  // The server learns of the closed connection a little after the step has ended, so this is
  // polled.
  await vi.waitFor(() => expect(server.requests[0]!.closedAt).not.toBeNull())

  limits.pause = 3_600_000
  const pausing = standaloneStep({ baseURL: server.baseURL })
  const ended = expect(pausing.run()).rejects.toMatchObject({ cancelled: true })
  // The count rises before the pause is over, so the stop falls into the pause. The third reply
  // must then remain unfetched.
  await vi.waitFor(() => expect(pausing.step._autoResumeCount).toBe(1))
  pausing.stop()
  await ended
  expect(server.requests).toHaveLength(2)
})

// The key can come back in an HTTP error, in a body with status 200 or inside the stream, and six
// asterisks have to stand in its place each time.
test.each([
  [{ status: 401, error: 'Incorrect API key provided: sk-test' }],
  [{ body: '{"msg":"no such key sk-test"}' }],
  [['半', { error: 'key sk-test has expired' }]],
] satisfies [Reply][])('a key that the provider repeats is masked: %#', async reply => {
  await using server = await startModelServer([reply])
  await expect(standaloneStep({ baseURL: server.baseURL }).run()).rejects.toThrow(/ \*{6}/)
})

test('a stream that ends properly in the middle of an event is a cut one; parts are text and thoughts', async () => {
  const event = (content: unknown) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}`
  const thought = event([{ type: 'thinking', thinking: [{ type: 'text', text: '想' }] }])
  // The last event loses its final three characters and is no longer valid JSON, so its 丢 must not
  // reach the answer and the step has to ask again. The second body also lacks the closing blank
  // line, but its JSON is whole and its text counts.
  await using server = await startModelServer([
    { body: `${thought}\n\n${event([{ type: 'text', text: '一' }])}\n\n${event('丢').slice(0, -3)}` },
    { body: event('二') },
  ])
  const { run, eventTypes } = standaloneStep({ baseURL: server.baseURL })
  expect(await run()).toBe('一二')
  expect(eventTypes()).toContain('reasoning-delta')
})
