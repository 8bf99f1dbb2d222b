/**
 * JSON as models write it. Valid JSON is read exactly. Beside it stand trailing, forgotten and full-width commas,
 * comments, raw line breaks and unescaped quotes in a text, other kinds of quotes, and words without any.
 *
 * The time is linear in the length of the text: nothing looks further ahead than to the next quote, or by a fixed number
 * of characters.
 */

import { numberOf } from './exact-json'

export type JsonObject = Record<string, unknown>
type Container = JsonObject | unknown[]

export interface JsonPiece {
  value: Container
  /** The text ends before the value does, or the model has left something out. */
  isCut: boolean
}

interface Options {
  /** Nothing stands before it, so that its bracket can't be one of prose or code. */
  isAlone: boolean
  /** Keeps the beginning of a text that breaks off. Otherwise only what was complete is kept. */
  keepsHalfTexts?: boolean
}

const MAX_DEPTH = 200

const BLANKS = /(?:\s+|\/\/[^\n]*|\/\*(?:.*?\*\/|.*))*/sy
/** Commas say nothing that the values don't. */
const BETWEEN = /(?:[\s,，、]+|\/\/[^\n]*|\/\*(?:.*?\*\/|.*))*/sy
const SPACE = /\s*/y
const KEY =
  /(?:"((?:[^"\\]|\\.){0,1000})"|'([^'\\\n]{0,100})'|["“”]([^"“”\\\n]{1,100})["“”]|([\w$\u4e00-\u9fa5-]{1,100}))\s*[:：]/sy
const HALF_KEY = /["'“][^"'”]{0,100}["'”]?\s{0,9}$/y
const VALUE = /["'“`{[\d-]|true|false|null/iy
const WORD = /(?:[^,，"{}[\]\n/]|\/(?![/*])){1,200}/y
const NUMBER = /^-?\d+(?:\.\d+)?(?:e[+-]?\d+)?$/i
const ESCAPE = /\\(?:u([\da-f]{4})|u[\da-f]{0,3}$|(.)|$)/gis
/** Behind a value that seems to be over: the rest of the text that it was quoted in. */
const REST_OF_TEXT = /[}\]\s;]*"\s*(?:[}\]]|[,，]\s*")/y

const CLOSING: Record<string, string> = { '"': '"', "'": "'", '`': '`', '“': '”"' }
const ESCAPED: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f' }
const WORDS = new Map([
  ['true', true],
  ['false', false],
  ...['null', 'none', 'undefined', 'nan'].map(word => [word, null] as const),
])

const unescaped = (text: string): string =>
  text.replace(ESCAPE, (whole, code?: string, character?: string) => {
    if (code) return String.fromCharCode(Number.parseInt(code, 16))
    if (!character) return ''
    // Anything else is a path of Windows, a formula or a pattern that should have been escaped.
    return ESCAPED[character] ?? (/["'/\\`]/.test(character) ? character : whole)
  })

/** Reads the object or list that begins here. Without a piece the bracket belongs to prose, or what it opens makes no sense. */
export function readJsonAt(text: string, start: number, options: Options): { piece?: JsonPiece; end: number } {
  return new Reader(text, start, options).read()
}

class Reader {
  /** From the outermost to the one that is being filled. */
  private readonly _open: Container[]
  private _key = ''
  private _isBroken = false
  private _leavesOut = false

  constructor(
    private readonly _text: string,
    private _at: number,
    private readonly _options: Options,
  ) {
    this._open = [_text[_at] === '{' ? {} : []]
  }

  read(): { piece?: JsonPiece; end: number } {
    const [value] = this._open
    this._at++
    if (!this._beginsWell()) return { end: this._at }
    while (this._open.length > 0 && this._open.length <= MAX_DEPTH) {
      this._at = this._after(BETWEEN)
      // Where the fence ends, the model has come to its end too, and has only forgotten a bracket.
      if (this._has(/```/y, this._at)) this._open.length = 0
      else if (this._at >= this._text.length) {
        this._dropHalfItem()
        return { piece: { value: value!, isCut: true }, end: this._at }
      } else if (this._isCloser(this._at)) this._close()
      else if (this._isInList() || this._readKey()) this._readValue()
    }
    const piece = this._isBroken || this._open.length > 0 ? undefined : { value: value!, isCut: this._leavesOut }
    return { piece, end: this._at }
  }

  private _beginsWell(): boolean {
    const { isAlone } = this._options
    const next = this._after(BETWEEN)
    if (next >= this._text.length) return isAlone
    if (this._isInList()) return this._isCloser(next) || this._has(isAlone ? VALUE : /["'“{[]/y, next)
    if (!isAlone && !this._has(/["'“]/y, next)) return false
    return this._beginsMember(next)
  }

  /** A forgotten bracket is closed together with the one around it; one too many closes nothing. */
  private _close(): void {
    const isList = this._text[this._at++] === ']'
    const depth = this._open.findLastIndex(container => Array.isArray(container) === isList)
    const goesOn = depth === 0 && this._open.length > 1 && this._has(/[,}\]]/y, this._after(SPACE))
    if (depth >= 0 && !goesOn) this._open.length = depth
  }

  private _readKey(): boolean {
    const key = this._match(KEY, this._at)
    if (key) {
      this._key = unescaped(key.slice(1).find(name => name !== undefined)!)
      this._at = KEY.lastIndex
    } else if (this._has(HALF_KEY, this._at)) this._at = this._text.length
    else this._skipNonsense()
    return key !== null
  }

  private _readValue(): void {
    this._at = this._after(BLANKS)
    const character = this._text[this._at] ?? ''
    const closing = CLOSING[character]
    if (closing) this._readText(closing)
    else if (character === '{' || character === '[') {
      const value = character === '{' ? {} : []
      this._put(value)
      this._open.push(value)
      this._at++
    } else this._readWord()
  }

  private _readText(closing: string): void {
    const start = ++this._at
    const { length } = this._text
    while (this._at < length && !(closing.includes(this._text[this._at]!) && this._endsText(this._at + 1))) {
      this._at += this._text[this._at] === '\\' ? 2 : 1
    }
    if (this._at < length || this._options.keepsHalfTexts) this._put(unescaped(this._text.slice(start, this._at)))
    this._at++
  }

  private _readWord(): void {
    const word = this._match(WORD, this._at)?.[0].trim()
    if (!word) {
      this._skipNonsense()
      return
    }
    this._at = WORD.lastIndex
    const list = this._open.at(-1)
    if (/^[.…]+$/.test(word)) {
      // After other items it stands for more of them; else it shows a form and is no answer.
      if (Array.isArray(list) && list.length > 0) this._leavesOut = true
      else this._isBroken = true
    } else if (this._at < this._text.length) {
      const known = WORDS.get(word.toLowerCase())
      this._put(known !== undefined ? known : NUMBER.test(word) ? numberOf(word) : word)
    }
  }

  private _skipNonsense(): void {
    this._isBroken = true
    if (!this._isCloser(this._at)) this._at = Math.max(this._at + 1, this._has(WORD, this._at) ? WORD.lastIndex : 0)
  }

  /** Whether a quote ends its text: what follows must be how JSON goes on. */
  private _endsText(after: number): boolean {
    const next = this._after(SPACE, after)
    if (next >= this._text.length || this._has(/\/[/*]/y, next)) return true
    if (this._isCloser(next)) return this._endsContainers(next)
    if (this._has(/[,，]/y, next)) return this._beginsMember(this._after(SPACE, next + 1))
    // A forgotten comma. In a list, another text may also be a quotation within this one.
    const isApart = this._isInList() ? this._text.slice(after, next).includes('\n') : next > after
    return isApart && this._beginsMember(next)
  }

  private _endsContainers(at: number): boolean {
    let left = this._open.length
    let next = at
    for (; left > 0 && this._isCloser(next); left--) next = this._after(SPACE, next + 1)
    if (left === 0) return !this._has(REST_OF_TEXT, next)
    return next >= this._text.length || this._has(/[,，{/]/y, next) || this._has(KEY, next)
  }

  private _beginsMember(at: number): boolean {
    if (at >= this._text.length || this._isCloser(at) || this._has(/\/[/*]/y, at)) return true
    return this._isInList() ? this._has(VALUE, at) : this._has(KEY, at) || this._has(HALF_KEY, at)
  }

  private _put(value: unknown): void {
    const container = this._open.at(-1)!
    if (Array.isArray(container)) container.push(value)
    // To assign "__proto__" would do something else.
    else Object.defineProperty(container, this._key, { value, writable: true, enumerable: true, configurable: true })
  }

  /** The last item of a list that breaks off may lack what matters most. */
  private _dropHalfItem(): void {
    if (!this._options.keepsHalfTexts) this._open.slice(0, -1).find(Array.isArray)?.pop()
  }

  private _isInList(): boolean {
    return Array.isArray(this._open.at(-1))
  }

  private _isCloser(at: number): boolean {
    return this._text[at] === '}' || this._text[at] === ']'
  }

  private _match(pattern: RegExp, at: number): RegExpExecArray | null {
    pattern.lastIndex = at
    return pattern.exec(this._text)
  }

  private _has(pattern: RegExp, at: number): boolean {
    return this._match(pattern, at) !== null
  }

  /** Where a pattern ends that matches everywhere, but not behind the text's end. */
  private _after(pattern: RegExp, at = this._at): number {
    this._match(pattern, Math.min(at, this._text.length))
    return pattern.lastIndex
  }
}
