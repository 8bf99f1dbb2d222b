/**
 * Which stars of a text are Markdown's emphasis. In quotations, price lists and formulas they are content: a cable is
 * named "YJV-3*25+2*16", and a volume is "长*宽*高". In doubt a star stays: one too many is seen, a lost one isn't.
 */
import { type Look, looksInText, withSigns } from './markup'

/** A piece of text with one look. Colours are six digits. */
export interface Run extends Look {
  text: string
  bold?: boolean
  italics?: true
  isStruck?: true
  color?: string
}

interface Stars {
  at: number
  length: number
  /** Where the next ones of this length stand in the list. */
  next?: number
}

/** Code between backticks is passed over, and so is an escaped star. */
const STARS = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|\\\*|\*+/g
/** What a factor can end with, units and brackets too, and what the next one begins with. */
const FACTOR_ENDS = /[A-Za-z0-9)）\]】%％‰℃°²³㎡″′]$/
const FACTOR_BEGINS = /^[\p{L}\p{N}(（[【《“‘「$￥¥√]/u
const EXPONENT_BEGINS = /^[A-Za-z0-9(-]/
const LETTER_ENDS = /[\p{L}\p{N}》”’」]$/u
const PAUSE_BEGINS = /^[\s.,，。、；;：:！!？?）)】\]》”’|]/
const PAUSE_ENDS = /[\s、，,；;（(【[《“‘|]$/
/** Names are hidden behind stars: "王**与李**". */
const SURNAME_ENDS =
  /[王李张刘陈杨黄赵吴周徐孙马朱胡郭何林罗郑梁谢宋唐许邓冯韩曹曾彭萧蔡潘田董袁余叶蒋杜苏魏吕丁沈任姚卢傅钟姜崔谭陆汪范石廖贾韦付邹熊孟秦邱江尹薛闫段雷侯龙史陶黎贺顾毛郝龚邵万钱严武戴莫孔向汤]$/
/** Forms explain their stars: "*号代表必填项，带*的…", "*为必填，无*为选填". */
const EXPLAINED = /^(?:号|表示|为[必选]).*[，,；;、。]/

/** Answers the runs of a line. `base` is what they have in common. */
export function emphasisRuns(text: string, base: Omit<Run, 'text'> = {}): Run[] {
  const piecesOf = looksInText()
  return starredRuns(withSigns(text), base).flatMap(run => piecesOf(run.text).map(piece => ({ ...run, ...piece })))
}

function starredRuns(text: string, base: Omit<Run, 'text'> = {}): Run[] {
  const found = starsOf(text)
  const runs: Run[] = []
  let done = 0
  for (let index = 0; index < found.length; index++) {
    const opening = found[index]!
    const closing = found[opening.next ?? -1]
    if (!closing || !isEmphasis(text, opening, closing)) continue
    const inner = text.slice(opening.at + opening.length, closing.at)
    const bold = opening.length > 1 || base.bold
    const italics = opening.length !== 2 || base.italics
    runs.push(...plain(text.slice(done, opening.at), base))
    runs.push(...starredRuns(inner, { ...base, ...(bold && { bold }), ...(italics && { italics }) }))
    done = closing.at + closing.length
    index = opening.next!
  }
  return [...runs, ...plain(text.slice(done), base)]
}

export const withoutEmphasis = (text: string): string =>
  text.includes('*')
    ? starredRuns(text)
        .map(({ text: words, isStruck }) => (isStruck ? `~~${words}~~` : words))
        .join('')
    : text

function starsOf(text: string): Stars[] {
  if (!text.includes('*')) return []
  const found = [...text.matchAll(STARS)]
    .filter(([match]) => match.startsWith('*'))
    .map(({ 0: { length }, index }): Stars => ({ at: index, length }))
  const nextOf = new Map<number, number>()
  for (let index = found.length - 1; index >= 0; index--) {
    const stars = found[index]!
    // More than three hide something, as in "138****1234".
    if (stars.length > 3) continue
    stars.next = nextOf.get(stars.length)
    nextOf.set(stars.length, index)
  }
  return found
}

function isEmphasis(text: string, opening: Stars, closing: Stars): boolean {
  const before = text.slice(0, opening.at).slice(-3)
  const inner = text.slice(opening.at + opening.length, closing.at)
  const behind = text.slice(closing.at + closing.length).slice(0, 3)
  if (SURNAME_ENDS.test(before) && SURNAME_ENDS.test(inner)) return false
  if (EXPLAINED.test(inner)) return false
  return opening.length > 1 ? isBold(before, inner, behind) : isItalic(before, inner, behind)
}

/** Marks of a footnote stand behind a word, "含税**，不含运费**", and powers between factors, "x**2+y ** 2". */
const isBold = (before: string, inner: string, behind: string): boolean =>
  !(LETTER_ENDS.test(before) && PAUSE_BEGINS.test(inner)) && !(isPower(before, inner) && isPower(inner, behind))

const isPower = (before: string, behind: string): boolean =>
  /\s$/.test(before) === /^\s/.test(behind) &&
  FACTOR_ENDS.test(before.trimEnd()) &&
  EXPONENT_BEGINS.test(behind.trimStart())

/** Nor does anybody emphasise from one pause to the next: "*.doc、*.docx". */
const isItalic = (before: string, inner: string, behind: string): boolean =>
  !PAUSE_BEGINS.test(inner) &&
  !PAUSE_ENDS.test(inner) &&
  !FACTOR_ENDS.test(before) &&
  !/\d\s+$/.test(before) &&
  !(FACTOR_ENDS.test(inner) && /^[A-Za-z0-9(]/.test(behind)) &&
  !(LETTER_ENDS.test(before) && FACTOR_BEGINS.test(behind))

/** What a clause no longer says. Some write ranges with two waves: "1~~3天，5~~7天". */
const STRUCK = /(?<![~\d])~~(?=[^\s~])([^~]*[^\s~])~~(?!~)/

/** `\*` is how Markdown writes a star; in a path it is a folder's separator. */
const plain = (text: string, base: Omit<Run, 'text'>): Run[] =>
  text
    .replace(/\\\*(?<!(?:[A-Za-z]:|\\)[^\s*]*\\\*)/g, '*')
    .split(STRUCK)
    // What the pattern has matched stands at the odd places.
    .flatMap((piece, index) => (piece ? [{ text: piece, ...base, ...(index % 2 > 0 && { isStruck: true }) }] : []))
