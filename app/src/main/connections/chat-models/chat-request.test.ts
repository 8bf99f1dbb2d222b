/*
 * Runs requestChat against a local model server that refuses certain forms of a request, and
 * checks which form gets through, what is remembered for the next call and when a busy server is
 * asked again. The server records what it receives, so the tests judge by the number and the
 * bodies of those requests as well as by the response. The length of a pause is checked on
 * pauseAfter directly, without waiting.
 */
import { expect, test, vi } from 'vitest'
import { type ModelRequest, type Reply, startModelServer } from '../../../../test/support/model-server'
import { refusalOf } from '../../../../test/support/vendor-refusals'
import { pauseAfter } from './busy'
import { requestChat } from './chat-request'

const MESSAGES = [
  { role: 'user', content: '问' },
  { role: 'assistant', content: '答', reasoning_content: '想' },
  { role: 'user', content: '再问' },
]
/**
 * Not streamed and with limits of its own, while STEP streams and brings tools. Between them they
 * hold the parameters that the refusals below object to.
 */
const QUESTION = { messages: MESSAGES, stream: false, temperature: 0, max_tokens: 2000 }
const STEP = {
  messages: MESSAGES,
  tools: [{ type: 'function' }],
  stream: true,
  stream_options: { include_usage: true },
}

const ask = ({ baseURL }: { baseURL: string }, wanted: object, model = 'm', more: object = {}) =>
  requestChat(
    { baseURL, apiKey: 'k', model },
    { messages: MESSAGES, ...wanted },
    {
      // A function, so that each call starts 20 seconds of its own; one signal made beforehand
      // would already be running down.
      attempt: () => AbortSignal.timeout(20_000),
      ...more,
    },
  )

/** Refuses with this sentence whatever request it is written for. */
const refusing =
  (sentence: string, isRefused: (body: ModelRequest['body']) => boolean) =>
  ({ body }: ModelRequest): Reply | undefined =>
    isRefused(body) ? { status: 400, error: sentence } : undefined

// The last column is what remains of the accepted body besides messages, model and tools. So {}
// for the server without streams means that stream_options has gone together with stream.
test.each<[string, object, (request: ModelRequest) => Reply | undefined, object]>([
  ['GPT-5', QUESTION, request => refusalOf('gpt-5', request), { stream: false, max_completion_tokens: 2000 }],
  ['Kimi K2.6', QUESTION, request => refusalOf('kimi-k2.6', request), { stream: false, max_tokens: 2000 }],
  ['Qwen3', QUESTION, request => refusalOf('qwen3-32b', request), { stream: true, temperature: 0, max_tokens: 2000 }],
  [
    'a model that writes less at once',
    QUESTION,
    refusing(
      'the valid range of max_tokens is [1, 1024]',
      body => 'max_tokens' in body || 'max_completion_tokens' in body,
    ),
    { stream: false, temperature: 0 },
  ],
  [
    'a server that names nothing',
    QUESTION,
    refusing('Extra fields are not permitted', body => 'temperature' in body || 'max_tokens' in body),
    { stream: false },
  ],
  ['a server without usage', STEP, refusing('stream_options?', body => 'stream_options' in body), { stream: true }],
  ['a server without streams', STEP, refusing('Unsupported parameter: stream', ({ stream }) => stream === true), {}],
  [
    'a model that reasons or calls',
    STEP,
    refusing("set reasoning_effort to 'none' to use tools", ({ reasoning_effort }) => reasoning_effort !== 'none'),
    { stream: true, stream_options: { include_usage: true }, reasoning_effort: 'none' },
  ],
])('%s is asked in the form that it takes, and at once the next time', async (_what, wanted, refusal, taken) => {
  await using server = await startModelServer(request => refusal(request) ?? '答')
  // Counts only the requests of this one call, since the server's list grows through the whole
  // test.
  const requestsFor = async (model?: string) => {
    const before = server.requests.length
    const response = await ask(server, wanted, model)
    // The answer may arrive streamed or whole, depending on the form that was accepted, so only
    // its text is looked for.
    expect([response.ok, await response.text()]).toEqual([true, expect.stringContaining('答')])
    return server.requests.length - before
  }
  // More than one request means that the first form was refused. Exactly one on the next call
  // means that the accepted form was remembered between calls.
  expect(await requestsFor()).toBeGreaterThan(1)
  expect(await requestsFor()).toBe(1)
  // Has to be read before the other model is asked, because that call adds requests of its own to
  // the end of the list.
  const { messages, model, tools, ...parameters } = server.requests.at(-1)!.body
  expect(parameters).toEqual(taken)
  // Another model at the same address may take what this one refuses.
  expect(await requestsFor('other')).toBeGreaterThan(1)
})

test('a refusal that no other form mends comes back, and nothing is learnt from it', async () => {
  await using server = await startModelServer(() => ({ status: 400, error: 'Unknown model' }))
  const first = await ask(server, QUESTION)
  expect([first.status, await first.text()]).toEqual([400, expect.stringContaining('Unknown model')])
  await ask(server, QUESTION)
  const forms = server.requests.map(({ body }) => Object.keys(body))
  // Both calls must try the same forms in the same order, so the list has to consist of two equal
  // halves. Had the first call left something behind, the second would differ or be shorter. Only
  // the names of the parameters are compared, not their values.
  expect(forms.slice(forms.length / 2)).toEqual(forms.slice(0, forms.length / 2))
})

/**
 * The case that uses this allows from 60 seconds, because time passes between building the table
 * and running the case. Its upper end covers 120 seconds stretched by half, which is 180.
 */
const inTwoMinutes = () => new Date(Date.now() + 120_000).toUTCString()

/** In ms, the shortest and the longest pause that somebody may make. */
test.each<[string, number, string | undefined, string, number, [least: number, most: number] | undefined]>([
  ['seconds', 429, '7', 'slow down', 0, [7000, 10_500]],
  ['a date', 503, inTwoMinutes(), '', 0, [60_000, 181_000]],
  ['a date that has passed', 429, 'Sat, 26 Dec 2020 00:00:00 GMT', '', 0, [0, 0]],
  ['no pause', 429, undefined, 'Throttling.RateQuota', 0, [500, 1000]],
  ['no pause, for the fourth time', 503, 'soon', 'overloaded', 3, [4000, 8000]],
  ['no pause, for the hundredth time', 429, undefined, '', 99, [6000, 12_000]],
  ['too short a pause, for the fourth time', 429, '0', '', 3, [4000, 8000]],
  [
    'a pause in its answer',
    429,
    undefined,
    '{"message":"exceeded your quota","retryDelay": "34.4s"}',
    0,
    [34_400, 51_600],
  ],
  ['a spent balance', 429, '1', '{"code":"1113","message":"余额不足或无可用资源包,请充值。"}', 0, undefined],
  ['a spent quota', 429, '1', '{"code":"insufficient_quota"}', 0, undefined],
  ['another failure', 500, '1', '', 0, undefined],
])('a busy provider that names %s', (_what, status, retryAfter, refusal, pauses, expected) => {
  const response = new Response('', { status, headers: retryAfter ? { 'retry-after': retryAfter } : {} })
  // The pause is random, so one draw would prove little. With seconds of 7, the draws lie between
  // 7000 and 7000 * 1.5 = 10,500; with no time named after three pauses, between half of 1000 * 2
  // ** 3 and the whole, 4000 to 8000.
  const made = Array.from({ length: 50 }, () => pauseAfter(response, refusal, pauses))
  // The set shrinks 50 equal results to one, so a single draw that gave a number would fail here.
  if (!expected) return expect(new Set(made)).toEqual(new Set([undefined]))
  const [least, most] = expected
  for (const pause of made) {
    expect(pause).toBeGreaterThanOrEqual(least)
    expect(pause).toBeLessThanOrEqual(most)
  }
  // Those who were refused together don't all come back together.
  if (most > 0)
    expect(Math.max(...(made as number[])) - Math.min(...(made as number[]))).toBeGreaterThan((most - least) / 4)
})

test('a busy provider is asked again, unless the pause is too long or a stop ends it', async () => {
  const busy = { status: 429, error: 'slow', retryAfter: 0 }
  // The replies are used up in order, one for each request: two for the first call below, then one
  // for each of the other three.
  await using server = await startModelServer([
    busy,
    '答',
    busy,
    { ...busy, retryAfter: 3600 },
    { ...busy, retryAfter: 60 },
  ])
  expect((await ask(server, {})).ok).toBe(true)
  // Without patience even a pause of 0 seconds isn't followed by another request, and the refusal
  // itself comes back.
  expect((await ask(server, {}, 'm', { patienceMs: 0 })).status).toBe(429)
  // An hour is more than the call will wait by default, so it returns the 429 at once.
  expect((await ask(server, {})).status).toBe(429)
  const stop = new AbortController()
  // The expectation is attached before the stop, so the rejection is already handled when it
  // comes.
  const asked = expect(ask(server, {}, 'm', { stop: stop.signal })).rejects.toThrow(/abort/)
  // The stop must come after the fifth request has arrived; earlier, the call could end without
  // having asked at all.
  await vi.waitFor(() => expect(server.requests).toHaveLength(5))
  stop.abort()
  await asked
  // Still five: the stop ended the call, and no further request followed.
  expect(server.requests).toHaveLength(5)
})
