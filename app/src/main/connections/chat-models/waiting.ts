/** Waiting for a provider that can't be reached: how long, and what the user is told meanwhile. */
import { errorText } from '../../../system/util'
import { hasAnswered, type Provider } from './chat-request'
import { ModelFailure } from './failure'
import { networkHint } from './hints'
import { AUTO_RESUME_MAX, AUTO_RESUME_WAIT_MS } from './limits'

export const HOW_TO_STOP = '如需中止：直接点击界面上的「停止」按钮即可立即停止。\n'

/** What a lost network says. It may come back; a wrong certificate won't. */
const NETWORK_LOST =
  /^(ENOTFOUND|EAI_AGAIN|ECONN\w+|ETIMEDOUT|ENET\w+|EHOST\w+|EPIPE|UND_ERR_SOCKET|UND_ERR_CONNECT_TIMEOUT)$/

/** Together about five minutes: 1, 2, 5, 10, 19, 38 seconds and then a minute each. */
const NETWORK_PAUSES = 10
const LONGEST_PAUSE = 50
/** Half a minute for a provider that hasn't answered yet: its address may be wrong, or the network about to come. */
const FIRST_PAUSES = 5

/** How long to wait after so many pauses; undefined when they have been enough. */
export const nextPause = (pauses: number, most = NETWORK_PAUSES): number | undefined =>
  AUTO_RESUME_MAX > 0 && pauses < most ? AUTO_RESUME_WAIT_MS * Math.min(2 ** pauses, LONGEST_PAUSE) : undefined

/** Sends a request again and again while it reaches nobody. Nothing was interrupted, so it goes out as it was. */
export async function untilReached<Answer>(
  provider: Pick<Provider, 'baseURL'>,
  send: () => Promise<Answer>,
  pause: (ms: number, failure: Error) => Promise<unknown>,
): Promise<Answer> {
  for (let pauses = 0; ; pauses++) {
    try {
      return await send()
    } catch (error) {
      const most = hasAnswered(provider) ? NETWORK_PAUSES : FIRST_PAUSES
      await pause(pauseAfter(error as Error, pauses, most), error as Error)
    }
  }
}

/** Fails for good where waiting won't help. */
function pauseAfter(failure: Error, pauses: number, most: number): number {
  const { code = '' } = (failure.cause ?? {}) as NodeJS.ErrnoException
  const pause = nextPause(pauses, most)
  if (!NETWORK_LOST.test(code) || (pauses === 0 && !pause)) throw failure
  if (pause) return pause
  const reason = errorText(failure.cause) + networkHint(failure)
  throw new ModelFailure(`多次重试仍连不上模型接口：${reason}`, 'stayed away')
}

/** In whole seconds, as people are told them. */
export const inSeconds = (ms: number): string => `约 ${Math.max(1, Math.ceil(ms / 1000))} 秒后自动重试`

/** What the user sees while a provider can't be reached. */
export const lostNotice = (pauseMs: number, failure: Error): string =>
  notice(`连不上模型接口，${inSeconds(pauseMs)}。${networkHint(failure)}`)

const MINUTE = 60_000

/**
 * Why nothing happens while a provider is busy. That may take an hour, in short pauses: after the first one it is told
 * once a minute, and empty in between.
 */
export function busyNews(pauseMs: number, waitedMs: number): string {
  if (waitedMs === 0) return `模型接口繁忙，${inSeconds(pauseMs)}`
  const minutes = Math.floor((waitedMs + pauseMs) / MINUTE)
  return minutes > Math.floor(waitedMs / MINUTE) ? `模型接口仍然繁忙，已等待 ${minutes} 分钟，轮到时自动继续` : ''
}

/** The same in a step's process. */
export function busyNotice(pauseMs: number, waitedMs: number): string {
  const news = busyNews(pauseMs, waitedMs)
  return news && notice(`${news}。`)
}

const notice = (text: string): string => `\n\n【软件自动续接】${text}\n${HOW_TO_STOP}`
