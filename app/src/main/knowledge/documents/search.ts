/** Searches bases as if they were one: by keywords, and by the likeness of vectors where there are any. */
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { KbHit } from '../../../shared/knowledge/documents'
import type { KbIndex } from './indexing/index-data'
import { sizeOf, textAt } from './indexing/text-table'
import type { KbVectors } from './indexing/vectors'
import { contextScores, highestOf, keywordScores } from './keywords'

const WEIGHTS = { vectors: 0.7, keywords: 0.3 }
const WEIGHTS_BY_NUMBER = { vectors: 0.3, keywords: 0.7 }
/** Unrelated texts are this much alike. */
const MIN_VEC_SCORE = 0.3
/** How much more a text counts that also has to do with what the question goes on from, and how much that is alone. */
const IN_CONTEXT = 0.5
const CONTEXT_ALONE = 0.1
const MAX_PARENT_CHARS = 2000
/** Then others get their turn. */
const PRODUCTS_IN_A_TURN = 400_000

export interface SearchedBase {
  index: KbIndex
  root: string
  /** Its folder has answered when it was looked at last. */
  isReachable: boolean
  parentExpand: boolean
  /** So many hits may come from it. */
  count: number
  vectors?: KbVectors
  /** Files that have changed since. */
  outdated?: ReadonlySet<string>
}

/** What a base's chunks have to do with the question. */
interface Scores<Base> {
  base: Base
  /** By their words. */
  raw: Float64Array
  cosines?: Float64Array
  /** Both, between 0 and 1. */
  blended: Float64Array
}

export interface Match<Base> {
  base: Base
  file: string
  score: number
  hit(): KbHit
}

/**
 * Answers who picks the best matches, and others when some of their files are hidden from the user, or all that there is.
 * `encode` gives the vectors of what is asked, or none. `before` is what the query goes on from, the last request first.
 */
export async function searchBases<Base extends SearchedBase>(
  bases: readonly Base[],
  query: string,
  encode: (texts: string[]) => Promise<Float32Array[]>,
  before: readonly string[] = [],
): Promise<(count: number, hidden: ReadonlySet<string>, isAll?: boolean) => Match<Base>[]> {
  const postings = bases.map(({ index }) => index.postings)
  const { scores, asked, isByNumber } = await keywordScores(postings, query)
  const context = before.length > 0 ? await contextScores(postings, before) : undefined
  const all: Scores<Base>[] = bases.map((base, place) => {
    const raw = scores[place]!
    return { base, raw, blended: new Float64Array(raw.length) }
  })
  const meanings = bases.some(({ vectors }) => vectors) ? await encode(asked) : []
  for (const scores of all) scores.cosines = await cosinesOf(scores.base.vectors, meanings)
  const highest = highestOf(all.map(({ raw }) => raw)) || 1
  const cosines = all.flatMap(scores => scores.cosines ?? [])
  // A text without a vector is taken to be as near to the question as its words are, measured by the nearest one.
  const nearest = cosines.length > 0 ? vectorPart(highestOf(cosines)) : 1
  const weights = isByNumber ? WEIGHTS_BY_NUMBER : WEIGHTS
  for (const scores of all) blend(scores, highest, nearest, weights)
  for (const [place, { blended }] of all.entries()) if (context) inContext(blended, context[place]!)

  return (count, hidden, isAll = false) =>
    all
      .flatMap(scores => {
        const left = [hidden, scores.base.outdated ?? hidden].filter(({ size }) => size > 0)
        const isShown = (chunk: number) =>
          left.length === 0 || !left.some(files => files.has(fileOf(scores.base, chunk)))
        const most = isAll ? count : Math.min(count, scores.base.count)
        return best(scores.blended, most, isShown, isAll ? -1 : 0).map(chunk => ({
          base: scores.base,
          file: fileOf(scores.base, chunk),
          score: scores.blended[chunk]!,
          hit: () => hitOf(scores, chunk, highest),
        }))
      })
      .sort((a, b) => b.score - a.score)
      .slice(0, count)
}

function blend(
  { base, raw, cosines, blended }: Scores<SearchedBase>,
  highest: number,
  nearest: number,
  weights: typeof WEIGHTS,
): void {
  const known = cosines && base.vectors?.known
  const withoutVector = (weights.vectors * nearest + weights.keywords) / highest
  for (let chunk = 0; chunk < raw.length; chunk++) {
    blended[chunk] = known?.[chunk]
      ? weights.vectors * vectorPart(cosines![chunk]!) + (weights.keywords * raw[chunk]!) / highest
      : withoutVector * raw[chunk]!
  }
}

/** A text that has nothing of the question counts only where no others have. */
function inContext(blended: Float64Array, context: Float64Array): void {
  for (let chunk = 0; chunk < blended.length; chunk++) {
    const near = context[chunk]!
    blended[chunk] =
      (blended[chunk]! * (1 + IN_CONTEXT * near) + CONTEXT_ALONE * near) / (1 + IN_CONTEXT + CONTEXT_ALONE)
  }
}

function hitOf({ base, raw, cosines, blended }: Scores<SearchedBase>, chunk: number, highest: number): KbHit {
  const { index, parentExpand } = base
  const headingPath: string[] = JSON.parse(textAt(index.sections.paths, index.sections.ofChunk[chunk]!))
  const cosine = cosines && base.vectors?.known[chunk] ? cosines[chunk]! : undefined
  const isNear = cosine !== undefined && vectorPart(cosine) >= raw[chunk]! / highest
  return {
    file: fileOf(base, chunk),
    text: textAt(index.texts, chunk),
    lead: textAt(index.leads, chunk),
    heading: headingPath.at(-1) ?? '',
    headingPath,
    parent: parentExpand ? parentOf(index, chunk, headingPath.slice(0, -1)) : null,
    score: rounded(blended[chunk]!),
    vecScore: cosine === undefined ? null : rounded(cosine),
    kwScore: rounded(raw[chunk]!),
    mode: cosine === undefined ? 'keyword' : 'hybrid',
    scoreType: isNear ? '向量相似度' : '关键词相关度',
  }
}

function fileOf({ root, index }: SearchedBase, chunk: number): string {
  const file = index.fileStarts.findLastIndex(start => start <= chunk)
  return join(root, textAt(index.files, file))
}

const rounded = (score: number) => Number(score.toFixed(4))

const vectorPart = (cosine: number) =>
  cosine > MIN_VEC_SCORE ? Math.min(1, (cosine - MIN_VEC_SCORE) / (1 - MIN_VEC_SCORE)) : 0

/** How near each text is to whatever is nearest to it. Nothing without vectors of the same length. */
async function cosinesOf(
  vectors: KbVectors | undefined,
  meanings: readonly Float32Array[],
): Promise<Float64Array | undefined> {
  const [first, ...others] = meanings
  if (!first || vectors?.dim !== first.length) return undefined
  const cosines = await productsOf(vectors, first)
  for (const meaning of others) {
    const products = await productsOf(vectors, meaning)
    for (let chunk = 0; chunk < cosines.length; chunk++) {
      if (products[chunk]! > cosines[chunk]!) cosines[chunk] = products[chunk]!
    }
  }
  return cosines
}

async function productsOf({ matrix, dim, known }: KbVectors, vector: Float32Array): Promise<Float64Array> {
  const products = new Float64Array(known.length)
  const rows = Math.ceil(PRODUCTS_IN_A_TURN / dim)
  for (let from = 0; from < products.length; from += rows) {
    multiply(products.subarray(from, from + rows), matrix.subarray(from * dim), vector)
    await nextTurn()
  }
  return products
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

/** The chunks with the highest scores above the `least`; of equal ones the earlier comes first. */
function best(scores: Float64Array, count: number, isShown: (chunk: number) => boolean, least: number): number[] {
  let found: number[] = []
  const keepBest = () => found.sort((a, b) => scores[b]! - scores[a]!).slice(0, count)
  for (let chunk = 0; chunk < scores.length && count > 0; chunk++) {
    if (scores[chunk]! > least && isShown(chunk) && found.push(chunk) > 2 * count) {
      found = keepBest()
      least = scores[found.at(-1)!]!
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
