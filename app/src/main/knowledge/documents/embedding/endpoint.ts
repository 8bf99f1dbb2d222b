/** An OpenAI-compatible `/embeddings` endpoint. */
import { fetchWithKeys } from '../../../../system/fetch-with-keys'
import { errorText } from '../../../../system/util'
import { withoutKey } from '../../../connections/chat-models/chat-request'

const TIMEOUT_MS = 120_000
const MALFORMED = '向量接口返回格式异常（缺少 data.embedding）'

export interface Endpoint {
  baseURL: string
  model: string
  apiKey: string
}

type Item = { index?: unknown; embedding?: unknown } | null

/** A vector for each text, in their order; zeros for one that the endpoint has left out. */
export async function askEndpoint(endpoint: Endpoint, texts: string[]): Promise<number[][]> {
  if (!endpoint.baseURL) throw new Error('请填写外部向量接口地址（baseURL）')
  if (!endpoint.model) throw new Error('请填写外部向量模型名（如 BAAI/bge-m3）')
  const items = itemsIn(await post(endpoint, texts))
  const isFilled = (item: Item) => Array.isArray(item?.embedding) && item.embedding.length > 0
  const first = items.find(isFilled)?.embedding as number[] | undefined
  if (!first) throw new Error('向量接口返回的 embedding 为空')

  const goesByOrder = items.length === texts.length && items.every(item => typeof item?.index !== 'number')
  const vectors = new Map<unknown, number[]>()
  items.forEach((item, place) => {
    if (!isFilled(item)) return
    const index = goesByOrder ? place : item!.index
    const isKnown = typeof index === 'number' && index in texts && !vectors.has(index)
    if (!isKnown) throw new Error('向量接口返回的条目无法与文本对应（index 缺失、重复或越界）')
    vectors.set(index, item!.embedding as number[])
  })
  return texts.map((_, index) => vectors.get(index) ?? first.map(() => 0))
}

async function post({ baseURL, model, apiKey }: Endpoint, input: string[]): Promise<string> {
  const fail = (error: unknown) => Promise.reject(new Error(withoutKey(errorText(error), apiKey)))
  const response = await fetchWithKeys(`${baseURL}/embeddings`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...(apiKey && { Authorization: `Bearer ${apiKey}` }) },
    body: JSON.stringify({ model, input }),
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch(fail)
  if (response.ok) return response.text().catch(fail)
  const body = await response.text().catch(() => '')
  throw new Error(`向量接口 HTTP ${response.status}：${withoutKey(body, apiKey).slice(0, 300)}`)
}

function itemsIn(body: string): Item[] {
  let items: unknown
  try {
    items = JSON.parse(body).data
  } catch {
    throw new Error(MALFORMED)
  }
  if (!Array.isArray(items) || items.length === 0) throw new Error(MALFORMED)
  return items
}
