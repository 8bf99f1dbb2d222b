/** An OpenAI-compatible `/embeddings` endpoint. */
import { setTimeout as wait } from 'node:timers/promises'
import { fetchWithKeys } from '../../../../system/fetch-with-keys'
import { errorText } from '../../../../system/util'
import { pauseAfter } from '../../../connections/chat-models/busy'
import { withoutKey } from '../../../connections/chat-models/chat-request'

/**
 * Counts for each attempt alone, since `post` makes a new signal every round. Only the pauses are
 * charged to `patienceMs`, not the time that a request takes.
 */
const TIMEOUT_MS = 120_000
const MALFORMED = '向量接口返回格式异常（缺少 data.embedding）'
/** What a lost connection or a failing server is given, one after the other. */
const SHORT_PAUSES_MS = [1000, 4000, 15_000]

export interface Endpoint {
  baseURL: string
  model: string
  apiKey: string
}

/** Most endpoints explain themselves in English, or not at all. */
const MEANINGS: Record<number, string> = {
  401: '密钥无效或未填写',
  402: '账户余额不足',
  403: '密钥没有使用该向量模型的权限',
  404: '接口地址或向量模型名有误',
  429: '请求过于频繁或额度已用完',
}

/** The endpoint has said no, and would say so again. */
export class EndpointRefusal extends Error {
  constructor(
    readonly status: number,
    readonly body: string,
  ) {
    const meaning = MEANINGS[status] ?? (status >= 500 ? '接口服务端故障，请稍后再试' : '')
    // A status without a meaning, such as 418, gets no brackets either. The message shows 300
    // characters at most, while `body` keeps the whole answer.
    super(`向量接口 HTTP ${status}：${body.slice(0, 300)}${meaning && `（${meaning}）`}`)
  }
}

type Item = { index?: unknown; embedding?: unknown } | null

/**
 * A vector for each text, in their order; zeros for one that the endpoint has left out. A busy endpoint is asked again
 * for as long as `patienceMs`.
 */
export async function askEndpoint(endpoint: Endpoint, texts: string[], patienceMs = 0): Promise<number[][]> {
  if (!endpoint.baseURL) throw new Error('请填写外部向量接口地址（baseURL）')
  if (!endpoint.model) throw new Error('请填写外部向量模型名（如 BAAI/bge-m3）')
  const items = itemsIn(await post(endpoint, texts, patienceMs))
  const isFilled = (item: Item) => Array.isArray(item?.embedding) && item.embedding.length > 0
  // Its length is the width of the zeros for texts that were left out. Without a single filled
  // vector there is no width to go by.
  const first = items.find(isFilled)?.embedding as number[] | undefined
  if (!first) throw new Error('向量接口返回的 embedding 为空')

  // Places count only when no item has a numeric `index` and none is missing: three items for
  // three texts. Once a single item has a number, each filled one needs its own.
  const goesByOrder = items.length === texts.length && items.every(item => typeof item?.index !== 'number')
  const vectors = new Map<unknown, number[]>()
  items.forEach((item, place) => {
    if (!isFilled(item)) return
    const index = goesByOrder ? place : item!.index
    // For two texts, `in` turns down -1, 1.5 and 2. One bad entry fails the whole answer, or a
    // text could get the vector of another.
    const isKnown = typeof index === 'number' && index in texts && !vectors.has(index)
    if (!isKnown) throw new Error('向量接口返回的条目无法与文本对应（index 缺失、重复或越界）')
    vectors.set(index, item!.embedding as number[])
  })
  return texts.map((_, index) => vectors.get(index) ?? first.map(() => 0))
}

async function post(endpoint: Endpoint, input: string[], patienceMs: number): Promise<string> {
  const { baseURL, model, apiKey } = endpoint
  const body = JSON.stringify({ model, input })
  const headers = { 'Content-Type': 'application/json', ...(apiKey && { Authorization: `Bearer ${apiKey}` }) }
  let left = patienceMs
  // With 3000 ms of patience a lost connection is given a pause of 1000, which leaves 2000; the
  // next would be 4000, so the second failure is thrown. With 0 the first one is.
  for (let pauses = 0; ; pauses++) {
    let pause = SHORT_PAUSES_MS[pauses]
    let failure: Error
    try {
      const signal = AbortSignal.timeout(TIMEOUT_MS)
      const response = await fetchWithKeys(`${baseURL}/embeddings`, { method: 'POST', headers, body, signal })
      const answer = await response.text()
      if (response.ok) return answer
      failure = new EndpointRefusal(response.status, withoutKey(answer, apiKey))
      // Here `pauseAfter` replaces the short pause; undefined means giving up at once. Other
      // server errors keep to `SHORT_PAUSES_MS`.
      if (response.status < 500 || response.status === 503) pause = pauseAfter(response, answer, pauses)
    } catch (error) {
      failure = new Error(withoutKey(errorText(error), apiKey))
    }
    if (pause === undefined || pause > left) throw failure
    left -= pause
    await wait(pause)
  }
}

function itemsIn(body: string): Item[] {
  let items: unknown
  try {
    // A body of `null` throws here too, and so ends in the same error as one that isn't JSON.
    items = JSON.parse(body).data
  } catch {
    throw new Error(MALFORMED)
  }
  if (!Array.isArray(items) || items.length === 0) throw new Error(MALFORMED)
  return items
}
