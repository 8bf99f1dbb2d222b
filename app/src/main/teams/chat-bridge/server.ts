/** Where the callbacks arrive. Whoever can't prove who they are learns nothing, not even whether a channel exists. */
import { createServer, type Server } from 'node:http'
import type { BridgeChannel } from '../../../shared/teams/chat-bridge'
import type { Log } from '../../../system/common'
import { errorText } from '../../../system/util'
import type { Marks } from './callback'
import { readFeishu } from './feishu'
import { readWecom } from './wecom'

const MAX_BODY_CHARS = 1_048_576

interface Receiver {
  port: number
  log: Log
  channelOf(id: string): BridgeChannel | undefined
  /** The answer doesn't wait for it. */
  handOver(channel: BridgeChannel, text: string, marks: Marks): void
}

type Answer = [status: number, body: string, contentType?: string]

export function startCallbackServer(receiver: Receiver): Server {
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
      response.writeHead(status, { 'Content-Type': `${contentType}; charset=utf-8` }).end(text)
    })
  })
  server.on('error', error => log(`本地回调服务异常: ${error.message}`))
  return server.listen(port, '127.0.0.1', () => log(`本地回调服务已启动 127.0.0.1:${port}`))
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
  const [, id, query] = /^\/bridge\/([A-Za-z\d-]+)[^?]*\??(.*)$/.exec(address) ?? []
  if (!id) return [404, 'not found']
  const channel = channelOf(id)
  const callback = { query: new URLSearchParams(query), body }
  const meaning =
    channel?.enabled &&
    (channel.type === 'feishu' ? readFeishu(channel.feishu ?? {}, callback) : readWecom(channel.wecom ?? {}, callback))
  if (!meaning) return [404, 'channel not found']
  if ('echo' in meaning) return [200, meaning.echo, meaning.contentType]
  // Opening a round takes its time, even before its first wait.
  if (meaning.text) setImmediate(handOver, channel, meaning.text, meaning.marks)
  return [200, 'ok']
}
