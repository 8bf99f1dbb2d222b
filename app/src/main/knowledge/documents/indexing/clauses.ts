/** The numbers of articles and clauses: which one a passage belongs to, and which one somebody asks for. */

const DIGITS = '〇一二三四五六七八九'
const NUMBER = '[〇○零一二两三四五六七八九十百千\\d０-９]+'
const GAP = '[ \\t\\u3000]*'
const PLACE = '\\d{1,3}(?:\\.\\d{1,3}){1,3}'

/** At the beginning of a line, as laws and contracts have them. "第三条规定的" only speaks of one. */
const BEGINNINGS = new RegExp(
  `^[ \\t\\u3000#*>|【〔-]*(第${GAP}(?:${PLACE}|${NUMBER})${GAP}条(?:之[一二三四五六七八九十]+)?(?![、和及或至的第]|规定的|所列)|(?:article|section|clause) \\d+(?:\\.\\d+)*(?=[\\s.:])|\\d{1,2}(?:\\.[1-9]\\d?){1,3}(?=[ \\t\\u3000]+(?!万元)[^\\d\\s]{2}))`,
  'gim',
)
/** What takes their place in a short contract. */
const CHAPTERS = /^[ \t\u3000#*]*([一二三四五六七八九十]{1,3}、)/gm

const NAMED = new RegExp(
  [
    // "民法典577条" names one too, and "10条建议" doesn't.
    `(?:第\\s*(${NUMBER})|(?:^|(?<=[法典例则定释约同》)]))\\s*(${NUMBER})(?!\\s*条(?:件|例|目|建议|意见|措施|要求)))\\s*条(?:\\s*之\\s*([一二三四五六七八九十]+))?`,
    `(?:§|\\b(?:article|art\\.?|section|clause))\\s*(${PLACE}|\\d+)`,
    `(?:第|条款)\\s*(${PLACE})|(?<![\\d.])(${PLACE})\\s*[条款项]`,
  ].join('|'),
  'gi',
)

export interface Clause {
  /** Where its line begins, and where its number does. */
  lineStart: number
  offset: number
  /** As it is written. */
  number: string
}

export function clausesOf(text: string): Clause[] {
  const clauses = clausesBy(BEGINNINGS, text)
  return clauses.length > 0 ? clauses : clausesBy(CHAPTERS, text)
}

const clausesBy = (beginnings: RegExp, text: string): Clause[] =>
  Array.from(text.matchAll(beginnings), ({ 0: line, 1: number = '', index }) => ({
    lineStart: index,
    offset: index + line.length - number.length,
    number,
  }))

/** Those by which a clause is found: "5.2" and "五、" are asked for as "第5.2条" and "第五条". */
export const wordsOfClause = (number: string): string[] =>
  articleWords(/^[\d一二三四五六七八九十]/.test(number) ? `第${number.replace('、', '')}条` : number)

/**
 * A word for each article that is named, the same for 第一百二十三条, 第123条 and §123, and a second one for its 之一. No
 * text has such words.
 */
export function articleWords(text: string): string[] {
  const named = Array.from(text.normalize('NFKC').matchAll(NAMED), ([, article, unmarked, inserted, ...others]) => {
    const number = article ?? unmarked ?? others.find(Boolean) ?? ''
    const word = `__${number.includes('.') ? number.replaceAll('.', '_') : numberOf(number)}`
    return inserted ? [word, `${word}_of_${numberOf(inserted)}`] : [word]
  })
  return named.flat()
}

function numberOf(number: string): number {
  if (/^\d+$/.test(number)) return Number(number)
  let [sum, digit] = [0, 0]
  for (const sign of number.replace(/[零○]/g, '').replaceAll('两', '二')) {
    const unit = { 十: 10, 百: 100, 千: 1000 }[sign]
    if (unit) {
      sum += (digit || 1) * unit
      digit = 0
    } else digit = digit * 10 + (/\d/.test(sign) ? Number(sign) : DIGITS.indexOf(sign))
  }
  return sum + digit
}
