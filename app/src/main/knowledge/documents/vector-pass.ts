/** A vector for every text of an index that has none yet. The cache's keeper hands them out, a portion at a time. */
import { on } from 'node:events'
import type { EmbedClient } from './embedding'
import type { KbIndex } from './indexing/index-data'
import { type Encoded, startVectorKeeper, type VectorNews } from './indexing/jobs'
import { textAt } from './indexing/text-table'
import type { KbVectors } from './indexing/vectors'

interface Pass {
  index: KbIndex
  root: string
  cacheDir: string
  model: string
  dim: number
  earlier: KbVectors | undefined
  embed: Pick<EmbedClient, 'embedDocs' | 'mode'>
  /** Asked after every wait. */
  isWanted(): boolean
  /** They fill while they are in use. */
  onVectors(vectors: KbVectors): void
}

/** What is finished is kept, also when this fails. */
export async function makeVectors(pass: Pass): Promise<void> {
  const { index, root, cacheDir, model, dim, earlier, embed, isWanted } = pass
  const mustStore = embed.mode() === 'openai'
  const keeper = startVectorKeeper({ cacheDir, root, model, dim, layout: index.layout, earlier, mustStore })
  let vectors: KbVectors | undefined
  let failure: unknown
  for await (const [news] of on(keeper, 'message', { close: ['exit'] }) as AsyncIterable<[VectorNews]>) {
    if ('vectors' in news) {
      vectors = news.vectors
      pass.onVectors(vectors)
      continue
    }
    let next = 0
    const tell = (answer: Encoded) => keeper.postMessage(answer)
    const texts = news.missing.map(row => textAt(index.texts, row))
    const take = (numbers: Float32Array) => {
      if (numbers.length !== dim) throw new Error(`向量维度不一致：应为 ${dim} 维，实为 ${numbers.length} 维`)
      const row = news.missing[next++]!
      vectors!.matrix.set(numbers, row * dim)
      vectors!.known[row] = 1
      return row
    }
    try {
      if (isWanted()) await embed.embedDocs(texts, { isWanted, onVectors: some => tell({ rows: some.map(take) }) })
    } catch (error) {
      failure = error
    }
    tell({ rows: [], end: failure !== undefined || !isWanted() ? 'pass' : 'portion' })
  }
  if (failure) throw failure
}
