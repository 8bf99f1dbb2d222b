/** Letters that their font shows as signs, as forms use them: "R" in Wingdings 2 is a ticked box. */
import { codePoint } from 'dingbat-to-unicode'

const SYMBOL_FONT = /^(symbol|webdings|wingdings( [23])?)$/i
/** Where files put the signs of such a font, so that no other shows letters in their place. */
const PRIVATE = 0xf000

export const tickOf = (isTicked: boolean): string => (isTicked ? '☒' : '☐')

export function symbolText(text: string, font: string | undefined): string {
  if (!font || !SYMBOL_FONT.test(font)) return text
  return text.replace(/[\x21-\xff\uf021-\uf0ff]/g, sign => symbolOf(sign.charCodeAt(0), font) ?? sign)
}

function symbolOf(code: number, font: string): string | undefined {
  const sign = codePoint(font, code > PRIVATE ? code - PRIVATE : code)?.string
  return sign && (COMMON.get(sign) ?? sign)
}

/** Of an element that names a character by its code, and its font. */
export function signOf(char = '', font = ''): string {
  const code = Number.parseInt(char, 16)
  return symbolOf(code, font) ?? (code > 0 ? String.fromCodePoint(code) : '')
}

/** The exact signs are so rare that neither models nor searches know them. */
const COMMON = new Map(
  [
    ['☐', '🞏🞎🞐🗆🔾❑❒□'],
    ['☑', '🗹'],
    ['☒', '🗷🗵⮽'],
    ['✓', '🗸'],
    ['✗', '🗴🗶'],
    ['●', '⚫'],
    ['➢', '⮚'],
    ['←', '🡨'],
    ['→', '🡪'],
    ['↑', '🡩'],
    ['↓', '🡫'],
  ].flatMap(([common = '', rare = '']) => Array.from(rare, sign => [sign, common] as const)),
)

/** Elements that stand for a character. */
export const SIGNS: Record<string, string> = {
  'w:tab': '\t',
  'w:ptab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:noBreakHyphen': '-',
}
