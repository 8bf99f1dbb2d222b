/**
 * The private pipe to the browser: JSON messages, each ended by a zero byte. Only the process that started the browser
 * holds it, so no other program can reach the page's requests.
 */
import type { Readable, Writable } from 'node:stream'

/**
 * A reply has the id of its command, with a result or an error; an event has a method and no id.
 */
interface Message {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

interface Waiting {
  resolve(result: never): void
  reject(error: Error): void
}

/** One end of the conversation: with the browser itself, or with one page of it. */
export interface Session {
  send<T>(method: string, params?: object): Promise<T>
  /** For commands whose outcome nobody needs. */
  tell(method: string, params?: object): void
  on<T>(event: string, handler: (params: T) => void): void
}

/**
 * The browser and its pages share one pipe and one count of ids. Replies find their command by id
 * alone, events their handlers by session and name.
 */
export class Connection implements Session {
  private readonly _waiting = new Map<number, Waiting>()
  private readonly _handlers = new Map<string, ((params: never) => void)[]>()
  private _lastId = 0
  private _open = true
  /**
   * Pieces of a message whose zero byte hasn't come yet.
   */
  private _unfinished: Buffer[] = []

  constructor(
    private readonly _output: Writable,
    input: Readable,
  ) {
    _output.on('error', () => this._close())
    input.on('error', () => this._close())
    input.on('close', () => this._close())
    input.on('data', (chunk: Buffer) => this._read(chunk))
  }

  session(sessionId: string): Session {
    return {
      send: (method, params) => this.send(method, params, sessionId),
      tell: (method, params) => this.tell(method, params, sessionId),
      on: (event, handler) => this.on(event, handler, sessionId),
    }
  }

  send<T>(method: string, params: object = {}, sessionId?: string): Promise<T> {
    // Once the pipe is closed no reply can come, and the promise would never settle.
    if (!this._open) return Promise.reject(new Error('窗口已经关闭'))
    const id = ++this._lastId
    this._output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return new Promise((resolve, reject) => this._waiting.set(id, { resolve, reject }))
  }

  tell(method: string, params?: object, sessionId?: string): void {
    // Without the empty catch, an error reply or a closed pipe would become an unhandled
    // rejection.
    this.send(method, params, sessionId).catch(() => {})
  }

  on<T>(event: string, handler: (params: T) => void, sessionId = ''): void {
    // The browser's own events have an empty session id, so their keys begin with the space;
    // `_receive` builds keys the same way.
    const key = `${sessionId} ${event}`
    this._handlers.set(key, [...(this._handlers.get(key) ?? []), handler])
  }

  private _read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this._unfinished.push(chunk.subarray(start, end))
      // A chunk may end anywhere: after `{"id":1` and then `}` with its zero byte, both pieces are
      // joined here. Joining bytes before decoding keeps characters whole that were split between
      // chunks.
      const text = Buffer.concat(this._unfinished).toString()
      this._unfinished = []
      start = end + 1
      this._receive(JSON.parse(text))
    }
    if (start < chunk.length) this._unfinished.push(chunk.subarray(start))
  }

  private _receive({ id, method, params, result, error, sessionId = '' }: Message): void {
    if (id === undefined) {
      for (const handler of this._handlers.get(`${sessionId} ${method}`) ?? []) handler(params as never)
      return
    }
    // A reply whose id nobody waits for is dropped.
    const waiting = this._waiting.get(id)
    this._waiting.delete(id)
    if (error) waiting?.reject(new Error(error.message))
    else waiting?.resolve(result as never)
  }

  /**
   * Several stream events may lead here; a later call finds nobody left to reject.
   */
  private _close(): void {
    this._open = false
    for (const { reject } of this._waiting.values()) reject(new Error('窗口已经关闭'))
    this._waiting.clear()
  }
}
