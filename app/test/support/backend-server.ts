/**
 * An agent backend on this machine that does what a test tells it:
 *
 *     await using backend = await startBackendServer({
 *       'session.prompt': ({ sessionId }) => backend.event(sessionId, 'turn/end', { reason: { kind: 'completed' } }),
 *       'session.selectModel': () => { throw new BackendRefusal('no-model', '没有这个模型') },
 *     })
 *     const dsh = new DshClient(() => backend.port)
 *
 * What the table doesn't name answers with nothing, `session.create` with a new id. A handler's events are sent
 * before its answer, as those of a very quick turn are.
 */
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { WebSocketServer } from 'ws'
import { unlessCutOff } from './cut-off'

// biome-ignore lint/suspicious/noExplicitAny: each method has a payload and an answer of its own
type Handler = (payload: any) => unknown

export class BackendRefusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly details?: Record<string, unknown>,
  ) {
    super(message)
  }
}

interface BackendRequest {
  method: string
  // biome-ignore lint/suspicious/noExplicitAny: each method has a payload of its own
  payload: any
  // biome-ignore lint/suspicious/noExplicitAny: tests look at the envelope as it came
  envelope: any
  headers: IncomingHttpHeaders
}

export interface BackendServer extends AsyncDisposable {
  port: number
  requests: BackendRequest[]
  /** The payloads that a method received. */
  payloads(method: string): BackendRequest['payload'][]
  /** Sends a session's event to every open event socket. */
  event(sessionId: string, type: string, data?: object): void
  send(text: string | Buffer): void
  sockets(): number
  /** Cuts every event socket; new ones may open. */
  cutSockets(): void
  close(): Promise<void>
}

export async function startBackendServer(handlers: Record<string, Handler> = {}, port = 0): Promise<BackendServer> {
  const requests: BackendRequest[] = []
  let sessions = 0
  const server = createServer(
    unlessCutOff(async (incoming, response) => {
      if (incoming.method === 'GET') return response.end('ok')
      const envelope = (await json(incoming)) as { method: string; payload: object }
      const { method, payload } = envelope
      requests.push({ method, payload, envelope, headers: incoming.headers })
      const handler =
        handlers[method] ?? (method === 'session.create' ? () => ({ sessionId: `s${++sessions}` }) : () => ({}))
      const result = await Promise.resolve()
        .then(() => handler(payload))
        .then(
          value => ({ ok: true, value }),
          ({ code = 'internal', message, details }) => ({ ok: false, error: { code, message, details } }),
        )
      response.setHeader('content-type', 'application/json')
      response.end(JSON.stringify({ type: 'server-response', rpcId: 'any', result }))
    }),
  )
  const mux = new WebSocketServer({ server, path: '/api/events.mux' })
  await new Promise<void>(resolve => server.listen(port, '127.0.0.1', resolve))
  const send = (text: string | Buffer) => {
    for (const socket of mux.clients) socket.send(text)
  }
  const cutSockets = () => {
    for (const socket of mux.clients) socket.terminate()
  }
  const close = () =>
    new Promise<void>(resolve => {
      cutSockets()
      mux.close()
      server.close(() => resolve())
      server.closeAllConnections()
    })
  return {
    port: (server.address() as AddressInfo).port,
    requests,
    payloads: method => requests.filter(request => request.method === method).map(({ payload }) => payload),
    event: (sessionId, type, data = {}) =>
      send(
        JSON.stringify({
          type: 'server-request',
          method: 'session/event',
          payload: { sessionId, event: { type, data } },
        }),
      ),
    send,
    sockets: () => mux.clients.size,
    cutSockets,
    close,
    [Symbol.asyncDispose]: close,
  }
}
