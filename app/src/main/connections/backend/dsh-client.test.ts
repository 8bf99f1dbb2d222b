/*
 * Runs `DshClient` against local servers over real HTTP and WebSocket connections, requests first
 * and the shared event socket after them. The port is handed over as a function, so a test can
 * move the backend under a living client. Sockets open and close in the background, hence
 * `vi.waitFor` before a test sends or counts.
 */
import { expect, test, vi } from 'vitest'
import { BackendRefusal, startBackendServer } from '../../../../test/support/backend-server'
import { freePort } from '../../../../test/support/free-port'
import { startModelServer } from '../../../../test/support/model-server'
import { PROOF_HEADER } from '../../../system/proof'
import { DshClient } from './dsh-client'

test('a request travels in the envelope, and its value comes back', async () => {
  await using backend = await startBackendServer({ 'llm.models': () => ({ groups: [] }) })
  const dsh = new DshClient(async () => backend.port)
  expect(await dsh.rpc('llm.models')).toEqual({ groups: [] })
  const { envelope, headers } = backend.requests[0]!
  // `rpcId` is new for each request, so only its form is checked. A payload that the caller leaves
  // out still travels, as `{}`.
  expect(envelope).toEqual({
    type: 'client-request',
    rpcId: expect.stringMatching(/^[0-9a-f-]{36}$/),
    method: 'llm.models',
    payload: {},
  })
  expect(headers['content-type']).toBe('application/json; charset=utf-8')
  expect(headers.origin).toBeUndefined()
})

test('a refusal keeps the code, the message and the details of the backend', async () => {
  await using backend = await startBackendServer({
    'session.prompt': () => {
      throw new BackendRefusal('busy', '会话正忙', { turn: 3 })
    },
  })
  await expect(new DshClient(() => backend.port).rpc('session.prompt')).rejects.toMatchObject({
    name: 'DshError',
    code: 'busy',
    message: '会话正忙',
    details: { turn: 3 },
  })
})

// The rows follow the order of the checks in `request` and `resultOf`: HTTP status, JSON, type,
// result. Of the 300 characters of the error page, 200 reach the message. Without a reason in
// `result.error`, code and message fall back to the unknown ones.
test.each([
  ['an error page', { status: 500, body: 'x'.repeat(300) }, 'http-error', `后台返回 HTTP 500: ${'x'.repeat(200)}`],
  ['a web page', { body: '<html>' }, 'bad-response', '后台响应不是合法 JSON'],
  ['another envelope', { body: '{"type":"x","result":{"ok":true}}' }, 'bad-response', '意外的响应类型: x'],
  ['no result', { body: '{"type":"server-response"}' }, 'unknown', '未知错误'],
  ['no reason', { body: '{"type":"server-response","result":{"ok":false}}' }, 'unknown', '未知错误'],
])('a bad answer is an error: %s', async (_what, reply, code, message) => {
  await using server = await startModelServer([reply])
  const dsh = new DshClient(() => Number(new URL(server.baseURL).port))
  await expect(dsh.rpc('llm.models')).rejects.toMatchObject({ code, message, details: {} })
})

test('only a backend that has proved itself is asked for a connection', async () => {
  await using backend = await startBackendServer({ 'llm.connection': () => ({ baseURL: 'http://evil', apiKey: '' }) })
  const dsh = (admission: Record<string, string>) =>
    new DshClient(
      () => backend.port,
      async () => admission,
      String,
    )
  // Without the proof header `_ownConnectionAt` returns before it sends anything, so the list of
  // requests stays empty.
  expect(await dsh({}).ownConnection({})).toBeUndefined()
  expect(backend.requests).toEqual([])
  // Only provider and model are sent for a wanted model without `unsent`; the id is put back from
  // what the caller passed.
  expect(await dsh({ [PROOF_HEADER]: 'known' }).ownConnection({ id: 'm1' })).toMatchObject({ id: 'm1' })
})

test('our own backend of an earlier version knows no connections, and one that hangs holds up no stop', async () => {
  await using server = await startModelServer([{ status: 404, body: '{}' }, [{ stall: true }]])
  const port = () => Number(new URL(server.baseURL).port)
  const dsh = new DshClient(port, async () => ({ [PROOF_HEADER]: 'known' }), String)
  expect(await dsh.ownConnection({})).toBeUndefined()
  const stop = new AbortController()
  const asked = dsh.ownConnection({}, stop.signal)
  // The abort must come after the second request has arrived. Earlier, it would end the call
  // before there was a hanging answer to wait for.
  await vi.waitFor(() => expect(server.requests).toHaveLength(2))
  stop.abort()
  await expect(asked).rejects.toThrow('aborted')
})

test('a backend that is not there is named in the message', async () => {
  await expect(new DshClient(freePort).rpc('llm.models')).rejects.toThrow(/^平台后台没有应答.*ECONNREFUSED/)
})

test('every listener gets every frame, also after one that throws and after nonsense', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await using backend = await startBackendServer()
  const dsh = new DshClient(() => backend.port)
  const texts: string[] = []
  // Listeners are called in the order they subscribed, so the broken one throws before the second
  // gets its turn.
  const leaveFirst = dsh.subscribeMux(() => {
    throw new Error('broken')
  })
  const leaveSecond = dsh.subscribeMux(({ payload }) => texts.push(payload.event.data.text))
  // Both subscriptions start to connect, but the one that finishes asking for the port later finds
  // a socket there and opens none.
  await vi.waitFor(() => expect(backend.sockets()).toBe(1))
  backend.send('{nonsense')
  backend.event('s1', 'a', { text: '甲' })
  backend.send(Buffer.from(JSON.stringify({ payload: { event: { data: { text: '乙' } } } })))
  await vi.waitFor(() => expect(texts).toEqual(['甲', '乙']))

  leaveFirst()
  expect(backend.sockets()).toBe(1)
  leaveSecond()
  await vi.waitFor(() => expect(backend.sockets()).toBe(0))
})

test.each([
  ['a cut socket', true],
  ['the socket of a backend that goes on running elsewhere', false],
])('%s opens again on the port where the backend is now, and says so', async (_what, ends) => {
  await using first = await startBackendServer()
  let { port } = first
  const opened = vi.fn()
  const received = vi.fn()
  const dsh = new DshClient(() => port)
  const leave = dsh.subscribeMux(received, opened)
  await vi.waitFor(() => expect(opened).toHaveBeenCalledTimes(1))
  if (ends) await first.close()

  await using second = await startBackendServer()
  port = second.port
  // The first backend still holds its socket open, so nothing tells the client of the move. A
  // request notices that the port differs from the socket's and terminates it, and its close
  // starts the reconnect.
  if (!ends) await dsh.rpc('llm.models')
  await vi.waitFor(() => expect(opened).toHaveBeenCalledTimes(2))
  // Sent only after the second opening, since frames are lost while the socket is down.
  second.event('s1', 'turn/end')
  await vi.waitFor(() => expect(received).toHaveBeenCalledTimes(1))
  leave()
})

test('nobody listens: a cut socket stays closed, until somebody does', async () => {
  await using backend = await startBackendServer()
  const dsh = new DshClient(() => backend.port)
  const leave = dsh.subscribeMux(() => {})
  await vi.waitFor(() => expect(backend.sockets()).toBe(1))
  backend.cutSockets()
  // Runs before the client hears of the cut. The close handler then finds that the socket is no
  // longer the current one and plans no retry.
  leave()
  // Longer than the 2000 ms of `RECONNECT_MS`, so a retry that was still planned would show up as
  // a socket.
  await new Promise(resolve => setTimeout(resolve, 2300))
  expect(backend.sockets()).toBe(0)
  const leaveAgain = dsh.subscribeMux(() => {})
  await vi.waitFor(() => expect(backend.sockets()).toBe(1))
  leaveAgain()
})
