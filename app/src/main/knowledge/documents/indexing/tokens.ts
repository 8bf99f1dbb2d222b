/** What keyword search counts: ASCII words, and every two Chinese characters that follow each other across any gap. */

const FIRST_CHARACTER = 0x4e00
const LAST_CHARACTER = 0x9fff

export function wordsOf(text: string): string[] {
  const plain = (UNUSUAL.test(text) ? text.replace(/[！-～₀-₉]/g, usual) : text).toLowerCase()
  const words: string[] = plain.match(/[a-z0-9_]+/g) ?? []
  return words.concat(joinedNames(plain), SIGNS_IN_SIZES.test(text) ? sizesIn(text) : [])
}

/** Letters and digits as wide as a Chinese character, and those of a formula: H₂SO₄. */
const UNUSUAL = /[０-９Ａ-Ｚａ-ｚ－₀-₉]/
const usual = (sign: string) => sign.normalize('NFKC')

/** KM-310, km 310 and KM.310 are all found as KM310, which is a word by itself. */
const PARTED_NAMES = /(?<![a-z0-9])[a-z0-9]+(?:(?: ?[-‐-―−_·] ?|[ \u00a0\u3000./](?=\d)(?<=[a-z]\d*.))[a-z0-9]+){1,7}/g

/** JGJ 130-2011 is found as JGJ130, too. */
const joinedNames = (text: string): string[] =>
  (text.match(PARTED_NAMES) ?? []).flatMap(name => {
    const parts = name.split(/[^a-z0-9]+/)
    return parts
      .map((_, last) => parts.slice(0, last + 1).join(''))
      .filter((joined, last) => last > 0 && isName(joined))
  })

const isName = (word: string): boolean => /[a-z]/.test(word) && /\d/.test(word)

/** What has letters and digits is the name of something: a machine, a part, an error. */
export const namesIn = (text: string): string[] => [...new Set(wordsOf(text).filter(isName))]

/** A size such as 3×25 is written with many signs. All find "3x25", and each other. */
const SIGNS_IN_SIZES = /\d\s?[×✕╳*＊]\s?\d/
const SIZES = /(?<!\d)\d+(?:\s?[×✕╳*＊]\s?\d+)+/g

const sizesIn = (text: string): string[] => (text.match(SIZES) ?? []).map(size => size.replace(/\D+/g, 'x'))

/** A pair is one number, which is never 0: there are too many of them to make a string of each. */
export function pairsOf(text: string): number[] {
  const pairs: number[] = []
  let before = 0
  for (let place = 0; place < text.length; place++) {
    const unit = text.charCodeAt(place)
    if (unit < FIRST_CHARACTER || unit > LAST_CHARACTER) continue
    const character = unit - FIRST_CHARACTER + 1
    if (before) pairs.push((before << 15) | character)
    before = character
  }
  return pairs
}

/** A word, or a pair. */
export type Token = string | number

export const tokenize = (text: string): Token[] => (wordsOf(text) as Token[]).concat(pairsOf(text))

export function tfMapOf(tokens: readonly Token[]): Map<Token, number> {
  const counts = new Map<Token, number>()
  for (const token of tokens) counts.set(token, (counts.get(token) ?? 0) + 1)
  return counts
}
