/** Where the callbacks arrive. Whoever can't prove who they are learns nothing, not even whether a channel exists. */
import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { BridgeChannel } from '../../../shared/teams/chat-bridge'
import type { Log } from '../../../system/common'
import { errorText } from '../../../system/util'
import type { PhoneMessage } from './callback'
import { readFeishu } from './feishu'
import { readWecom } from './wecom'

const MAX_BODY_CHARS = 1_048_576

interface Receiver {
  port: number
  log: Log
  channelOf(id: string): BridgeChannel | undefined
  /** The answer doesn't wait for it. */
  handOver(channel: BridgeChannel, message: PhoneMessage): void
}

type Answer = [status: number, body: string, contentType?: string]

export function startCallbackServer(receiver: Receiver): CallbackServer {
  const { port, log } = receiver
  const server = createServer((request, response) => {
    let body = ''
    request.setEncoding('utf8')
    request.on('data', piece => {
      body += piece
      if (body.length > MAX_BODY_CHARS) request.destroy()
    })
    request.on('end', () => {
      if (body.length > MAX_BODY_CHARS) return
      const [status, text, contentType = 'text/plain'] = answerSafely(receiver, request.url ?? '', body)
      response.statusCode = status
      response.setHeader('Content-Type', `${contentType}; charset=utf-8`).end(text)
    })
  })
  return new CallbackServer(server, port, log)
}

const RETRY_MS = 2000

/** The port may be another program's for a while. */
export class CallbackServer {
  private _retry: NodeJS.Timeout | undefined
  private _isFailureTold = false
  /** Answers whether the port was free. */
  attempt: Promise<boolean>

  constructor(
    private readonly _server: Server,
    private readonly _port: number,
    private readonly _log: Log,
  ) {
    // Each attempt hears of its own failure.
    _server.on('error', () => {})
    _server.on('listening', () => _log(`本地回调服务已启动 127.0.0.1:${_port}`))
    this.attempt = this._listen()
  }

  close(): void {
    clearTimeout(this._retry)
    this._server.close().closeAllConnections()
  }

  private async _listen(): Promise<boolean> {
    try {
      await once(this._server.listen(this._port, '127.0.0.1'), 'listening')
      return true
    } catch (error) {
      if (!this._isFailureTold) this._log(`本地回调服务异常: ${errorText(error)}`)
      this._isFailureTold = true
      this._retry = setTimeout(() => {
        this.attempt = this._listen()
      }, RETRY_MS).unref()
      return false
    }
  }
}

function answerSafely(receiver: Receiver, address: string, body: string): Answer {
  try {
    return answer(receiver, address, body)
  } catch (error) {
    receiver.log(`回调处理异常: ${errorText(error)}`)
    return [500, 'error']
  }
}

function answer({ channelOf, handOver }: Receiver, address: string, body: string): Answer {
  const [, id, query] = /^\/bridge\/([A-Za-z\d-]+)[^?]*(?:\?(.*))?/s.exec(address) ?? []
  if (!id) return [404, 'not found']
  const channel = channelOf(id)
  const callback = { query: new URLSearchParams(query), body }
  const meaning =
    channel?.enabled &&
    (channel.type === 'feishu' ? readFeishu(channel.feishu ?? {}, callback) : readWecom(channel.wecom ?? {}, callback))
  if (!meaning) return [404, 'channel not found']
  if ('echo' in meaning) return [200, meaning.echo, meaning.contentType]
  // Opening a round takes its time, even before its first wait.
  if (meaning.text) setImmediate(handOver, channel, meaning)
  return [200, 'ok']
}
