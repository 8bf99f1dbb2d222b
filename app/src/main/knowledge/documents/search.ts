/** The search of one base: BM25 over the postings, blended with the likeness of vectors where there are any. */
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { KbHit } from '../../../shared/knowledge/documents'
import type { KbIndex } from './indexing/index-data'
import { COUNT_BITS, COUNT_MASK, entriesFor, type Postings } from './indexing/postings'
import { sizeOf, textAt } from './indexing/text-table'
import { tfMapOf, tokenize } from './indexing/tokens'

const K1 = 1.5
const B = 0.75
const VEC_WEIGHT = 0.7
const KW_WEIGHT = 0.3
/** Unrelated texts are this much alike. */
const MIN_VEC_SCORE = 0.3
const MAX_PARENT_CHARS = 2000
/** Then others get their turn. It is a few milliseconds of work even in the first search, which is much slower. */
const ENTRIES_IN_A_TURN = 200_000
const PRODUCTS_IN_A_TURN = 400_000

interface Search {
  query: string
  count: number
  root: string
  parentExpand: boolean
  /** The query's vector, and a row of its length for each chunk. */
  meaning?: { vector: Float32Array; matrix: Float32Array }
}

export async function searchIndex(index: KbIndex, search: Search): Promise<KbHit[]> {
  const { query, count, root, parentExpand, meaning } = search
  const raw = await keywordScores(index.postings, query)
  const cosines = meaning && (await cosinesOf(meaning.matrix, meaning.vector))
  let highest = 0
  for (let chunk = 0; chunk < raw.length; chunk++) if (raw[chunk]! > highest) highest = raw[chunk]!
  const keywordPart = (chunk: number) => (highest > 0 ? raw[chunk]! / highest : 0)
  const scoreOf = cosines
    ? (chunk: number) => VEC_WEIGHT * vectorPart(cosines[chunk]!) + KW_WEIGHT * keywordPart(chunk)
    : keywordPart

  return best(raw.length, count, scoreOf).map(({ chunk, score }) => {
    const headingPath: string[] = JSON.parse(textAt(index.sections.paths, index.sections.ofChunk[chunk]!))
    const file = index.layout.fileStarts.findLastIndex(start => start <= chunk)
    return {
      file: join(root, textAt(index.files, file)),
      text: textAt(index.texts, chunk),
      heading: headingPath.at(-1) ?? '',
      headingPath,
      parent: parentExpand ? parentOf(index, chunk, headingPath.slice(0, -1)) : null,
      score: rounded(score),
      vecScore: cosines ? rounded(cosines[chunk]!) : null,
      kwScore: rounded(raw[chunk]!),
      mode: cosines ? 'hybrid' : 'keyword',
      scoreType: cosines && vectorPart(cosines[chunk]!) >= keywordPart(chunk) ? '向量相似度' : '关键词相关度',
    }
  })
}

const rounded = (score: number) => Number(score.toFixed(4))

const vectorPart = (cosine: number) =>
  cosine > MIN_VEC_SCORE ? Math.min(1, (cosine - MIN_VEC_SCORE) / (1 - MIN_VEC_SCORE)) : 0

async function keywordScores(postings: Postings, query: string): Promise<Float64Array> {
  const scores = new Float64Array(postings.lengths.length)
  const damping = dampingOf(postings)
  let work = 0
  for (const [token, weight] of tfMapOf(tokenize(query))) {
    const entries = entriesFor(postings, token)
    addScores(scores, entries, damping, weight)
    // Looking a token up counts for something too.
    work += entries.length + 100
    if (work < ENTRIES_IN_A_TURN) continue
    work = 0
    await nextTurn()
  }
  return scores
}

const dampings = new WeakMap<Postings, Float64Array>()

/** What each chunk's length takes from its scores. */
function dampingOf(postings: Postings): Float64Array {
  const { lengths, averageLength } = postings
  const damping =
    dampings.get(postings) ?? new Float64Array(lengths).map(length => K1 * (1 - B + (B * length) / averageLength))
  dampings.set(postings, damping)
  return damping
}

function addScores(scores: Float64Array, entries: Uint32Array, damping: Float64Array, weight: number): void {
  const idf = Math.log(1 + (scores.length - entries.length + 0.5) / (entries.length + 0.5))
  const [bits, mask] = [COUNT_BITS, COUNT_MASK]
  for (let place = 0; place < entries.length; place++) {
    const chunk = entries[place]! >>> bits
    const tf = entries[place]! & mask
    scores[chunk]! += ((idf * tf * (K1 + 1)) / (tf + damping[chunk]!)) * weight
  }
}

async function cosinesOf(matrix: Float32Array, vector: Float32Array): Promise<Float64Array> {
  const cosines = new Float64Array(matrix.length / vector.length)
  const rows = Math.ceil(PRODUCTS_IN_A_TURN / vector.length)
  for (let from = 0; from < cosines.length; from += rows) {
    multiply(cosines.subarray(from, from + rows), matrix.subarray(from * vector.length), vector)
    await nextTurn()
  }
  return cosines
}

/** Four rows at a time, whose sums the processor works on side by side. At the end the last row stands in. */
function multiply(products: Float64Array, matrix: Float32Array, vector: Float32Array): void {
  const dim = vector.length
  const last = products.length - 1
  for (let row = 0; row <= last; row += 4) {
    const [a, b, c, d] = [row, Math.min(row + 1, last), Math.min(row + 2, last), Math.min(row + 3, last)]
    let [sumA, sumB, sumC, sumD] = [0, 0, 0, 0]
    for (let place = 0; place < dim; place++) {
      const factor = vector[place]!
      sumA += matrix[a * dim + place]! * factor
      sumB += matrix[b * dim + place]! * factor
      sumC += matrix[c * dim + place]! * factor
      sumD += matrix[d * dim + place]! * factor
    }
    products[a] = sumA
    products[b] = sumB
    products[c] = sumC
    products[d] = sumD
  }
}

/** The highest scores above 0; of equal ones the earlier chunk comes first. */
function best(chunkCount: number, count: number, scoreOf: (chunk: number) => number) {
  let found: { chunk: number; score: number }[] = []
  const keepBest = () => found.sort((a, b) => b.score - a.score).slice(0, count)
  let least = 0
  for (let chunk = 0; chunk < chunkCount && count > 0; chunk++) {
    const score = scoreOf(chunk)
    if (score > least && found.push({ chunk, score }) > 2 * count) {
      found = keepBest()
      least = found.at(-1)?.score ?? least
    }
  }
  return keepBest()
}

/** The own text of the section above, without its subsections. */
function parentOf({ sections, texts }: KbIndex, chunk: number, path: string[]): KbHit['parent'] {
  let text = ''
  let next = sections.parentStarts[sections.ofChunk[chunk]!]!
  for (; next >= 0 && text.trim().length < MAX_PARENT_CHARS; next = sections.nextChunks[next]!) {
    text += `${textAt(texts, next)}\n`
  }
  text = text.trim().slice(0, MAX_PARENT_CHARS)
  return text ? { heading: path.at(-1)!, path, text } : null
}

export const chunkCountOf = (index: KbIndex | undefined): number => (index ? sizeOf(index.texts) : 0)
