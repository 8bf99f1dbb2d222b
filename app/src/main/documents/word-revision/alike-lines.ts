/**
 * Which line of a Word file a new one looks like. Nobody has said that, so it is the nearest one that says something of the
 * same sort in the same form: a place to sign looks like others, a question like questions, and a sentence like sentences.
 */
import type { Piece } from '../revision/body'
import { inUsualSigns, type Line, labelOf, numberOf } from '../revision/lines'
import { kindOf } from '../revision/list-places'
import { isNext } from '../revision/sections'
import { lookOf, nameBefore } from './new-paragraph'

const LONGEST_TITLE = 30
const LONGEST_LABEL = 16

export const isCounted = (line: Line): boolean => line.level > 0 || kindOf(line) !== ''

/** Also what people count themselves: "A. …", "(b) …", "表3 …" and "Day 3 …". */
export const formOf = (line: Line): string =>
  kindOf(line) ||
  (/^\s*(?:[(（]?[a-z][.．、)）]|\p{L}{1,8}\s?\d+(?=\s))/iu.exec(line.text)?.[0].replace(/\d+|^\W?\w(?=\W)/, '#') ?? '')

const isSentence = ({ text }: Line): boolean => /[。！？；.!?;]$/.test(text.trim())
/** Of a line that is set with tabs: "甲方签字：⇥乙方签字：". */
const firstFieldOf = ({ text }: Line): string => text.trim().split('\t')[0]!.trim()

function sortOf(line: Line): 'sign' | 'label' | 'text' {
  const field = firstFieldOf(line)
  if (!/[\p{L}\p{N}]/u.test(line.text)) return 'sign'
  return /[：:]$/.test(field) && field.length <= LONGEST_LABEL && !isCounted(line) ? 'label' : 'text'
}

/** Of a heading: "#" or "#.#". */
const countOf = ({ number = '', text, level }: Line): string =>
  level > 0
    ? labelOf({ text: number + text, level })
        .replace(/\d+/g, '#')
        .trim()
    : ''

/** `near` begins with the nearest piece. `isText` is known of what stands below a new title, for one. */
export function likeFor(line: Line, near: readonly Piece[], isText: boolean): Piece | undefined {
  const isLike = ({ lines: [other], source }: Piece) =>
    other !== undefined && !other.cells && !other.isFixed && other.text.trim() !== '' && /<w:r\b/.test(source)
  const all = near.filter(isLike)
  const twin = all.find(({ lines: [other] }) => firstFieldOf(other!) === firstFieldOf(line))
  if (twin) return twin
  // Models begin with any level of heading, but "5 …" is a chapter like "4 …", and no part like "3.1 …".
  const sameCount = countOf(line) && all.find(({ lines: [other] }) => countOf(other!) === countOf(line))
  if (sameCount) return sameCount
  const likes = ofSameSort(line, all)
  const sameLevel = likes.filter(({ lines: [other] }) => other!.level === line.level)
  const sameForm = sameLevel.filter(({ lines: [other] }) => formOf(other!) === formOf(line))
  // "Right: …" looks like others of that name, not like "Wrong: …", and "议案四：…" like "议案三：…".
  const nameOf = ({ text }: Line) => nameBefore(text)?.replace(/[\d一二三四五六七八九十]+/g, '#')
  const name = nameOf(line)
  const sameName = name && sameForm.find(({ lines: [other] }) => nameOf(other!) === name)
  if (sameName) return sameName
  if ((isText || isSentence(line)) && !isCounted(line)) {
    const running = sameForm.filter(isRunningText)
    // A short line may be the title of a part.
    const text = running.find(({ lines: [other] }) => isSentence(other!) || !isSentence(line)) ?? running[0]
    if (text) return text
    // Where there is nothing but a title, a sentence doesn't look like that.
    if (isSentence(line) && !likes.some(isRunningText)) return undefined
  }
  const isPlain = ({ lines: [other] }: Piece) => other!.number === undefined
  return (
    sameForm[0] ??
    headLike(line, likes) ??
    sameLevel.find(isPlain) ??
    (isCounted(line) ? undefined : all.find(isPlain)) ??
    sameLevel[0] ??
    (line.level > 0 ? titleLike(likes, all) : undefined)
  )
}

/** What is set with tabs needs their places. */
function ofSameSort(line: Line, all: readonly Piece[]): Piece[] {
  const tabsIn = ({ text }: Line) => text.trim().split('\t').length
  const likenessOf = ({ lines: [other] }: Piece) =>
    (sortOf(other!) === sortOf(line) ? 4 : 0) +
    (tabsIn(other!) > 1 === tabsIn(line) > 1 ? 2 : 0) +
    (tabsIn(other!) === tabsIn(line) ? 1 : 0)
  const most = Math.max(...all.map(likenessOf))
  return all.filter(piece => likenessOf(piece) === most)
}

/** Whoever writes without marks still numbers a chapter like the others, if in other signs. A sentence heads none. */
function headLike(line: Line, likes: readonly Piece[]): Piece | undefined {
  const form = formOf(line)
  if (!/^[第（]|[.、]/.test(kindOf(line)) || /[。；;]$/.test(line.text.trim())) return undefined
  const isNextOf = ({ lines: [other] }: Piece) => isNext(inUsualSigns(numberOf(other!)), inUsualSigns(numberOf(line)))
  return likes.find(({ lines: [other] }) => formOf(other!) === form) ?? likes.find(isNextOf)
}

/** Models begin with any level of heading, and many documents have only titles that were set by hand. */
const titleLike = (likes: readonly Piece[], all: readonly Piece[]): Piece | undefined =>
  likes.find(({ lines: [other] }) => other!.level > 0) ?? titleByHand(all)

/** Names of pictures and signatures aren't. */
const isRunningText = ({ source }: Piece): boolean => !/<w:jc w:val="(?:center|right|end)"/.test(source)

/** The nearest short line that doesn't look like most others. One in the middle names the whole document. */
function titleByHand(near: readonly Piece[]): Piece | undefined {
  const text = near.map(piece => ({ piece, look: lookOf(piece.source) }))
  const counts = Map.groupBy(text, ({ look }) => look)
  const isUsual = (look: string) => 2 * counts.get(look)!.length > text.length
  const isShort = (line: Line) => line.text.length <= LONGEST_TITLE && !isSentence(line)
  const titles = text.filter(({ piece, look }) => isShort(piece.lines[0]!) && !isUsual(look)).map(({ piece }) => piece)
  return titles.find(isRunningText) ?? titles[0]
}

/** An annex is named like a chapter, or like the document itself where that has none. */
export function titleIn(near: readonly Piece[], pieces: readonly Piece[]): Piece | undefined {
  const isText = ({ lines: [line] }: Piece) =>
    line !== undefined && !line.cells && !line.isFixed && line.text.trim() !== ''
  const levelOf = ({ lines: [line] }: Piece) => line!.level
  const titles = near.filter(piece => isText(piece) && levelOf(piece) > 0)
  return titles.toSorted((one, other) => levelOf(one) - levelOf(other))[0] ?? pieces.find(isText)
}
