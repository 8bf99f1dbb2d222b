/** Text for the group robots of WeCom and Feishu. A robot's address is its key: no failure repeats it. */

import { once } from 'node:events'
import { request as httpRequest, type IncomingMessage } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { recordIn } from '../../shared/json'
import type { NotifyInput, NotifySetting } from '../../shared/teams'
import { asText, cutWhole, trimmed, truncate } from '../../system/util'

const MAX_TEXT_CHARS = 4000
const WECOM_MAX_BYTES = 2048

export function normalizeNotify(input: NotifyInput | null | undefined): NotifySetting | null {
  const webhookUrl = trimmed(input?.webhookUrl)
  return webhookUrl ? { type: isFeishu(input?.type) ? 'feishu' : 'wecom', webhookUrl } : null
}

const isFeishu = (type: unknown): boolean => asText(type).toLowerCase() === 'feishu'

export class NotifyService {
  constructor(private readonly _silenceMs = 15_000) {}

  async send(type: string | undefined, webhookUrl: string | undefined, text: string): Promise<{ ok: true }> {
    if (!trimmed(webhookUrl)) throw new Error('未配置通知 webhook 地址')
    const address = URL.parse(trimmed(webhookUrl))
    if (!address || !/^https?:$/.test(address.protocol)) throw new Error('webhook 地址格式不正确')
    const { status, answer } = await this._post(address, JSON.stringify(bodyOf(type, text)))
    const quoted = (said: unknown) => truncate(withoutAddress(asText(said), address), 300)
    if (status !== 200) throw new Error(`通知发送失败（HTTP ${status}）：${quoted(answer)}`)
    // What is no JSON says nothing against the message.
    const { errcode, code = 0, errmsg, msg } = recordIn(answer)
    const result = errcode ?? code ?? 0
    if (result !== 0) throw new Error(`通知发送失败（错误码 ${result}）：${quoted(errmsg || msg || answer)}`)
    return { ok: true }
  }

  test(type?: string, webhookUrl?: string): Promise<{ ok: true }> {
    return this.send(type, webhookUrl, '✅ 多Agent群团队通知已连通（这是一条测试消息）')
  }

  private async _post(address: URL, body: string): Promise<{ status?: number; answer: string }> {
    const request = address.protocol === 'https:' ? (await import('node:https')).request : httpRequest
    const headers = { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) }
    const sent = request(address, { method: 'POST', headers, timeout: this._silenceMs, agent: false })
    let isSilent = false
    sent.on('timeout', () => {
      isSilent = true
      sent.destroy()
    })
    try {
      const [response] = (await once(sent.end(body), 'response')) as [IncomingMessage]
      // From here on, a failure shows in the reading.
      sent.on('error', () => {})
      return { status: response.statusCode, answer: await readText(response) }
    } catch (error) {
      throw isSilent ? new Error('通知发送超时') : error
    }
  }
}

function bodyOf(type: string | undefined, whole: string): object {
  const text = whole.length > MAX_TEXT_CHARS ? `${cutWhole(whole, MAX_TEXT_CHARS)}…` : whole
  return isFeishu(type)
    ? { msg_type: 'text', content: { text } }
    : { msgtype: 'text', text: { content: forWecom(text) } }
}

function forWecom(text: string): string {
  if (Buffer.byteLength(text) <= WECOM_MAX_BYTES) return text
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(WECOM_MAX_BYTES - Buffer.byteLength('…')))
  return `${text.slice(0, read)}…`
}

/** WeCom has the key in the query, Feishu at the end of the path. Error pages like to quote both. */
const withoutAddress = (text: string, { searchParams, pathname }: URL): string =>
  [...searchParams.values(), pathname.split('/').at(-1) ?? '']
    .filter(secret => secret.length >= 8)
    .reduce((masked, secret) => masked.replaceAll(secret, '***'), text)
