/**
 * A number as its cell shows it: with zeros before and behind it, a unit, a percentage, and thousands beside these. The
 * format's rounding isn't followed, because whoever calculates with a number needs all of it.
 */

/** Further digits are noise of the binary numbers in which programs calculate. */
const DIGITS = 15

export function plainNumber(value: string | number): string {
  // Longer ones than a program can calculate with are written as they stand.
  if (typeof value === 'string' && /^-?\d+$/.test(value)) return value
  const number = Number(value)
  return Number.isFinite(number) ? String(Number(number.toPrecision(DIGITS))) : String(value)
}

interface Section {
  before: string
  after: string
  /** Whether it shows the number at all, and not a word for it. */
  hasNumber: boolean
  /** Of the whole part, at least. */
  digits: number
  decimals: number
  hasGroups: boolean
  /** Of ten, by which the number is multiplied. */
  power: number
  /** Where signs stand among the digits, as in a telephone number, counted from the right. */
  inner: { place: number; sign: string }[]
}

/** Ways to write a number that say nothing more. */
const FRACTION_OR_POWER = /[0#?]E[+-]|[0#?]\/[0#?\d]/i

const sections = new Map<string, Section>()

export function formattedNumber(value: string | number, format: string): string {
  const plain = plainNumber(value)
  const part = partFor(format, Number(value))
  if (/e/.test(plain) || FRACTION_OR_POWER.test(part)) return plain
  if (!sections.has(part)) sections.set(part, sectionOf(part))
  const section = sections.get(part)!
  const { before, after, hasNumber, digits, power, inner } = section
  if (!hasNumber) return /\p{L}/u.test(before) ? before : plain
  const [whole = '', rest = ''] = shifted(plain.replace('-', ''), power).split('.')
  // A result of 0.50 says how exactly it was measured.
  const decimals = rest.padEnd(section.decimals, '0')
  const isBare = !(before + after).trim() && digits < 2 && !power && !inner.length
  if (isBare) return decimals ? `${plain.split('.')[0]}.${decimals}` : plain
  const shown = withInner(whole.padStart(digits, '0'), section) + (decimals && `.${decimals}`)
  return `${plain.startsWith('-') ? '-' : ''}${before.trimStart()}${shown}${after.trimEnd()}`
}

interface Part {
  text: string
  condition?: (value: number) => boolean
}

const parts = new Map<string, Part[]>()

/** A format may have parts for positive numbers, negative ones and zero, or with conditions of their own. */
export function partFor(format: string, value: number): string {
  if (!parts.has(format)) parts.set(format, partsOf(format))
  const all = parts.get(format)!
  const fitting = all.some(({ condition }) => condition)
    ? all.find(({ condition }) => !condition || condition(value))
    : ((value < 0 ? all[1] : value === 0 ? all[2] : undefined) ?? all[0])
  return fitting?.text ?? ''
}

function partsOf(format: string): Part[] {
  const texts = format.match(/(?:"[^"]*"|[\\!_*].|\[[^[\]]*\]|[^;])+/g) ?? []
  return texts
    .filter(text => !text.includes('@'))
    .map(text => {
      const [, sign = '', limit] = /\[([<>=]+)(-?[\d.]+)\]/.exec(text) ?? []
      return { text, condition: limit === undefined ? undefined : conditionOf(sign, Number(limit)) }
    })
}

function sectionOf(text: string): Section {
  const section: Section = {
    before: '',
    after: '',
    hasNumber: false,
    digits: 0,
    decimals: 0,
    hasGroups: false,
    power: 0,
    inner: [],
  }
  const tokens = text.replace(GENERAL, '0').match(/"[^"]*"|[\\!_*].|\[[^\]]*\]|./gsu) ?? []
  const [first, last] = [tokens.findIndex(isPlace), tokens.findLastIndex(isPlace)]
  section.hasNumber = first >= 0
  let hasPoint = false
  let places = 0
  for (const [index, token] of tokens.entries()) {
    if (isPlace(token)) {
      places++
      if (token === '0') section[hasPoint ? 'decimals' : 'digits']++
    } else if (token === '.') hasPoint = true
    else if (token === ',' && index < last) section.hasGroups = true
    else if (token === ',') section.power -= 3
    else {
      if (token === '%') section.power += 2
      const sign = signOf(token)
      if (index < first || first < 0) section.before += sign
      else if (index > last) section.after += sign
      else if (sign) section.inner.push({ place: places, sign })
    }
  }
  if (section.before.includes('(')) section.after = section.after.replace(')', '')
  section.before = section.before.replace(MINUS, '')
  return asDecimals({ ...section, inner: section.inner.map(({ place, sign }) => ({ place: places - place, sign })) })
}

/** Also what stands for one: it is written before the number. In "HT-0007" it belongs to the letters. */
const MINUS = /(?<![\p{L}\p{N}])[-+(△▲]/gu
const GENERAL = /General|G\/通用格式/gi
const isPlace = (token: string): boolean => /^[0#?]$/.test(token)

/** `0!.0,` is the usual way to show 万: what looks like a point is a sign among the digits. */
function asDecimals(section: Section): Section {
  const [point, ...others] = section.inner
  if (point?.sign !== '.' || others.length || section.decimals) return section
  return {
    ...section,
    inner: [],
    digits: Math.max(section.digits - point.place, 1),
    power: section.power - point.place,
  }
}

function conditionOf(sign: string, limit: number): (value: number) => boolean {
  if (sign === '=') return value => value === limit
  if (sign === '<>') return value => value !== limit
  const isEqual = sign.includes('=')
  return value => (isEqual && value === limit) || (sign.startsWith('<') ? value < limit : value > limit)
}

/** The text that it adds. */
function signOf(token: string): string {
  if (/^[_*]/.test(token)) return ''
  if (token.startsWith('[')) return /^\[\$([^\]-]*)/.exec(token)?.[1] ?? ''
  return token.startsWith('"') ? token.slice(1, -1) : token.replace(/^[\\!]/s, '')
}

/** Moves the point, so that no digit is touched. */
function shifted(number: string, power: number): string {
  if (!power) return number
  const [whole = '', rest = ''] = number.split('.')
  const digits = whole.padStart(1 - power, '0') + rest.padEnd(power, '0')
  const point = whole.padStart(1 - power, '0').length + power
  const moved = `${digits.slice(0, point).replace(/^0+(?=\d)/, '')}.${digits.slice(point)}`
  return moved.replace(/(?<!0)0+$/, '').replace(/\.$/, '')
}

function withInner(whole: string, { hasGroups, inner }: Section): string {
  if (hasGroups) {
    const first = whole.length % 3
    return [whole.slice(0, first), ...(whole.slice(first).match(/.../g) ?? [])].filter(Boolean).join(',')
  }
  let text = whole
  for (const { place, sign } of [...inner].reverse()) {
    if (place < whole.length) text = text.slice(0, whole.length - place) + sign + text.slice(whole.length - place)
  }
  return text
}
