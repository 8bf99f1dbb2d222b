/**
 * The one client of the agent backend: requests over HTTP, and one event socket that all listeners share. It knows
 * nothing of sessions; each listener picks the frames of its own.
 */

import { setTimeout as wait } from 'node:timers/promises'
import WebSocket from 'ws'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { parseJson } from '../../../shared/json'
import { PROOF_HEADER } from '../../../system/proof'
import { errorText, untilAborted, uuid } from '../../../system/util'
import { nextPause } from '../chat-models/waiting'
import type { Admission } from './secret'

const REQUEST_TIMEOUT_MS = 60_000
const RECONNECT_MS = 2000

/** One message of the event socket. */
export interface BackendFrame {
  method?: string
  // biome-ignore lint/suspicious/noExplicitAny: each type of event brings data of its own
  payload?: any
}

type FrameListener = (frame: BackendFrame) => void

/** What services that only talk to the backend are given. */
export type BackendClient = Pick<DshClient, 'rpc' | 'subscribeMux'> & Partial<Pick<DshClient, 'ownConnection'>>

/** A request that the backend refused or answered badly. */
export class DshError extends Error {
  override readonly name = 'DshError'

  constructor(
    readonly code: string,
    message: string,
    readonly details: Record<string, unknown> = {},
    /** Of an answer that HTTP calls a failure. */
    readonly status?: number,
  ) {
    super(message)
  }

  /** The backend itself said no. Otherwise something answered that isn't one, or that is out of order. */
  get isRefusal(): boolean {
    return this.code !== 'http-error' && this.code !== 'bad-response'
  }
}

interface Subscription {
  onFrame: FrameListener
  onOpen?: () => void
}

export class DshClient {
  private readonly _subscriptions = new Set<Subscription>()
  private _socket: WebSocket | undefined
  private _socketPort = 0
  private _retry: NodeJS.Timeout | undefined

  constructor(
    private readonly _getPort: () => number | Promise<number>,
    /** The headers that each request needs there. Fails when nothing may be sent. */
    private readonly _admission: (port: number) => Promise<Admission> = async () => ({}),
    /** Opens a key that our own backend has sealed. */
    private readonly _unseal?: (sealed: Buffer) => string,
  ) {}

  /**
   * How to call a model that our own backend keeps; without a name, its default one. Nothing where another backend
   * answers, or ours of an earlier version: they call their models themselves. One that has just died is waited for,
   * until somebody knows that it stays away.
   */
  ownConnection(wanted: Partial<ModelConfig>, signal?: AbortSignal): Promise<ModelConfig | undefined> {
    const asked = this._askForConnection(wanted, signal)
    // A backend that hangs must not hold up a stop.
    return signal ? untilAborted(asked, signal) : asked
  }

  private async _askForConnection(wanted: Partial<ModelConfig>, signal?: AbortSignal) {
    for (let pauses = 0; ; pauses++) {
      const port = await this._getPort()
      signal?.throwIfAborted()
      try {
        return await this._ownConnectionAt(port, wanted)
      } catch (error) {
        const pause = error instanceof DshError ? undefined : nextPause(pauses)
        if (!pause) throw error
        await wait(pause, undefined, { signal })
      }
    }
  }

  private async _ownConnectionAt(port: number, wanted: Partial<ModelConfig>): Promise<ModelConfig | undefined> {
    const admission = await this._admission(port).catch(noAnswer)
    if (!(PROOF_HEADER in admission) || !this._unseal) return undefined
    const { provider, model, id, name } = wanted
    // One that was saved but never chosen stands only here.
    const asked = wanted.unsent ? wanted : { provider, model }
    const own = (await request(port, admission, 'llm.connection', asked).catch(unlessUnknown)) as
      | ModelConfig
      | undefined
    return (
      own && {
        ...own,
        id: id ?? own.id,
        name: name ?? own.name,
        apiKey: this._unseal(Buffer.from(own.apiKey, 'base64')),
      }
    )
  }

  // biome-ignore lint/suspicious/noExplicitAny: every method answers in a shape of its own; callers name it
  async rpc<Answer = any>(method: string, payload: Record<string, unknown> = {}, timeoutMs?: number): Promise<Answer> {
    const port = await this._getPort()
    // The backend has moved, and the old one may go on running, or hang. Its end makes the socket follow.
    if (port !== this._socketPort) this._socket?.terminate()
    const admission = await this._admission(port).catch(noAnswer)
    return (await request(port, admission, method, payload, timeoutMs)) as Answer
  }

  /**
   * Hands every frame to the listener until the answered function is called. Frames are lost while the socket is down;
   * `onOpen` runs each time that it opens, so that whoever waits for an event can look for it in the history.
   */
  subscribeMux(onFrame: FrameListener, onOpen?: () => void): () => void {
    const subscription = { onFrame, onOpen }
    this._subscriptions.add(subscription)
    void this._connect()
    return () => {
      this._subscriptions.delete(subscription)
      if (this._subscriptions.size > 0) return
      clearTimeout(this._retry)
      this._retry = undefined
      this._socket?.terminate()
      this._socket = undefined
    }
  }

  private async _connect(): Promise<void> {
    if (this._socket) return
    let port: number
    let headers: Admission
    try {
      // Asked each time: the backend may have moved to another port.
      port = await this._getPort()
      headers = await this._admission(port)
    } catch {
      // Nobody answers there, or somebody else, which the backend's status tells.
      return this._connectLater()
    }
    if (this._socket || this._subscriptions.size === 0) return
    try {
      this._socketPort = port
      this._open(new WebSocket(`ws://127.0.0.1:${port}/api/events.mux`, { headers }))
    } catch (error) {
      console.error('[dsh-client] mux ws create failed:', error)
      this._connectLater()
    }
  }

  private _open(socket: WebSocket): void {
    this._socket = socket
    socket.on('open', () => this._tell(({ onOpen }) => onOpen?.()))
    socket.on('message', data => {
      const frame = parse(String(data))
      if (frame) this._tell(({ onFrame }) => onFrame(frame as BackendFrame))
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      if (this._socket !== socket) return
      this._socket = undefined
      this._connectLater()
    })
  }

  private _connectLater(): void {
    if (this._socket || this._retry || this._subscriptions.size === 0) return
    this._retry = setTimeout(() => {
      this._retry = undefined
      void this._connect()
    }, RECONNECT_MS)
  }

  private _tell(tell: (subscription: Subscription) => void): void {
    for (const subscription of [...this._subscriptions]) {
      try {
        tell(subscription)
      } catch (error) {
        console.error('[dsh-client] frame listener error:', error)
      }
    }
  }
}

/** Runs some work in a session of its own, which is gone afterwards. */
export async function withSession<Result>(
  dsh: Pick<DshClient, 'rpc'>,
  work: (sessionId: string) => Promise<Result>,
): Promise<Result> {
  const { sessionId } = await dsh.rpc<{ sessionId: string }>('session.create')
  try {
    return await work(sessionId)
  } finally {
    // Nobody waits for the cleaning up.
    dsh.rpc('session.dispose', { sessionId }).catch(() => {})
  }
}

async function request(
  port: number,
  admission: Admission,
  method: string,
  payload: object,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<unknown> {
  const response = await fetch(`http://127.0.0.1:${port}/api/${method}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json; charset=utf-8', ...admission },
    body: JSON.stringify({ type: 'client-request', rpcId: uuid(), method, payload }),
    signal: AbortSignal.timeout(timeoutMs),
  }).catch(noAnswer)
  if (!response.ok) {
    const text = await response.text().catch(() => '')
    throw new DshError('http-error', `后台返回 HTTP ${response.status}: ${text.slice(0, 200)}`, {}, response.status)
  }
  return resultOf(await response.text().catch(noAnswer))
}

/** A backend that may have gone on running since before an update doesn't know every request. */
function unlessUnknown(error: unknown): undefined {
  if (!(error instanceof DshError && error.status === 404)) throw error
}

function noAnswer(error: unknown): never {
  throw new Error(`平台后台没有应答，请确认它已启动（${errorText(error)}）`, { cause: error })
}

function resultOf(body: string): unknown {
  const answer = parse(body)
  if (!answer) throw new DshError('bad-response', '后台响应不是合法 JSON')
  const { type, result } = answer
  if (type !== 'server-response') throw new DshError('bad-response', `意外的响应类型: ${type}`)
  if (result?.ok) return result.value
  const { code, message, details } = result?.error ?? {}
  throw new DshError(code || 'unknown', message || '未知错误', details ?? {})
}

// biome-ignore lint/suspicious/noExplicitAny: whatever the backend sent
const parse = (text: string): any => parseJson(text)
