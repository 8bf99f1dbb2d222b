/** The numbers of articles and clauses: which one a passage belongs to, and which one somebody asks for. */

const DIGITS = '〇一二三四五六七八九'
const NUMBER = '[〇零一二两三四五六七八九十百千\\d]+'

/** At the beginning of a line, as laws and contracts have them. */
const BEGINNINGS = new RegExp(
  `^[ \\t\\u3000#*]*(第${NUMBER}条(?:之[一二三四五六七八九十]+)?|\\d{1,2}(?:\\.[1-9]\\d?){1,3}(?=[ \\t\\u3000]+(?!万元)[^\\d\\s]{2}))`,
  'gm',
)
const NAMED = new RegExp(`第\\s*(${NUMBER})\\s*条|§\\s*(\\d+)|\\b(?:article|art\\.)\\s*(\\d+)`, 'gi')

export interface Clause {
  /** Where its line begins, and where its number does. */
  lineStart: number
  offset: number
  /** As it is written. */
  number: string
}

export const clausesOf = (text: string): Clause[] =>
  Array.from(text.matchAll(BEGINNINGS), ({ 0: line, 1: number = '', index }) => ({
    lineStart: index,
    offset: index + line.length - number.length,
    number,
  }))

/** A word for each article that is named, the same for 第一百二十三条, 第123条 and §123. No text has such words. */
export const articleWords = (text: string): string[] =>
  Array.from(text.matchAll(NAMED), ([, chinese, sign, english]) => `__${numberOf(chinese ?? sign ?? english ?? '')}`)

function numberOf(number: string): number {
  if (/^\d+$/.test(number)) return Number(number)
  let [sum, digit] = [0, 0]
  for (const sign of number.replaceAll('零', '').replaceAll('两', '二')) {
    const unit = { 十: 10, 百: 100, 千: 1000 }[sign]
    if (unit) {
      sum += (digit || 1) * unit
      digit = 0
    } else digit = digit * 10 + (/\d/.test(sign) ? Number(sign) : DIGITS.indexOf(sign))
  }
  return sum + digit
}
