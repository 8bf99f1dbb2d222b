/**
 * JSON whose numbers keep their digits. JavaScript's own hold 15 or 16 of them, and the number of a bill has more. Such a
 * number is the text of its digits here, and goes out bare again where its receiver wants a number.
 */

/** A whole number that JavaScript can't hold stays as its digits. */
export const numberOf = (source: string): number | string =>
  /^-?\d+$/.test(source) && !Number.isSafeInteger(Number(source)) ? source : Number(source)

/** As `JSON.parse`, but long whole numbers keep their digits. The Node of an agent's script may be too old to tell them. */
export const parseExactly = (text: string): unknown =>
  /\d{16}/.test(text)
    ? JSON.parse(text, (_key, value, context) =>
        typeof value === 'number' ? numberOf(context?.source ?? String(value)) : value,
      )
    : JSON.parse(text)

/** Nothing for a text that is no JSON. */
export function exactJson(text: string): unknown {
  try {
    return parseExactly(text)
  } catch {
    return undefined
  }
}

/** For `JSON.stringify`: what is written as these digits, without quotes. */
export const bareNumber = (digits: string): unknown => JSON.rawJSON(digits)

/** A value as JSON in which those long numbers stand bare that did so in the text that it was read from. */
export const jsonLike = (source: string, value: unknown): string =>
  JSON.stringify(value, (_key, member) =>
    typeof member === 'string' && /^-?\d{16,}$/.test(member) && new RegExp(`[:[,]\\s*${member}\\s*[\\],}]`).test(source)
      ? bareNumber(member)
      : member,
  )

const ESCAPED = /\\(?:u([\da-f]{4})|.)/gis

/** .NET writes every character beyond ASCII as six, and models and people then read "\u7F16". Other texts stay. */
export const readableJson = (text: string, isCutOff = false): string =>
  text.includes('\\u') && (isCutOff ? /^\s*(\[\s*)?\{\s*"/.test(text) : typeof exactJson(text) === 'object')
    ? text.replace(ESCAPED, (whole, code?: string) => {
        const character = code ? String.fromCharCode(Number.parseInt(code, 16)) : ''
        return /[^\u0000-\u001f"\\]/.test(character) ? character : whole
      })
    : text

const LONGEST_AMOUNT = 100
const MONEY = String.raw`(?:人民币|RMB|CNY|USD|EUR|GBP|US(?=[$]))?\s*[￥¥$€£]?\s*`
const AMOUNT = new RegExp(
  String.raw`^([+-]?)${MONEY}([+-]?)(\d+|\d{1,3}(?:,\d{3})+)?(\.\d+-?)?(?:e([+-]\d{1,3}))?\s*(?:元整?|USD|EUR|GBP|dollars|euros|pounds)?$`,
  'i',
)

/** People who type Chinese also type "１，２００", and typeset texts have a minus of their own. */
const halfWidth = (text: string): string =>
  text.replace(/[！-～]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0)).replace('\u2212', '-')

/**
 * The number that a text stands for, as JSON writes it: "1250.10" for "￥1,250.10". Nothing for any other text. "12E3" is a
 * room, but "1.2e+21" can only be a number.
 */
export function digitsIn(text: string): string | undefined {
  const amount = halfWidth(text.trim())
  // The pattern takes its time over a long run of blanks.
  if (amount.length > LONGEST_AMOUNT) return undefined
  const [, sign, innerSign, whole = '', decimals = '', exponent] = AMOUNT.exec(amount) ?? []
  if (sign === undefined || !(whole || decimals)) return undefined
  // Ledgers write a credit as "1,250.00-".
  const signs = [sign, innerSign, decimals.endsWith('-') ? '-' : ''].filter(Boolean)
  if (signs.length > 1) return undefined
  const digits = whole.replaceAll(',', '').replace(/^0+(?=\d)/, '') || '0'
  return `${signs[0] === '-' ? '-' : ''}${digits}${decimals.replace('-', '')}${exponent ? `e${exponent}` : ''}`
}

const significant = (number: string): string =>
  number
    .replace(/e.*|\D/gi, '')
    .replace(/^0+/, '')
    .replace(/(?<!0)0+$/, '')

/** The number that a text stands for, or its digits where JavaScript would lose some. */
export function numberIn(text: string): number | string | undefined {
  const digits = digitsIn(text)
  if (digits === undefined) return undefined
  return significant(String(Number(digits))) === significant(digits) ? Number(digits) : digits
}
