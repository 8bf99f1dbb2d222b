/** Requests to a vendor. Their limits are on silence, not on length: an upload or a download may take as long as it moves. */
import type { IncomingMessage } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { requestTo } from '../../../system/company-network'
import { trimmed } from '../../../system/util'
import { withoutKey } from '../chat-models/chat-request'
import { REQUEST_IDLE_MS, SUBMISSION_PATIENCE } from './limits'

export interface Body {
  length: number
  pieces: AsyncIterable<string>
}

interface Exchange {
  headers: Record<string, string>
  /** With one, it is a POST. */
  body?: Body
  idleMs: number
  whenIdle: string
}

/** Answers as soon as the head of the response is there. A redirect isn't followed. */
export function send(address: string, { headers, body, idleMs, whenIdle }: Exchange): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const url = URL.parse(address)
    if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`接口地址格式不正确：${address}`)
    let response: IncomingMessage | undefined
    const request = requestTo(url, {
      method: body ? 'POST' : 'GET',
      headers: body ? { ...headers, 'Content-Length': body.length } : withoutType(headers),
      timeout: idleMs,
    })
    request.on('response', message => {
      response = message
      resolve(message)
    })
    request.on('timeout', () => (response ?? request).destroy(new Error(whenIdle)))
    request.on('error', error => reject(request.writableFinished ? unanswered(error) : error))
    if (body) pipeline(body.pieces, request).catch(reject)
    else request.end()
  })
}

/** The vendor may have got the request all the same. */
const unanswered = (error: Error) => Object.assign(error, { wasSent: true })

const withoutType = (headers: Exchange['headers']) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'content-type'))

export interface VendorAnswer {
  status: number
  /** For messages: a key that the vendor repeats is masked. */
  text: string
  json: unknown
}

export async function vendorRequest(
  { apiKey }: { apiKey?: string },
  address: string,
  headers: Exchange['headers'],
  body?: Body,
): Promise<VendorAnswer> {
  const idleMs = REQUEST_IDLE_MS * (body ? SUBMISSION_PATIENCE : 1)
  const response = await send(address, { headers, body, idleMs, whenIdle: '请求超时' })
  const status = response.statusCode ?? 0
  const whole = await readText(response).catch(error => {
    throw unanswered(error)
  })
  const text = withoutKey(whole, trimmed(apiKey))
  try {
    // The address of a result may need the key that stands in it.
    return { status, text, json: JSON.parse(status < 300 ? whole : text) }
  } catch {
    return { status, text, json: null }
  }
}
