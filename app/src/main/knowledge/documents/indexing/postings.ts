/** For each token the chunks that hold it, and how often. Tokens have numbers, and everything lies in typed arrays. */
import { sizeOf, type TextTable, textAt, textTable } from './text-table'
import { pairsOf, type Token, wordsOf } from './tokens'

/**
 * An entry is a chunk's number, shifted by these bits, and a count: no chunk is long enough for a higher one. A word in
 * the text counts two, and one that only stands beside it counts one.
 */
export const COUNT_BITS = 10
export const COUNT_MASK = (1 << COUNT_BITS) - 1

export interface Postings {
  /** A hash table: each pair is followed by its number. */
  pairs: Int32Array
  /** Sorted. */
  words: TextTable
  wordNumbers: Uint32Array
  /** Where each token's entries begin, and where the last one's end. */
  starts: Uint32Array
  entries: Uint32Array
  /** The tokens of each chunk's text, and of all. */
  lengths: Uint32Array
  totalLength: number
}

export function entriesFor(postings: Postings, token: Token): Uint32Array {
  const { starts, entries } = postings
  const number = typeof token === 'string' ? wordNumber(postings, token) : pairNumber(postings, token)
  return number < 0 ? entries.subarray(0, 0) : entries.subarray(starts[number], starts[number + 1])
}

function pairNumber({ pairs }: Postings, pair: number): number {
  const slot = slotOf(pairs, pair)
  return pairs[slot] ? pairs[slot + 1]! : -1
}

function wordNumber({ words, wordNumbers }: Postings, word: string): number {
  for (let low = 0, high = sizeOf(words); low < high; ) {
    const middle = (low + high) >> 1
    const other = textAt(words, middle)
    if (other === word) return wordNumbers[middle]!
    if (other < word) low = middle + 1
    else high = middle
  }
  return -1
}

/** Where the pair stands, or would. */
function slotOf(table: Int32Array, pair: number): number {
  const mask = table.length - 2
  let slot = (Math.imul(pair, 0x9e3779b1) >>> (Math.clz32(table.length) + 1)) & mask
  while (table[slot] !== 0 && table[slot] !== pair) slot = (slot + 2) & mask
  return slot
}

class Vocabulary {
  pairs = new Int32Array(1024)
  readonly words = new Map<string, number>()
  size = 0

  numbersOf(text: string): Uint32Array {
    const words = wordsOf(text)
    const pairs = pairsOf(text)
    // The table stays a quarter empty at least.
    while ((this.size - this.words.size + pairs.length) * 2 > this.pairs.length * 0.75) this._grow()
    const numbers = new Uint32Array(words.length + pairs.length)
    let place = 0
    for (const word of words) {
      if (!this.words.has(word)) this.words.set(word, this.size++)
      numbers[place++] = this.words.get(word)!
    }
    const table = this.pairs
    for (const pair of pairs) {
      const slot = slotOf(table, pair)
      if (!table[slot]) {
        table[slot] = pair
        table[slot + 1] = this.size++
      }
      numbers[place++] = table[slot + 1]!
    }
    return numbers
  }

  private _grow(): void {
    const old = this.pairs
    this.pairs = new Int32Array(old.length * 2)
    for (let from = 0; from < old.length; from += 2) {
      const pair = old[from]
      if (!pair) continue
      const slot = slotOf(this.pairs, pair)
      this.pairs[slot] = pair
      this.pairs[slot + 1] = old[from + 1]!
    }
  }
}

/** Those of a chunk's text, and of what stands beside it. */
interface Tokens {
  own: Uint32Array
  besides: Uint32Array
}

export function postingsOf(chunks: readonly { text: string; besides: string }[]): Postings {
  const vocabulary = new Vocabulary()
  // The same stands beside many chunks.
  const besides = new Map<string, Uint32Array>()
  const tokens = chunks.map(chunk => {
    const known = besides.get(chunk.besides) ?? vocabulary.numbersOf(chunk.besides)
    besides.set(chunk.besides, known)
    return { own: vocabulary.numbersOf(chunk.text), besides: known }
  })
  const starts = startsOf(tokens, vocabulary.size)
  const words = [...vocabulary.words.keys()].sort()
  return {
    pairs: vocabulary.pairs,
    words: textTable(words),
    wordNumbers: Uint32Array.from(words, word => vocabulary.words.get(word)!),
    starts,
    entries: entriesOf(tokens, starts),
    lengths: Uint32Array.from(tokens, ({ own }) => own.length),
    totalLength: tokens.reduce((sum, { own }) => sum + own.length, 0),
  }
}

/**
 * Here and below a token has two neighbouring places in one array: the last chunk in which it was seen, and a count or
 * a place. Waiting for memory is what takes the time.
 */
function startsOf(chunks: Tokens[], tokenCount: number): Uint32Array {
  const seen = new Uint32Array(2 * tokenCount)
  const count = (tokens: Uint32Array, chunk: number) => {
    for (let place = 0; place < tokens.length; place++) {
      const at = 2 * tokens[place]!
      if (seen[at] !== chunk + 1) seen[at + 1]!++
      seen[at] = chunk + 1
    }
  }
  chunks.forEach(({ own, besides }, chunk) => {
    count(own, chunk)
    count(besides, chunk)
  })
  const starts = new Uint32Array(tokenCount + 1)
  for (let token = 0; token < tokenCount; token++) starts[token + 1] = starts[token]! + seen[2 * token + 1]!
  return starts
}

function entriesOf(chunks: Tokens[], starts: Uint32Array): Uint32Array {
  const tokenCount = starts.length - 1
  const entries = new Uint32Array(starts[tokenCount]!)
  const seen = new Uint32Array(2 * tokenCount)
  for (let token = 0; token < tokenCount; token++) seen[2 * token + 1] = starts[token]!
  const enter = (tokens: Uint32Array, chunk: number, first: number, again: number) => {
    for (let place = 0; place < tokens.length; place++) {
      const at = 2 * tokens[place]!
      if (seen[at] === chunk + 1) entries[seen[at + 1]! - 1]! += again
      else entries[seen[at + 1]!++] = (chunk << COUNT_BITS) | first
      seen[at] = chunk + 1
    }
  }
  chunks.forEach(({ own, besides }, chunk) => {
    enter(own, chunk, 2, 2)
    enter(besides, chunk, 1, 0)
  })
  return entries
}
