/** A search service in the company's network, which has an index of its own. */
import type { KbHit } from '../../../shared/knowledge/documents'
import { asText } from '../../../system/util'

const TIMEOUT_MS = 30_000

export async function searchRemotely(address: string, query: string, count: number): Promise<KbHit[]> {
  const url = `${address}/search?q=${encodeURIComponent(query.toWellFormed())}&topK=${count}`
  const response = await fetch(url, { signal: AbortSignal.timeout(TIMEOUT_MS) })
  const body = await response.text()
  if (!response.ok) throw new Error(`远程检索 HTTP ${response.status}`)
  const hits: unknown = JSON.parse(body)
  if (!Array.isArray(hits) || hits.some(hit => !hit || typeof hit !== 'object')) throw new Error('远程检索返回格式错误')
  return hits.map(hitOf)
}

/** A task goes by these fields' types, which another's service need not have kept. */
const hitOf = ({ file, text, headingPath, parent, ...rest }: KbHit): KbHit => ({
  ...rest,
  file: asText(file),
  text: asText(text),
  headingPath: titlesIn(headingPath),
  parent: parent?.text
    ? { heading: asText(parent.heading), path: titlesIn(parent.path), text: asText(parent.text) }
    : null,
})

const titlesIn = (path: unknown): string[] => [path].flat().map(asText).filter(Boolean)
