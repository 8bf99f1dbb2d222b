/** Numbers as lists and notes write them. Formats that only other scripts use are shown in digits. */

export function writtenNumber(value: number, format: string): string {
  // FORMATS is declared further down, which works because it is read only when a number is
  // written, not while the module loads.
  const write = FORMATS[format]
  // A known format may give undefined for a value it has no sign for; then digits stand in. The
  // empty text of "none" and "bullet" must survive, hence ?? and not ||.
  if (write) return write(value) ?? String(value)
  // Formats of one's own are given by their first numbers: "001, 002, 003, ...".
  const zeros = /^0+(?=1)/.exec(format)?.[0].length ?? 0
  // "001" has two zeros before its 1, so the width is 3 and 7 becomes "007". Without such zeros
  // the width is 1 and the digits stay as they are.
  return String(value).padStart(zeros + 1, '0')
}

type Write = (value: number) => string | undefined

/**
 * Beyond the end of the list, or for 0, the lookup gives undefined and the caller falls back to
 * digits.
 */
const oneOf = (signs: string): Write => {
  const list = Array.from(signs)
  return value => list[value - 1]
}

/**
 * Counts on through neighbouring code points, so the bound matters: past it would come unrelated
 * characters.
 */
const signsFrom = (first: string, count: number): Write => {
  const code = first.codePointAt(0)!
  return value => (value >= 1 && value <= count ? String.fromCodePoint(code + value - 1) : undefined)
}

/** After the last letter they are doubled: AA, BB. */
const letters =
  (first: string): Write =>
  value => {
    const code = first.charCodeAt(0)
    // 28 gives the letter at (28 - 1) % 26 = 1, a B, and repeats it ceil(28 / 26) = 2 times: "BB".
    return value > 0 ? String.fromCharCode(code + ((value - 1) % 26)).repeat(Math.ceil(value / 26)) : undefined
  }

/**
 * Must stay in falling order with 900, 400 and the like as entries of their own, since roman()
 * takes the greatest worth first.
 */
const ROMAN: [number, string][] = [
  [1000, 'M'],
  [900, 'CM'],
  [500, 'D'],
  [400, 'CD'],
  [100, 'C'],
  [90, 'XC'],
  [50, 'L'],
  [40, 'XL'],
  [10, 'X'],
  [9, 'IX'],
  [5, 'V'],
  [4, 'IV'],
  [1, 'I'],
]

function roman(value: number): string | undefined {
  if (value < 1 || value > 10_000) return undefined
  let left = value
  // Each step lessens what is left for the next: 1994 gives M, CM, XC, IV.
  return ROMAN.map(([worth, sign]) => {
    const count = Math.floor(left / worth)
    left -= count * worth
    return sign.repeat(count)
  }).join('')
}

/** Up to 9999. */
const counting =
  (digits: string, [ten, hundred, thousand]: string[], isShort: boolean): Write =>
  value => {
    // Zero is answered here because the trimming below would leave nothing of it.
    if (value < 1 || value > 9999) return value === 0 ? digits[0] : undefined
    const places = String(value).padStart(4, '0')
    const units = [thousand, hundred, ten, '']
    // 1005 becomes 一千零零五, and the run of zeros shrinks to one: 一千零五. For 110, 零一百一十零 loses the
    // zeros at both ends.
    const written = Array.from(places, (digit, place) =>
      digit === '0' ? digits[0] : digits[Number(digit)]! + units[place],
    )
      .join('')
      .replace(new RegExp(`${digits[0]}+`, 'g'), digits[0]!)
      .replace(new RegExp(`^${digits[0]}|${digits[0]}$`, 'g'), '')
    // 十二, not 一十二.
    return isShort && value < 20 ? written.replace(digits[1]! + ten, ten!) : written
  }

const digitwise =
  (digits: string): Write =>
  value =>
    String(value).replace(/\d/g, digit => digits[Number(digit)]!)

const CHINESE = counting('零一二三四五六七八九', ['十', '百', '千'], true)
const FORMAL = counting('零壹贰叁肆伍陆柒捌玖', ['拾', '佰', '仟'], false)
const FORMAL_TRADITIONAL = counting('零壹貳參肆伍陸柒捌玖', ['拾', '佰', '仟'], false)
const DIGITS = digitwise('〇一二三四五六七八九')
const CIRCLED = signsFrom('①', 20)

const ordinal: Write = value => {
  // 11, 12 and 13 are sent to "th" although they end in 1, 2 and 3; so are 111 and 212. Endings
  // from 4 to 9 find no entry and get "th" too.
  const last = value % 100 > 10 && value % 100 < 14 ? 0 : value % 10
  return `${value}${['th', 'st', 'nd', 'rd'][last] ?? 'th'}`
}

const FORMATS: Record<string, Write> = {
  none: () => '',
  bullet: () => '',
  decimalZero: value => String(value).padStart(2, '0'),
  decimalFullWidth: digitwise('０１２３４５６７８９'),
  decimalFullWidth2: digitwise('０１２３４５６７８９'),
  decimalEnclosedCircle: CIRCLED,
  decimalEnclosedCircleChinese: CIRCLED,
  decimalEnclosedParen: signsFrom('⑴', 20),
  decimalEnclosedFullstop: signsFrom('⒈', 20),
  numberInDash: value => `- ${value} -`,
  ordinal,
  upperLetter: letters('A'),
  lowerLetter: letters('a'),
  upperRoman: roman,
  lowerRoman: value => roman(value)?.toLowerCase(),
  chineseCounting: CHINESE,
  chineseCountingThousand: CHINESE,
  taiwaneseCounting: CHINESE,
  taiwaneseCountingThousand: CHINESE,
  japaneseCounting: CHINESE,
  chineseLegalSimplified: FORMAL,
  ideographLegalTraditional: FORMAL_TRADITIONAL,
  ideographDigital: DIGITS,
  japaneseDigitalTenThousand: DIGITS,
  taiwaneseDigital: DIGITS,
  ideographTraditional: oneOf('甲乙丙丁戊己庚辛壬癸'),
  ideographZodiac: oneOf('子丑寅卯辰巳午未申酉戌亥'),
  ideographEnclosedCircle: signsFrom('㊀', 10),
}
