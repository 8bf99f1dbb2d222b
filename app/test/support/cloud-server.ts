/**
 * The makers' cloud service, their web site and the user's phone in one server on this machine. A path answers with
 * what `paths` holds for it at that moment; the phone's link is accepted unless `refuses` is set.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebSocketServer } from 'ws'

/** A JSON document, or whatever a function makes of the response. */
type Answer = object | ((response: ServerResponse) => unknown)

interface Frame {
  type: string
  reply_id?: unknown
  // biome-ignore lint/suspicious/noExplicitAny: each type has data of its own
  data: any
}

export async function startCloudServer(paths: Record<string, Answer> = {}) {
  const server = createServer((request, response) => {
    cloud.requests.push({ url: request.url!, at: Date.now() })
    const answer = paths[request.url!]
    if (typeof answer === 'function') answer(response)
    else response.writeHead(answer ? 200 : 404).end(JSON.stringify(answer))
  })
  const relay = new WebSocketServer({
    server,
    verifyClient({ req }: { req: { url?: string } }) {
      cloud.requests.push({ url: req.url!, at: Date.now() })
      return !cloud.refuses
    },
  })
  relay.on('connection', socket => socket.on('message', frame => cloud.frames.push(JSON.parse(String(frame)))))
  await once(server.listen(0, '127.0.0.1'), 'listening')

  const cloud = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    paths,
    refuses: false,
    requests: [] as { url: string; at: number }[],
    /** What the desktop has sent over the link. */
    frames: [] as Frame[],
    dataOf: (type: string) => cloud.frames.filter(frame => frame.type === type).map(({ data }) => data),
    sockets: relay.clients,
    send(frame: object | string | Buffer): void {
      const isRaw = typeof frame === 'string' || Buffer.isBuffer(frame)
      for (const socket of relay.clients) socket.send(isRaw ? frame : JSON.stringify(frame))
    },
    cut(): void {
      for (const socket of relay.clients) socket.terminate()
    },
    async [Symbol.asyncDispose](): Promise<void> {
      cloud.cut()
      server.closeAllConnections()
      await once(server.close(), 'close')
    },
  }
  return cloud
}
