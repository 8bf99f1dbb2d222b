/**
 * A chat-completions server on this machine that does what a script tells it:
 *
 *     await using server = await startModelServer([
 *       ['先读附件。', ...callTools(['save_file', { path: 'a.txt', content: '甲' }])],
 *       { pieces: ['已', '保存', { finish: 'length' }], chunkBytes: 2 },
 *       { status: 401, error: 'invalid api key' },
 *       '完成',
 *     ])
 *
 * The first request gets the first reply, and so on. A function in place of the list decides by the request. Replies
 * end by themselves as a decent provider's do; `body` sends whatever an indecent one might.
 */

import { once } from 'node:events'
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from 'node:http'
import type { AddressInfo } from 'node:net'
import { text as readText } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { templateRefusal } from './strict-template'

/** One thing that the server does while it answers; a string is a piece of the answer's text. */
export type Piece =
  | string
  | { reasoning: string }
  | { call: number; id?: string; name?: string; arguments?: string }
  | { usage: { prompt_tokens?: number; completion_tokens?: number; total_tokens?: number } }
  /** The finish reason; by itself it is "stop", or "tool_calls" after calls. */
  | { finish: string }
  /** An error object inside an answer that had begun well. */
  | { error: string }
  /** Milliseconds in which nothing comes. */
  | { pause: number }
  /** Nothing more comes, and the connection stays open. */
  | { stall: true }
  /** The connection breaks. */
  | { cut: true }

/** A plain string streams its characters one by one. */
type Pieces = Iterable<Piece> | AsyncIterable<Piece>

interface Delivery {
  /** Cuts the bytes into chunks of this length, wherever that falls. By itself each piece is a chunk. */
  chunkBytes?: number
  /** Milliseconds between two chunks. */
  everyMs?: number
}

export type Reply =
  | Pieces
  /** With `whole`, one JSON value although a stream was asked for; a request without `stream` always gets that. */
  | ({ pieces: Pieces; whole?: boolean } & Delivery)
  | ({ body: string; status?: number } & Delivery)
  | Refusal

/** As vendors write it: `type` and `code` name the kind of fault, `param` the parameter that isn't taken. */
interface Refusal {
  status: number
  error: string
  type?: string
  code?: string
  param?: string
  /** In seconds; vendors send it with a 429 or 503. */
  retryAfter?: number
}

interface ChatMessage {
  role: string
  // biome-ignore lint/suspicious/noExplicitAny: a text, or a list of parts
  content: any
  tool_calls?: { id: string; type: string; function: { name: string; arguments: string } }[]
  tool_call_id?: string
}

export interface ModelRequest {
  /** 0 for the first request that the server received. */
  index: number
  /** When it had arrived, as `Date.now()` counts. */
  at: number
  method: string
  path: string
  headers: IncomingHttpHeaders
  // biome-ignore lint/suspicious/noExplicitAny: tests look at what was sent, parameters that shouldn't be there included
  body: { model: string; messages: ChatMessage[]; stream?: boolean; [parameter: string]: any }
  /** When the client closed the connection before the answer had ended. */
  closedAt: number | null
}

export type Script = readonly Reply[] | ((request: ModelRequest) => Reply | Promise<Reply>)

export interface ModelServer extends AsyncDisposable {
  /** The address that a model connection takes. */
  baseURL: string
  requests: ModelRequest[]
  close(): Promise<void>
}

export async function startModelServer(script: Script): Promise<ModelServer> {
  const requests: ModelRequest[] = []
  const handle = async (incoming: IncomingMessage, response: ServerResponse) => {
    const text = await readText(incoming)
    const request: ModelRequest = {
      index: requests.length,
      at: Date.now(),
      method: incoming.method ?? '',
      path: incoming.url ?? '',
      headers: incoming.headers,
      body: text ? JSON.parse(text) : {},
      closedAt: null,
    }
    requests.push(request)
    const wire = new Wire(response)
    response.once('close', () => {
      if (!wire.over) request.closedAt = Date.now()
    })
    const reply = typeof script === 'function' ? await script(request) : script[request.index]
    // Whatever the script says: a conversation that some models refuse is a fault everywhere.
    const refusal = request.body.messages && templateRefusal(request.body.messages)
    if (refusal) return answer(wire, request, { status: 400, error: refusal })
    await answer(wire, request, reply ?? { status: 500, error: `no reply for request ${request.index}` })
  }
  const server = createServer((incoming, response) => {
    // A script that throws is a faulty test: its message reaches the client, and so the test's output.
    handle(incoming, response).catch(error => response.writableEnded || response.end(String(error)))
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const close = () =>
    new Promise<void>(resolve => {
      server.close(() => resolve())
      server.closeAllConnections()
    })
  return {
    baseURL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    close,
    [Symbol.asyncDispose]: close,
  }
}

let calls = 0

/** The pieces of one or more tool calls, interleaved. Arguments given as a string go out as they stand. */
export function callTools(...wanted: [name: string, args: object | string][]): Piece[] {
  const parts = wanted.map(([, args]) => {
    const text = typeof args === 'string' ? args : JSON.stringify(args)
    const size = Math.ceil(text.length / 4) || 1
    return Array.from({ length: Math.ceil(text.length / size) }, (_, part) =>
      text.slice(part * size, (part + 1) * size),
    )
  })
  const heads = wanted.map(([name], call) => ({ call, id: `call_${++calls}`, name }))
  const rounds = Math.max(...parts.map(({ length }) => length))
  return [
    ...heads,
    ...Array.from({ length: rounds }, (_, round) =>
      parts.flatMap((part, call) => (round < part.length ? [{ call, arguments: part[round] }] : [])),
    ).flat(),
  ]
}

async function answer(wire: Wire, { body }: ModelRequest, reply: Reply): Promise<void> {
  if (typeof reply === 'object' && 'error' in reply) {
    const { status, error: message, retryAfter, ...kind } = reply
    wire.begin('application/json', { status }, retryAfter === undefined ? {} : { 'retry-after': String(retryAfter) })
    await wire.send(JSON.stringify({ error: { message, ...kind } }))
  } else if (typeof reply === 'object' && 'body' in reply) {
    wire.begin(reply.body.startsWith('{') ? 'application/json' : 'text/event-stream', reply)
    await wire.send(reply.body)
  } else {
    const planned = typeof reply === 'object' && 'pieces' in reply ? reply : { pieces: reply }
    const whole = planned.whole || !body.stream
    wire.begin(whole ? 'application/json' : 'text/event-stream', planned)
    await (whole ? answerWhole : answerStream)(wire, body.model, planned.pieces)
  }
  await wire.end()
}

async function answerStream(wire: Wire, model: string, pieces: Pieces): Promise<void> {
  const send = (chunk: object) =>
    wire.send(`data: ${JSON.stringify({ id: 'chat', object: 'chat.completion.chunk', model, ...chunk })}\n\n`)
  const sendDelta = (delta: object, finish_reason: string | null = null) =>
    send({ choices: [{ index: 0, delta, finish_reason }] })
  let finish = 'stop'
  for await (const piece of pieces) {
    if (typeof piece === 'string') await sendDelta({ content: piece })
    else if ('reasoning' in piece) await sendDelta({ reasoning_content: piece.reasoning })
    else if ('usage' in piece) await send({ choices: [], usage: piece.usage })
    else if ('error' in piece) await send({ error: { message: piece.error } })
    else if ('finish' in piece) finish = piece.finish
    else if ('call' in piece) {
      finish = 'tool_calls'
      await sendDelta({ tool_calls: [callPart(piece)] })
    } else await wire.pause(piece)
    if (wire.closed) return
  }
  await sendDelta({}, finish)
  wire.over = true
  await wire.send('data: [DONE]\n\n')
}

async function answerWhole(wire: Wire, model: string, pieces: Pieces): Promise<void> {
  const message = { role: 'assistant', content: '', reasoning_content: '' }
  const tool_calls: ReturnType<typeof callPart>[] = []
  const answer: Record<string, unknown> = {}
  let finish = 'stop'
  for await (const piece of pieces) {
    if (typeof piece === 'string') message.content += piece
    else if ('reasoning' in piece) message.reasoning_content += piece.reasoning
    else if ('usage' in piece) answer.usage = piece.usage
    else if ('error' in piece) answer.error = { message: piece.error }
    else if ('finish' in piece) finish = piece.finish
    else if ('call' in piece) {
      finish = 'tool_calls'
      const part = callPart(piece)
      const call = tool_calls[piece.call]
      if (call) call.function.arguments += part.function.arguments
      else tool_calls[piece.call] = part
    } else await wire.pause(piece)
    if (wire.closed) return
  }
  if (tool_calls.length > 0) Object.assign(message, { tool_calls })
  if (!answer.error) answer.choices = [{ index: 0, message, finish_reason: finish }]
  await wire.send(JSON.stringify({ id: 'chat', object: 'chat.completion', model, ...answer }))
}

const callPart = (piece: { call: number; id?: string; name?: string; arguments?: string }) => ({
  index: piece.call,
  ...(piece.id && { id: piece.id, type: 'function' }),
  function: { ...(piece.name && { name: piece.name }), arguments: piece.arguments ?? '' },
})

/** Sends text over the network in chunks of the wanted size and pace. */
class Wire {
  /** Whoever closes the connection from now on misses nothing. */
  over = false
  private _held = Buffer.alloc(0)
  private _delivery: Delivery = {}

  constructor(private readonly _response: ServerResponse) {}

  get closed(): boolean {
    return this._response.destroyed
  }

  begin(type: string, delivery: Delivery & { status?: number }, headers: OutgoingHttpHeaders = {}): void {
    this._delivery = delivery
    this._response.writeHead(delivery.status ?? 200, { 'content-type': type, ...headers })
  }

  async send(text: string): Promise<void> {
    const { chunkBytes } = this._delivery
    if (!chunkBytes) return this._write(Buffer.from(text))
    this._held = Buffer.concat([this._held, Buffer.from(text)])
    while (this._held.length >= chunkBytes) {
      const chunk = this._held.subarray(0, chunkBytes)
      this._held = this._held.subarray(chunkBytes)
      await this._write(chunk)
    }
  }

  async pause(piece: { pause: number } | { stall: true } | { cut: true }): Promise<void> {
    await this._flush()
    if ('cut' in piece) {
      this.over = true
      this._response.destroy()
    } else if ('pause' in piece) await wait(piece.pause)
    else if (!this.closed) await once(this._response, 'close')
  }

  async end(): Promise<void> {
    this.over = true
    await this._flush()
    this._response.end()
  }

  private async _flush(): Promise<void> {
    const rest = this._held
    this._held = Buffer.alloc(0)
    if (rest.length > 0) await this._write(rest)
  }

  private async _write(chunk: Buffer): Promise<void> {
    if (this.closed) return
    // It has gone out before the next one is written, and before the connection may be cut.
    await new Promise<void>(resolve => this._response.write(chunk, () => resolve()))
    // Without a breath between them, the client would find small chunks joined again.
    const { chunkBytes, everyMs = chunkBytes ? 1 : 0 } = this._delivery
    if (everyMs) await wait(everyMs)
  }
}
