/**
 * The backend's door: requests over HTTP, on this machine only. Whatever carries an `Origin` comes from a web page and
 * is turned away, and so is whoever doesn't know the secret. The application listens to the events of any backend; ours
 * has none.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { WebSocketServer } from 'ws'
import { CHALLENGE_HEADER, isProof, PROOF_HEADER, proofOf, randomDigits } from '../system/proof'
import { errorText } from '../system/util'
import type { Methods } from './methods'
import { Refusal } from './refusal'

const HOST = '127.0.0.1'
const EVENTS = '/api/events.mux'

export class BackendServer {
  private readonly _server: Server
  private readonly _sockets = new WebSocketServer({ noServer: true })
  private _methods: Methods = {}
  private readonly _challenge = randomDigits()
  private _port = 0
  private _secret: string | undefined

  constructor() {
    this._server = createServer((request, response) => void this._answer(request, response))
    this._server.on('upgrade', (request, socket, head) => {
      if (isFromWebPage(request) || !this._isLetIn(request) || request.url !== EVENTS) return socket.destroy()
      this._sockets.handleUpgrade(request, socket, head, connection =>
        connection.on('error', () => connection.terminate()),
      )
    })
  }

  /** Fails when the port is taken. */
  listen(port: number, methods: Methods): Promise<void> {
    this._methods = methods
    this._port = port
    return new Promise((resolve, reject) => {
      this._server.once('error', reject)
      this._server.listen(port, HOST, resolve)
    })
  }

  /** Until this is called, nobody is let in. */
  admit(secret: string): void {
    this._secret = secret
  }

  private _isLetIn({ headers }: IncomingMessage): boolean {
    if (!this._secret) return false
    return isProof(headers[PROOF_HEADER], proofOf(this._secret, 'caller', this._port, this._challenge))
  }

  /** Everybody may ask who is here, and only our application can tell that the answer is right. */
  private _introduce(request: IncomingMessage, response: ServerResponse): void {
    const challenge = request.headers[CHALLENGE_HEADER]
    if (this._secret && typeof challenge === 'string') {
      response.setHeader(PROOF_HEADER, proofOf(this._secret, 'service', this._port, challenge))
      response.setHeader(CHALLENGE_HEADER, this._challenge)
    }
    reply(response, 200, { name: 'agent-backend' })
  }

  private async _answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (isFromWebPage(request)) return reply(response, 403, { error: '不接受来自网页的请求' })
    if (request.method === 'GET' && request.url === '/') return this._introduce(request, response)
    if (!this._isLetIn(request)) return reply(response, 401, { error: '只接受本应用的请求' })
    const name = request.url?.match(/^\/api\/([\w.]+)$/)?.[1] ?? ''
    const method = request.method === 'POST' && Object.hasOwn(this._methods, name) && this._methods[name]
    if (!method) return reply(response, 404, { error: '没有这个请求' })
    try {
      const { rpcId, payload } = (await json(request)) as { rpcId?: string; payload?: object }
      reply(response, 200, { type: 'server-response', rpcId, result: await resultOf(() => method(payload ?? {})) })
    } catch (error) {
      reply(response, 400, { error: errorText(error) })
    }
  }
}

const isFromWebPage = ({ headers }: IncomingMessage): boolean => headers.origin !== undefined

async function resultOf(work: () => unknown) {
  try {
    return { ok: true, value: (await work()) ?? {} }
  } catch (error) {
    const code = error instanceof Refusal ? error.code : 'internal'
    return { ok: false, error: { code, message: errorText(error), details: {} } }
  }
}

function reply(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8' }).end(JSON.stringify(body))
}
