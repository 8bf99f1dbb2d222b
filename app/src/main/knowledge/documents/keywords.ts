/** BM25 over the postings of some bases, with the weights of words and the average length taken over all of them. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { articleWords } from './indexing/clauses'
import { COUNT_BITS, COUNT_MASK, entriesFor, type Postings } from './indexing/postings'
import { namesIn, tfMapOf, tokenize } from './indexing/tokens'

const K1 = 1.5
const B = 0.75
/** Whoever names an article means it more than any other word. */
const ARTICLE_WEIGHT = 5
/** A short text means one thing, however many sentences it has, and has one vector. */
const LONGEST_MEANING = 100
const MOST_SENTENCES = 100
const SENTENCES_ASKED = 3
/**
 * Of several sentences, what asks counts for more. Letters ask without the mark too, and Chinese has few words to do so. What
 * isn't recognised counts like any sentence.
 */
const QUESTION = /[？?吗怎哪谁]|什么|如何|是否|何时|多[少久长]|请[问教告说]|想[问知了]/
const QUESTION_WEIGHT = 6
/** More of them are another matter. */
const REQUESTS_BEFORE = 4
/** Of two machines the one that was spoken of last is meant, however much the request before says of the other. */
const EARLIER_COUNTS_LESS = 4
/** Then others get their turn. It is a few milliseconds of work even in the first search, which is much slower. */
const ENTRIES_IN_A_TURN = 200_000

interface KeywordScores {
  /** Of each base's chunks. */
  scores: Float64Array[]
  /** What the text asks: all of it, or the sentences of a long one that the bases have most to say about. */
  asked: string[]
  /** It asks for an article by its number, or is a letter about a KM-310: vectors know little of such names. */
  isByNumber: boolean
}

/**
 * A text of several sentences is a letter or a task, in which the question may be any of them. So is a short message that
 * names the machine in one and asks in another.
 */
export async function keywordScores(all: readonly Postings[], query: string): Promise<KeywordScores> {
  const scorer = new Scorer(all)
  const parts = sentencesOf(query)
  if (parts.length === 1) {
    const isByNumber = articleWords(query).length > 0
    return { scores: (await scorer.score(query)).scores, asked: [query], isByNumber }
  }
  const sums = all.map(({ lengths }) => new Float64Array(lengths.length))
  const sentences: { sentence: string; score: number }[] = []
  // What a letter is about is named in one sentence and meant in all.
  const { scores: named } = await scorer.score(namesIn(query).join(' '))
  for (const sentence of parts) {
    const { scores, most } = await scorer.score(sentence)
    const weight = (QUESTION.test(sentence) ? QUESTION_WEIGHT : 1) / Math.sqrt(most)
    const highest = scores.map((own, base) => addSentence(sums[base]!, own, named[base]!, weight))
    sentences.push({ sentence, score: Math.max(...highest) })
  }
  const asked = sentences.sort((a, b) => b.score - a.score).slice(0, SENTENCES_ASKED)
  const isShort = query.length <= LONGEST_MEANING
  const asksForArticle = isShort && articleWords(query).length > 0
  const isByNumber = asksForArticle || named.some(scores => scores.some(score => score > 0))
  return { scores: sums, asked: isShort ? [query] : asked.map(({ sentence }) => sentence), isByNumber }
}

/**
 * What a question goes on from, the last request first: "保修期多长？" is meant of the machine that was spoken of. Between 0
 * and 1; nothing where it tells no text from others.
 */
export async function contextScores(
  all: readonly Postings[],
  before: readonly string[],
): Promise<Float64Array[] | undefined> {
  const scorer = new Scorer(all)
  const sums = all.map(({ lengths }) => new Float64Array(lengths.length))
  let weight = 1
  for (const text of before.slice(0, REQUESTS_BEFORE)) {
    const { scores } = await scorer.score(text)
    const share = weight / (highestOf(scores) || 1)
    for (const [base, own] of scores.entries()) {
      for (let chunk = 0; chunk < own.length; chunk++) sums[base]![chunk]! += own[chunk]! * share
    }
    weight /= EARLIER_COUNTS_LESS
  }
  const highest = highestOf(sums)
  if (highest === 0) return undefined
  for (const own of sums) for (let chunk = 0; chunk < own.length; chunk++) own[chunk]! /= highest
  return sums
}

export function highestOf(lists: readonly Float64Array[]): number {
  let highest = 0
  for (const list of lists) {
    for (let place = 0; place < list.length; place++) if (list[place]! > highest) highest = list[place]!
  }
  return highest
}

function sentencesOf(query: string): string[] {
  const least = query.length / MOST_SENTENCES
  const sentences: string[] = []
  for (const sentence of query.split(/(?<=[。！？；\n!?;])/)) {
    if ((sentences.at(-1)?.length ?? least) < least) sentences.push(sentences.pop() + sentence)
    else sentences.push(sentence)
  }
  return sentences
}

/** A text that has much of one sentence counts more than one that has a word of each. Answers the highest score. */
function addSentence(sums: Float64Array, scores: Float64Array, named: Float64Array, weight: number): number {
  let highest = 0
  for (let chunk = 0; chunk < scores.length; chunk++) {
    if (scores[chunk] === 0) continue
    const score = (scores[chunk]! + named[chunk]!) ** 1.5 * weight
    sums[chunk]! += score
    if (score > highest) highest = score
  }
  return highest
}

class Scorer {
  private readonly _chunks: number
  /** What a text's length takes from its scores. */
  private readonly _slope: number
  private _work = 0

  constructor(private readonly _all: readonly Postings[]) {
    this._chunks = _all.reduce((sum, { lengths }) => sum + lengths.length, 0)
    const length = _all.reduce((sum, { totalLength }) => sum + totalLength, 0)
    this._slope = (K1 * B * this._chunks) / (length || this._chunks)
  }

  /** `most` is what a text of average length gets that has each word once. */
  async score(query: string): Promise<{ scores: Float64Array[]; most: number }> {
    const scores = this._all.map(({ lengths }) => new Float64Array(lengths.length))
    const words = tfMapOf(tokenize(query))
    for (const article of articleWords(query)) words.set(article, ARTICLE_WEIGHT)
    let most = 0
    for (const [word, weight] of words) {
      const found = this._all.map(postings => entriesFor(postings, word))
      const frequency = found.reduce((sum, entries) => sum + entries.length, 0)
      const worth = weight * Math.log(1 + (this._chunks - frequency + 0.5) / (frequency + 0.5))
      most += worth
      this._all.forEach(({ lengths }, base) => {
        addScores(scores[base]!, found[base]!, lengths, this._slope, worth * (K1 + 1))
      })
      // Looking a word up counts for something too.
      this._work += frequency + 100 * this._all.length
      if (this._work < ENTRIES_IN_A_TURN) continue
      this._work = 0
      await nextTurn()
    }
    return { scores, most: most || 1 }
  }
}

function addScores(
  scores: Float64Array,
  entries: Uint32Array,
  lengths: Uint32Array,
  slope: number,
  weight: number,
): void {
  const [bits, mask, least] = [COUNT_BITS, COUNT_MASK, K1 * (1 - B)]
  for (let place = 0; place < entries.length; place++) {
    const chunk = entries[place]! >>> bits
    const tf = (entries[place]! & mask) / 2
    scores[chunk]! += (tf * weight) / (tf + least + slope * lengths[chunk]!)
  }
}
