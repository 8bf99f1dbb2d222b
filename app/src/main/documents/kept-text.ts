/** How much of one text stands in another, also when somebody has polished it or laid it out anew. */

const PIECE = 5
/** A paragraph that was rewritten keeps more of its pieces than this; one on the same subject has fewer in common. */
const SAME_PARAGRAPH = 0.4
const LONGEST_LINE_ALONE = 12

/** Where a text says what it is about. */
const FIRST_LINES = 3
/** Two characters of Chinese, a word of other languages, and what a number counts. */
const WORD = /(?=(\p{Script=Han}{2}))|(?<![\p{L}\p{N}])((?:(?!\p{Script=Han})[\p{L}\p{N}])+\p{Script=Han}?)/gu

/** Only what is said counts: no marks, no blanks, and no widths of signs. */
export const spoken = (text: string): string =>
  text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '')

/** Of a long text, what it is compared by takes a while to find, and most comparisons are settled without it. */
export class KeptText {
  private readonly _text: string
  private _knownPieces: ReadonlySet<string> | undefined
  private _knownWords: ReadonlyMap<string, number> | undefined

  constructor(private readonly _written: string) {
    this._text = spoken(_written)
  }

  private get _pieces(): ReadonlySet<string> {
    this._knownPieces ??= piecesIn(this._text)
    return this._knownPieces
  }

  private get _words(): ReadonlyMap<string, number> {
    this._knownWords ??= wordsIn(this._written)
    return this._knownWords
  }

  /** From 0 to 1: how much of a text is in paragraphs that stand here in some form. */
  shareOf(text: string): number {
    const paragraphs = linesIn(text)
    const length = paragraphs.reduce((sum, paragraph) => sum + paragraph.length, 0)
    // The words of a cover stand in every chapter, but not together.
    if (length < 100) return length > 0 && this._text.includes(paragraphs.join('')) ? 1 : 0
    return this._hasSubjectOf(text) ? this.shareOfParagraphs(text) : 0
  }

  /** The same of a text that is known to be on the same subject, however short. */
  shareOfParagraphs(text: string): number {
    const paragraphs = linesIn(text)
    const lengthOf = (list: string[]) => list.reduce((sum, paragraph) => sum + paragraph.length, 0)
    const kept = paragraphs.filter(paragraph => this._shareOfPieces(paragraph) >= SAME_PARAGRAPH)
    return lengthOf(kept) / Math.max(1, lengthOf(paragraphs))
  }

  /** Whether every line stands here almost word by word, with all its figures. */
  hasAllOf(text: string): boolean {
    const isHere = (line: string) =>
      this._text.includes(line) ||
      (line.length > LONGEST_LINE_ALONE &&
        this._shareOfPieces(line) >= 0.85 &&
        (line.match(/\d{2,}/g) ?? []).every(figure => this._text.includes(figure)))
    return linesIn(text).every(isHere) && this._hasSubjectOf(text)
  }

  /**
   * Two chapters that were written after one form differ in little more than their subject. It stands at the beginning,
   * and each of them keeps coming back to its own.
   */
  private _hasSubjectOf(text: string): boolean {
    const counts = wordsIn(text)
    const beginning = text
      .trimStart()
      .split(/(?<!\s)\s*\n\s*/, FIRST_LINES)
      .join('\n')
    return [...wordsIn(beginning).keys()].every(word => {
      const count = counts.get(word) ?? 0
      return count < 3 || (this._words.get(word) ?? 0) >= count / 5
    })
  }

  private _shareOfPieces(line: string): number {
    if (line.length < PIECE) return this._text.includes(line) ? 1 : 0
    let known = 0
    for (let at = 0; at + PIECE <= line.length; at++) if (this._pieces.has(line.slice(at, at + PIECE))) known++
    return known / (line.length - PIECE + 1)
  }
}

function piecesIn(text: string): Set<string> {
  const pieces = new Set<string>()
  for (let at = 0; at + PIECE <= text.length; at++) pieces.add(text.slice(at, at + PIECE))
  return pieces
}

const linesIn = (text: string): string[] => text.split('\n').map(spoken).filter(Boolean)

/** In how many lines each word stands. */
function wordsIn(text: string): Map<string, number> {
  const counts = new Map<string, number>()
  for (const line of text.normalize('NFKC').toLowerCase().split('\n')) {
    const words = new Set(Array.from(line.matchAll(WORD), ([, pair, word]) => pair ?? word!))
    for (const word of words) counts.set(word, (counts.get(word) ?? 0) + 1)
  }
  return counts
}
