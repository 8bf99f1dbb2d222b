/** Text for the group robots of WeCom and Feishu. A robot's address is its key: no failure repeats it. */

import { once } from 'node:events'
import { request as httpRequest, type IncomingMessage } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { recordIn } from '../../shared/json'
import type { NotifyInput, NotifySetting } from '../../shared/teams'
import type { Log } from '../../system/common'
import { agentFor } from '../../system/company-network'
import { bilingual } from '../../system/user-language'
import { asText, errorText, trimmed, truncate, waitAtMost } from '../../system/util'
import { FinalRefusal, type RobotLimits, RobotQueue } from './robot-queue'

/** WeCom takes 20 posts a minute and 2048 bytes; Feishu 100 posts and 20 KB, in which signs may take twice their room. */
const LIMITS: Record<NotifySetting['type'], RobotLimits> = {
  wecom: { maxBytes: 2048, maxPosts: 18, minGapMs: 0 },
  feishu: { maxBytes: 9000, maxPosts: 90, minGapMs: 250 },
}
const KEYWORD_MISSING = 19024
/** The address, the key, the signature or the sender's own address is wrong. */
const FINAL_CODES: unknown[] = [93000, 19001, 19021, 19022, KEYWORD_MISSING]
const QUIT_WAIT_MS = 4000
/** Holds what every message holds, and nothing else. */
const USUAL_FORM = '【群「…」】…：…'

export function normalizeNotify(input: NotifyInput | null | undefined): NotifySetting | null {
  const webhookUrl = trimmed(input?.webhookUrl)
  return webhookUrl ? { type: typeOf(input?.type), webhookUrl } : null
}

const typeOf = (type: unknown): NotifySetting['type'] => (asText(type).toLowerCase() === 'feishu' ? 'feishu' : 'wecom')

export class NotifyService {
  /** By address. */
  private readonly _queues = new Map<string, RobotQueue>()

  constructor(
    private readonly _silenceMs = 15_000,
    private readonly _log: Log = () => {},
  ) {}

  /** Nobody waits for the robot. */
  post({ type, webhookUrl }: NotifySetting, text: string): void {
    const queue =
      this._queues.get(webhookUrl) ??
      new RobotQueue(
        LIMITS[typeOf(type)],
        piece => this.send(type, webhookUrl, piece),
        error => this._log(`通知发送失败: ${errorText(error)}`),
      )
    this._queues.set(webhookUrl, queue)
    queue.add(text)
  }

  async send(type: string | undefined, webhookUrl: string | undefined, text: string): Promise<{ ok: true }> {
    if (!trimmed(webhookUrl)) throw new FinalRefusal('未配置通知 webhook 地址')
    const address = URL.parse(trimmed(webhookUrl))
    if (!address || !/^https?:$/.test(address.protocol)) throw new FinalRefusal('webhook 地址格式不正确')
    const { status = 0, answer } = await this._post(address, JSON.stringify(bodyOf(type, text)))
    const quoted = (said: unknown) => truncate(withoutAddress(asText(said), address), 300)
    const refused = (isFinal: boolean, reason: string) =>
      new (isFinal ? FinalRefusal : Error)(`通知发送失败（${reason}`)
    if (status !== 200) {
      const isFinal = status >= 400 && status < 500 && status !== 408 && status !== 429
      throw refused(isFinal, `HTTP ${status}）：${quoted(answer)}`)
    }
    // What is no JSON says nothing against the message.
    const { errcode, code = 0, errmsg, msg } = recordIn(answer)
    const result = errcode ?? code ?? 0
    if (result === KEYWORD_MISSING) {
      // What every Chinese message holds is missing in English ones, and in the later pieces of long ones.
      if (!text.includes('群')) return this.send(type, webhookUrl, `${text} 群`)
      throw new FinalRefusal(
        '机器人设置了「自定义关键词」，而通知里不一定有它。请在飞书里把关键词改为「群」，每条通知都含有这个字',
      )
    }
    if (result !== 0)
      throw refused(FINAL_CODES.includes(result), `错误码 ${result}）：${quoted(errmsg || msg || answer)}`)
    return { ok: true }
  }

  /** A robot with a keyword may take the first message, and none of those that follow. */
  async test(type?: string, webhookUrl?: string): Promise<{ ok: true }> {
    await this.send(
      type,
      webhookUrl,
      bilingual(
        '✅ 多Agent群团队通知已连通（这是一条测试消息）',
        '✅ The agent team reaches this chat (a test message)',
      ),
    )
    return typeOf(type) === 'feishu' ? this.send(type, webhookUrl, USUAL_FORM) : { ok: true }
  }

  /** At quit, the last news still leave. */
  async settled(): Promise<void> {
    await waitAtMost(QUIT_WAIT_MS, Promise.all([...this._queues.values()].map(queue => queue.settled())))
  }

  private async _post(address: URL, body: string): Promise<{ status?: number; answer: string }> {
    const request = address.protocol === 'https:' ? (await import('node:https')).request : httpRequest
    const headers = { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) }
    const sent = request(address, {
      method: 'POST',
      headers,
      timeout: this._silenceMs,
      agent: agentFor(address) ?? false,
    })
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

const bodyOf = (type: string | undefined, text: string): object =>
  typeOf(type) === 'feishu' ? { msg_type: 'text', content: { text } } : { msgtype: 'text', text: { content: text } }

/** WeCom has the key in the query, Feishu at the end of the path. Error pages like to quote both. */
const withoutAddress = (text: string, { searchParams, pathname }: URL): string =>
  [...searchParams.values(), pathname.split('/').at(-1) ?? '']
    .filter(secret => secret.length >= 8)
    .reduce((masked, secret) => masked.replaceAll(secret, '***'), text)
