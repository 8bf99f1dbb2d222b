/**
 * The lists in which new lines of a Word file are counted. An item that its author calls the first begins a list of its
 * own: in the one of its neighbours it would count on from them, and they from it.
 */
import type { ListPlace } from '../word-file/blocks'
import type { Piece } from './body'
import { type Line, numberOf, shapeOf } from './lines'

/** Makes a list that looks like another one and begins at 1. Answers its id. */
export type NewList = (like: ListPlace) => string

const FIRST = /^\D*1\D*$/
/** What has text below it. */
export const isTitle = (kind: string): boolean => /^第|、$/.test(kind)

/** How a line is counted: "第#章" for "第五章", "(a)" for "(c)", "•" for an item without a count, and nothing for most lines. */
export const kindOf = (line: Line): string =>
  numberOf(line).replace(/\d+/g, '#') || shapeOf(line.number ?? '') || (line.number ? '•' : '')

export class ListPlaces {
  private readonly _before: (ListPlace | undefined)[]
  private readonly _behind: (ListPlace | undefined)[]
  /** By the lists that they look like. */
  private readonly _made = new Map<string, string>()
  private _last: { line: Line; place: ListPlace } | undefined

  /** For new lines that stand behind `behind`, or at the beginning. */
  constructor(
    pieces: readonly Piece[],
    behind: Piece | undefined,
    private readonly _lines: readonly Line[],
    private readonly _newList: NewList,
  ) {
    const at = behind ? pieces.indexOf(behind) + 1 : 0
    const places = pieces.flatMap(({ lines: [line] }) => (line ? [line.list] : []))
    const count = pieces.slice(0, at).filter(({ lines }) => lines.length > 0).length
    this._before = places.slice(0, count)
    this._behind = places.slice(count)
  }

  /** Of a new line that looks like one in that place. */
  placeOf(line: Line, like: ListPlace): ListPlace {
    const number = numberOf(line)
    const last = this._last
    // Some write "1." before each item.
    const goesOn =
      last !== undefined && this._lines[this._lines.indexOf(line) - 1] === last.line && numberOf(last.line) === number
    if (FIRST.test(number) && !goesOn && !this._beginsBy(line, like)) this._made.set(like.id, this._newList(like))
    const place = { id: this._made.get(like.id) ?? like.id, depth: like.depth }
    this._before.push(place)
    this._last = { line, place }
    return place
  }

  /** Whether it is the first one there without a new list, and moves none but those that go on with it. */
  private _beginsBy(line: Line, { id: own, depth }: ListPlace): boolean {
    const id = this._made.get(own) ?? own
    const isBeside = (place: ListPlace | undefined) => place?.id === id && place.depth <= depth
    const above = this._before.findLast(isBeside)
    if (above && above.depth === depth) return false
    const next = this._behind.findIndex(isBeside)
    if (next < 0 || this._behind[next]!.depth < depth) return true
    const kind = kindOf(line)
    const isOneList =
      isTitle(kind) || this._lines.slice(this._lines.indexOf(line)).every(other => kindOf(other) === kind)
    return next === 0 && isOneList
  }
}
