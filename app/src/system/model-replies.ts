/**
 * What a model wrote, as values and texts. Asked for one JSON object, models think aloud, add prose, fences and second
 * thoughts, and stop in the middle of it when they reach their limit.
 */
import { isRecord } from '../shared/json'
import { exactJson } from './exact-json'
import { type JsonObject, type JsonPiece, readJsonAt } from './lenient-json'
import { trimmed } from './util'

export type { JsonObject } from './lenient-json'

export const UNFINISHED_REPLY = '模型没有写完回答（可能因输出过长或触发内容限制），请把要求拆小后重试'

export interface ObjectReply {
  /** Nothing where there is none, nor where it breaks off. */
  object: JsonObject | null
  /** Of an object that breaks off, what was complete. */
  cut: JsonObject | null
}

type IsMeant = (object: JsonObject) => boolean

/**
 * Models draft, correct themselves and add examples. Of several objects the last one counts, or the last that is what was
 * asked for.
 */
export function readObject(reply: string | null | undefined, which: 'last' | IsMeant): ObjectReply {
  const [first, ...others] = readPieces(reply)
  const isAlike = ({ fence }: Piece) => which !== 'last' || fence === first?.fence
  const pieces = first ? [first, ...others.filter(isAlike)] : []
  const objects = pieces.flatMap(({ value, isCut }) => {
    const all = [value].flat().filter(isRecord)
    return (isCut && all.length === 0 ? [{}] : all).map(object => ({ object, isCut }))
  })
  const isMeant = ({ object, isCut }: (typeof objects)[0]) =>
    which === 'last' || which(object) || (isCut && Object.keys(object).length > 0)
  const { object = null, isCut = false } = objects.findLast(isMeant) ?? objects[0] ?? {}
  return isCut ? { object: null, cut: object } : { object, cut: null }
}

interface Piece extends JsonPiece {
  /** Which fence holds it; 0 for none. */
  fence: number
  /** Only a comma or blanks stand between the piece before and this one. */
  follows: boolean
}

/** The objects and lists of a reply; those in fences, where there are any. Empty where it holds no JSON. */
export function readPieces(reply: string | null | undefined): Piece[] {
  const text = withoutThoughts(reply ?? '').trim()
  const whole = /^[{[]/.test(text) && exactJson(text)
  if (whole) return [{ value: whole as JsonPiece['value'], isCut: false, fence: 0, follows: false }]
  const pieces: Piece[] = []
  const marks = /```([\w+-]*)|[{[]/g
  let section: Section = { number: 0, begin: 0, isFenced: false, isCode: false }
  let lastEnd = 0
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    if (mark[0].startsWith('`')) {
      section = sectionAfter(section, marks.lastIndex, mark[1])
      continue
    }
    const { number, begin, isFenced, isCode } = section
    const isAlone = mark.index - begin < 100 && text.slice(begin, mark.index).trim() === ''
    const { piece, end } = readJsonAt(text, mark.index, { isAlone })
    marks.lastIndex = end
    if (!piece || (isCode && !isAlone) || (!isFenced && isNote(piece))) continue
    const follows = pieces.length > 0 && /^[\s,，]*$/.test(text.slice(lastEnd, mark.index))
    pieces.push({ ...piece, fence: isFenced ? number : 0, follows })
    lastEnd = end
  }
  const fenced = pieces.filter(({ fence }) => fence > 0)
  return fenced.length > 0 ? fenced : pieces
}

/** What lies between two marks of fences, in one or beside them. */
interface Section {
  number: number
  begin: number
  isFenced: boolean
  isCode: boolean
}

function sectionAfter({ number, isFenced }: Section, begin: number, language = ''): Section {
  const isCode = !isFenced && !/^(?:json.*)?$/i.test(language)
  return { number: number + 1, begin, isFenced: !isFenced, isCode }
}

/** [1] marks a source. */
const isNote = ({ value }: JsonPiece): boolean => Array.isArray(value) && typeof value[0] === 'number'

/** What a whole reply says in JSON. Objects that follow each other, as on lines of their own, are a list. */
export function readValue(reply: string): { value: unknown; isCut: boolean } | undefined {
  const pieces = readPieces(reply)
  const last = pieces.slice(pieces.findLastIndex(({ follows }) => !follows))
  const isCut = last.some(piece => piece.isCut)
  if (last[0]) return { value: last.length > 1 ? last.map(({ value }) => value) : last[0].value, isCut }
  const value = exactJson(withoutThoughts(reply).replace(/^\s*```(?:json)?|```\s*$/gi, ''))
  return value === undefined ? undefined : { value, isCut }
}

/** The arguments of a call. A text that breaks off in them counts as far as it has come. */
export function readArguments(text: string): ObjectReply {
  const whole = exactJson(text)
  if (isRecord(whole)) return { object: whole, cut: null }
  // Some models write the object as a text.
  if (typeof whole === 'string' && whole !== text) return readArguments(whole)
  const begin = text.indexOf('{')
  const { piece } = begin < 0 ? {} : readJsonAt(text, begin, { isAlone: true, keepsHalfTexts: true })
  if (!isRecord(piece?.value)) return { object: null, cut: null }
  return piece.isCut ? { object: null, cut: piece.value } : { object: piece.value, cut: null }
}

/** Some templates open the thoughts before the reply begins. Thoughts that never end have no answer behind them. */
export function withoutThoughts(text: string): string {
  const isOpened = /^\s*<think(?:ing)?>/.test(text)
  const { 0: mark = '', index = 0 } = /<\/think(?:ing)?>/.exec(text) ?? {}
  if (isOpened && !mark) return ''
  // Elsewhere somebody speaks of the mark.
  const isEnd = isOpened || (mark && !/^\s*[{[`]/.test(text) && !/<think/.test(text.slice(0, index)))
  return isEnd ? text.slice(index + mark.length).trimStart() : text
}

/** What stands where a text was asked for, as people can read it: a list in lines, an object as its members. */
export function inWords(value: unknown): string {
  if (Array.isArray(value)) return textsIn(value).join('\n')
  if (!isRecord(value)) return trimmed(value)
  const members = Object.entries(value).flatMap(([name, part]) => {
    const words = Array.isArray(part) ? textsIn(part).join('、') : inWords(part)
    return words ? { name, words } : []
  })
  if (members.length === 1) return members[0]!.words
  const isLong = members.some(({ words }) => words.includes('\n'))
  return members.map(({ name, words }) => `${name}：${words}`).join(isLong ? '\n' : '；')
}

const PLACE = /^(?:第|步骤|任务|子任务|step|task|[at#])?[\s_-]*(\d+|[一二三四五六七八九十])\s*(?:步|项|个任务|号)?$/i

/** The item of a list that is meant by its place: 1, "步骤1", "第二步". */
export function itemAtPlace<Item>(items: readonly Item[], said: unknown): Item | undefined {
  const [, place = ''] = PLACE.exec(inWords(said)) ?? []
  return items[(Number(place) || '一二三四五六七八九十'.indexOf(place || '-') + 1) - 1]
}

/** What models write where a list has no item. In doubt it is one. */
const NOTHING = /^(?:|无|暂无|没有|none|null|n\/a|-)[。.]?$/i

/** The texts of a list that say something. A single value stands for a list of one. */
export const textsIn = (value: unknown): string[] =>
  [value]
    .flat()
    .map(inWords)
    .filter(text => !NOTHING.test(text))
