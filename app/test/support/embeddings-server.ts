/** An `/embeddings` endpoint on this machine. Its vectors are alike for texts that share pairs of characters. */
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { crc32 } from 'node:zlib'
import { unlessCutOff } from './cut-off'

export interface Item {
  index?: number
  embedding: number[]
}

/** Answers other items, or a status and a body, whenever it likes. */
type Script = (items: Item[], texts: string[]) => Item[] | [number, string] | Promise<Item[]>

/** What the stand-in for the local model makes of a text, too. */
function embeddingOf(text: string): number[] {
  const numbers = Array<number>(64).fill(0)
  for (let place = 0; place + 1 < text.length; place++) numbers[crc32(text.slice(place, place + 2)) % 64]!++
  return numbers
}

export function unitVectorOf(text: string): Float32Array {
  const numbers = embeddingOf(text)
  const length = Math.hypot(...numbers) || 1
  return Float32Array.from(numbers, number => number / length)
}

export async function serve(answer: (request: IncomingMessage) => [number, string] | Promise<[number, string]>) {
  const server = createServer(
    unlessCutOff(async (request, response) => {
      const [status, body] = await answer(request)
      response.writeHead(status).end(body)
    }),
  ).listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    [Symbol.dispose]() {
      server.close().closeAllConnections()
    },
  }
}

export async function startEmbeddingsServer(embed = embeddingOf) {
  const endpoint = {
    script: (items => items) as Script,
    /** All that was sent to be encoded, but for the word that tries the connection. */
    texts: [] as string[],
    last: undefined as IncomingMessage | undefined,
  }
  const server = await serve(async request => {
    const { input } = (await json(request)) as { input: string[] }
    const items = input.map((text, index) => ({ index, embedding: embed(text) }))
    endpoint.last = request
    if (input[0] === 'ping') return [200, JSON.stringify({ data: items })]
    endpoint.texts.push(...input)
    const answer = await endpoint.script(items, input)
    return typeof answer[0] === 'number' ? (answer as [number, string]) : [200, JSON.stringify({ data: answer })]
  })
  const settings = {
    vectorMode: 'openai',
    vectorBaseURL: `${server.address}/v1//`,
    vectorModel: 'm',
    vectorApiKey: 'sk-secret',
  }
  return Object.assign(endpoint, server, { settings })
}
