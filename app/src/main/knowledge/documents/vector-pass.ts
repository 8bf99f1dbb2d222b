/** A vector for every chunk of an index: copied where the file is as it was, otherwise encoded, a file at a time. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { EmbedClient } from './embedding'
import { type KbIndex, type KbVectors, type Layout, newMatrix } from './indexing/index-data'
import { sizeOf, textAt } from './indexing/text-table'

const BATCH_SIZE = 32
/** Texts that are taken out of the index in one go: a whole number of the client's requests. */
const TEXTS_AT_ONCE = 1024
const TURN_MS = 5

interface Rows {
  start: number
  end: number
}

interface Pass {
  index: KbIndex
  model: string
  dim: number
  earlier: KbVectors | undefined
  embed: Pick<EmbedClient, 'embedDocs'>
  /** Asked after every wait. */
  isWanted(): boolean
  onPlanned(reused: number): void
  onProgress(done: number): void
}

/** Nothing when they are no longer wanted. */
export async function makeVectors(pass: Pass): Promise<KbVectors | undefined> {
  const { index, model, dim, embed, isWanted } = pass
  const total = sizeOf(index.texts)
  const earlier = pass.earlier?.model === model && pass.earlier.dim === dim ? pass.earlier : undefined
  if (earlier?.layout.stamp === index.layout.stamp) {
    pass.onPlanned(total)
    return earlier
  }
  const matrix = newMatrix(total, dim)
  const missing = await copyRows(earlier, index.layout, matrix)
  if (!isWanted()) return undefined
  let done = missing.reduce((left, { start, end }) => left - (end - start), total)
  pass.onPlanned(done)

  for (const { start, end } of missing) {
    const texts = Array.from({ length: end - start }, (_, place) => textAt(index.texts, start + place))
    const onProgress = (count: number) => isWanted() && pass.onProgress(done + Math.min(texts.length, count))
    const vectors = await embed.embedDocs(texts, { batchSize: BATCH_SIZE, onProgress })
    if (!isWanted()) return undefined
    vectors.slice(0, texts.length).forEach((vector, place) => {
      if (vector.length !== dim) throw new Error(`向量维度不一致：应为 ${dim} 维，实为 ${vector.length} 维`)
      matrix.set(vector, (start + place) * dim)
    })
    done += texts.length
  }
  return { model, dim, matrix, layout: index.layout }
}

/** Answers the rows that are left to encode. */
async function copyRows(earlier: KbVectors | undefined, layout: Layout, matrix: Float32Array): Promise<Rows[]> {
  const known = new Map<string, number>()
  if (earlier) for await (const { stamp, start } of filesOf(earlier.layout)) known.set(stamp, start)
  const missing: Rows[] = []
  for await (const { stamp, start, end } of filesOf(layout)) {
    const from = known.get(stamp)
    if (earlier && from !== undefined) {
      matrix.set(earlier.matrix.subarray(from * earlier.dim, (from + end - start) * earlier.dim), start * earlier.dim)
      continue
    }
    for (let at = start; at < end; at += TEXTS_AT_ONCE) {
      missing.push({ start: at, end: Math.min(end, at + TEXTS_AT_ONCE) })
    }
  }
  return missing
}

/** Lets others have their turn in between. */
async function* filesOf({ fileStamps, fileStarts }: Layout): AsyncGenerator<Rows & { stamp: string }> {
  let turnBegan = performance.now()
  for (let file = 0; file < sizeOf(fileStamps); file++) {
    yield { stamp: textAt(fileStamps, file), start: fileStarts[file]!, end: fileStarts[file + 1]! }
    if (performance.now() - turnBegan < TURN_MS) continue
    await nextTurn()
    turnBegan = performance.now()
  }
}
