/** Text for the group robots of WeCom and Feishu. A robot's address is its key: no failure repeats it. */

import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { text as readText } from 'node:stream/consumers'
import { recordIn } from '../../shared/json'
import type { NotifyInput, NotifySetting } from '../../shared/teams'
import type { Log } from '../../system/common'
import { requestTo } from '../../system/company-network'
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
const FINAL_CODES: unknown[] = [93000, 19001, 19021, 19022]
const OTHER_KEYWORD =
  '机器人设置了「自定义关键词」，而通知里不一定有它。请在飞书里把关键词改为「群」，每条通知都含有这个字'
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
    const address = addressIn(webhookUrl)
    const refusal = refusalIn(await this._post(address, JSON.stringify(bodyOf(type, text))))
    if (!refusal) return { ok: true }
    const { reason, said, isFinal, isKeywordMissing } = refusal
    // What every Chinese message holds is missing in English ones, and in the later pieces of long ones.
    if (isKeywordMissing && !text.includes('群')) return this.send(type, webhookUrl, `${text} 群`)
    if (isKeywordMissing) throw new FinalRefusal(OTHER_KEYWORD)
    const quoted = truncate(withoutAddress(asText(said), address), 300)
    throw new (isFinal ? FinalRefusal : Error)(`通知发送失败（${reason}）：${quoted}`)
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

  private async _post(address: URL, body: string): Promise<RobotAnswer> {
    const headers = { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) }
    const sent = requestTo(address, { method: 'POST', headers, timeout: this._silenceMs })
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

function addressIn(webhookUrl: string | undefined): URL {
  if (!trimmed(webhookUrl)) throw new FinalRefusal('未配置通知 webhook 地址')
  const address = URL.parse(trimmed(webhookUrl))
  if (!address || !/^https?:$/.test(address.protocol)) throw new FinalRefusal('webhook 地址格式不正确')
  return address
}

interface RobotAnswer {
  status?: number
  answer: string
}

interface Refusal {
  reason: string
  said: unknown
  /** It would be the same again. */
  isFinal: boolean
  isKeywordMissing?: boolean
}

/** Nothing where the robot has taken the message. What is no JSON says nothing against it. */
function refusalIn({ status = 0, answer }: RobotAnswer): Refusal | undefined {
  if (status !== 200) {
    const isFinal = status >= 400 && status < 500 && status !== 408 && status !== 429
    return { reason: `HTTP ${status}`, said: answer, isFinal }
  }
  const { errcode, code, errmsg, msg } = recordIn(answer)
  const result = errcode ?? code ?? 0
  if (result === 0) return undefined
  return {
    reason: `错误码 ${result}`,
    said: errmsg || msg || answer,
    isFinal: FINAL_CODES.includes(result),
    isKeywordMissing: result === KEYWORD_MISSING,
  }
}

const bodyOf = (type: string | undefined, text: string): object =>
  typeOf(type) === 'feishu' ? { msg_type: 'text', content: { text } } : { msgtype: 'text', text: { content: text } }

/** WeCom has the key in the query, Feishu at the end of the path. Error pages like to quote both. */
const withoutAddress = (text: string, { searchParams, pathname }: URL): string =>
  [...searchParams.values(), pathname.split('/').at(-1) ?? '']
    .filter(secret => secret.length >= 8)
    .reduce((masked, secret) => masked.replaceAll(secret, '***'), text)
