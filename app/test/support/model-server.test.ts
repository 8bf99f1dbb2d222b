/*
 * Drives the scripted chat server over real HTTP, since chunk borders, broken connections and
 * early closing show only on a socket. Each test starts a server of its own, whose replies are
 * used up in the order of the requests, and `await using` closes it even when an expectation
 * fails. What the client receives is compared with the script, and the server's record of requests
 * with what was sent.
 */
import { expect, test, vi } from 'vitest'
import { callTools, startModelServer } from './model-server'

/**
 * `body` is spread last, so a test can replace the model or the messages.
 */
const post = (baseURL: string, body: object, signal?: AbortSignal) =>
  fetch(`${baseURL}/chat/completions`, {
    method: 'POST',
    body: JSON.stringify({ model: 'm', messages: [], ...body }),
    signal,
  })

test('cuts the bytes where it is told to, and keeps the request', async () => {
  await using server = await startModelServer([{ pieces: ['钢筋', { finish: 'length' }], chunkBytes: 5 }])
  const response = await post(server.baseURL, { stream: true, stop: ['x'] })
  const chunks: Uint8Array[] = []
  for await (const chunk of response.body!) chunks.push(chunk)
  // Only a majority is asked for: the last chunk may be shorter, and the network may join some.
  expect(chunks.filter(({ length }) => length === 5).length).toBeGreaterThan(chunks.length / 2)
  const text = Buffer.concat(chunks).toString()
  expect(text).toContain('"content":"钢筋"')
  expect(text).toMatch(/"finish_reason":"length"[^\n]*\n\ndata: \[DONE\]\n\n$/)
  // The client read to the end, so its closing isn't recorded.
  expect(server.requests).toMatchObject([{ path: '/v1/chat/completions', body: { stop: ['x'] }, closedAt: null }])
})

test('joins the pieces of tool calls when one JSON value is wanted', async () => {
  const pieces = callTools(['save_file', { path: 'a.txt' }], ['run_script', { script: '/b.py', args: ['1'] }])
  await using server = await startModelServer([
    pieces,
    { status: 429, error: 'slow down', code: 'rate_limit_exceeded', retryAfter: 2 },
  ])
  // Without `stream` in the request, the pieces come back as one JSON value.
  const { choices } = (await (await post(server.baseURL, {})).json()) as {
    choices: { message: { tool_calls: { function: { name: string; arguments: string } }[] } }[]
  }
  expect(choices[0]!.message.tool_calls.map(call => [call.function.name, JSON.parse(call.function.arguments)])).toEqual(
    [
      ['save_file', { path: 'a.txt' }],
      ['run_script', { script: '/b.py', args: ['1'] }],
    ],
  )
  const refused = await post(server.baseURL, {})
  expect([refused.status, refused.headers.get('retry-after')]).toEqual([429, '2'])
  expect(await refused.json()).toEqual({ error: { message: 'slow down', code: 'rate_limit_exceeded' } })
})

test('breaks the connection, and notices when the client does', async () => {
  await using server = await startModelServer([
    ['一半', { cut: true }],
    ['等', { stall: true }],
  ])
  // The headers arrive before the break, so `post` resolves and reading the body is what fails.
  await expect((await post(server.baseURL, { stream: true })).text()).rejects.toThrow()
  const client = new AbortController()
  const stalled = await post(server.baseURL, { stream: true }, client.signal)
  client.abort()
  await expect(stalled.text()).rejects.toThrow()
  // The server learns of the abort by an event of its own, some time after the client's promise
  // has failed.
  await vi.waitFor(() => expect(server.requests[1]!.closedAt).toBeGreaterThan(0))
  // A break that the script asked for doesn't count as the client's.
  expect(server.requests[0]!.closedAt).toBeNull()
})
