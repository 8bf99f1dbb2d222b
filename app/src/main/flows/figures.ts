/** Amounts and dates, however people, models and ledgers write them. */
import { textOrJson } from '../../shared/json'
import { digitsIn } from '../../system/exact-json'

/** As many digits as JavaScript and spreadsheets keep: a sum of cents has noise behind them. */
const KEPT_DIGITS = 15

/** What only counts, and so has no other unit beside it as hours have minutes. */
const COUNTED =
  /(?<=\d)\s*(?:[%％分个件人次份台张条项篇页名岁天年星级℃㎡]|percent|points?|items?|pieces?|people|pages?|days?|years?)$/i

const TIMES: Record<string, number> = {
  万: 1e4,
  亿: 1e8,
  ...{ thousand: 1e3, million: 1e6, billion: 1e9 },
  ...{ k: 1e3, m: 1e6, bn: 1e9 },
}
/** "5k" may be any unit, but "$5k" is an amount. */
const LARGE =
  /(?<=\d)\s*(?:([万亿])元?|(thousand|million|billion)(?: dollars| euros| pounds)?|(?<=[$€£][\d.,]{1,20})(k|m|bn))$/i

/** The digits of a number, or nothing for what is none. */
function decimalOf(value: unknown): string | undefined {
  if (typeof value === 'number') {
    return digitsIn(String(Number.isSafeInteger(value) ? value : Number(value.toPrecision(KEPT_DIGITS))))
  }
  if (Array.isArray(value) && value.length === 1) return decimalOf(value[0])
  if (typeof value === 'object' && value !== null) return undefined
  const text = String(value ?? '')
    .trim()
    .replace(COUNTED, '')
  if (/^0x[\da-f]+$/i.test(text)) return String(Number(text))
  const [, ...units] = LARGE.exec(text) ?? []
  const large = units.find(Boolean)?.toLowerCase()
  if (large) return decimalOf(Number(digitsIn(text.replace(LARGE, ''))) * TIMES[large]!)
  return text === '' ? '0' : digitsIn(text)
}

/** Nothing at all is no number, though it counts as 0 beside one. */
export const isFigure = (value: unknown): boolean => textOrJson(value).trim() !== '' && decimalOf(value) !== undefined

type Pair<Operand> = [one: Operand, other: Operand]

/** "12 pm" comes before "3 pm". */
const UNIT = /(?<=\d)\s*(?![ap]m$)\p{L}{1,8}$/iu

/** Both only count, but "45天" is no more than "1年". */
const DAYS_AND_YEARS = [/\d\s*(?:天|days?)\s*$/i, /\d\s*(?:年|years?)\s*$/i]

/** "100分" and "60分" are as far apart as 100 and 60. Of "2小时" and "90" nobody knows. */
function withoutSameUnit(left: unknown, right: unknown): Pair<unknown> {
  const [one, other] = [left, right].map(side => (typeof side === 'string' ? UNIT.exec(side)?.[0].trim() : undefined))
  return one && one === other ? [String(left).replace(UNIT, ''), String(right).replace(UNIT, '')] : [left, right]
}

/** What tables have in a cell without a number. */
const DASH = /^\s*[-—–/]+\s*$/

const orNone = (value: unknown, beside: unknown): unknown =>
  DASH.test(textOrJson(value)) && isFigure(beside) ? '' : value

/** Two numbers that compare as the given ones do, to the last digit. Nothing unless both are numbers. */
export function asNumbers(left: unknown, right: unknown): Pair<number | bigint> | undefined {
  if (DAYS_AND_YEARS.every(unit => [left, right].some(side => unit.test(textOrJson(side))))) return undefined
  const [one, other] = withoutSameUnit(orNone(left, right), orNone(right, left)).map(decimalOf)
  if (one === undefined || other === undefined) return undefined
  const areShort = [one, other].every(digits => digits.length <= KEPT_DIGITS)
  if (areShort || `${one}${other}`.includes('e')) return [Number(one), Number(other)]
  const places = Math.max(...[one, other].map(digits => (digits.split('.')[1] ?? '').length))
  const scaled = (digits: string) => {
    const [whole = '', fraction = ''] = digits.split('.')
    return BigInt(whole + fraction.padEnd(places, '0'))
  }
  return [scaled(one), scaled(other)]
}

const DAY = /^(\d{4})(?:([-/.])(\d{1,2})(?:\2(\d{1,2}))?|年(?:(\d{1,2})月(?:(\d{1,2})[日号])?)?)(?:[T\s]+(\d\S*))?$/
/** Without a year, this one is meant. */
const DAY_OF_THIS_YEAR = /^(?=\d{1,2}月\d{1,2}[日号])/
const COMPACT_DAY = /^(\d{4})(\d\d)(\d\d)$/
const TIME = /^(\d{1,2})[:：时点](?:(\d{1,2})分?(?:[:：]?(\d{1,2}(?:\.\d+)?)秒?)?)?$/

const MONTHS = 'january february march april may june july august september october november december'.split(' ')
const MONTH = `(${MONTHS.map(name => `${name.slice(0, 3)}(?:${name.slice(3)})?`).join('|')}|sept)\\.?`
const DATE = '(\\d{1,2})(?:st|nd|rd|th)?'
/** "Monday, 3rd January 2027", "Jan. 3, 2027" and "3 January", with a time behind it. */
const ENGLISH_DAY = new RegExp(
  `^(?:(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*,? )?(?:${DATE} (?:of )?${MONTH}|${MONTH} ${DATE})(?:,? (\\d{4}))?(?:,? (?:at )?(?=\\d))?(?![a-z])`,
  'i',
)
const ENGLISH_TIME = /(?<!\d)(\d{1,2})(:\d\d)? ?([ap])\.?m\.?$/i

const ENGLISH_MONTH = new RegExp(`^${MONTH},? (\\d{4})$`, 'i')

const placeOf = (month: string): number =>
  1 + MONTHS.findIndex(name => name.startsWith(month.slice(0, 3).toLowerCase()))

/** As the others write it. */
const withoutEnglish = (text: string): string =>
  text
    .replace(ENGLISH_MONTH, (_, month, year) => `${year}-${placeOf(month)}`)
    .replace(ENGLISH_TIME, (_, hours, minutes = ':00', half) => {
      return `${(Number(hours) % 12) + (half.toLowerCase() === 'p' ? 12 : 0)}${minutes}`
    })
    .replace(ENGLISH_DAY, (_, before, month, other, behind, year = new Date().getFullYear()) => {
      return `${year}-${placeOf(month ?? other)}-${before ?? behind} `
    })
    .trim()

/** In America the month comes first. */
const BY_NUMBERS = /^(\d{1,2})([/.-])(\d{1,2})\2(\d{4})(?!\d)/
const ORDERS = ['$4-$3-$1', '$4-$1-$3']
export const isDayByNumbers = (text: string): boolean => BY_NUMBERS.test(text)

interface Moment {
  day: number
  /** In seconds, where one is named. */
  time?: number
}

function momentOf(text: string): Moment | undefined {
  // JavaScript writes a moment in Greenwich's time, and people mean the day on their own calendar.
  if (/^\d{4}-\d\d-\d\dT[\d:.]+(Z|[+-]\d\d:?\d\d)$/.test(text)) {
    const date = new Date(text)
    const local = new Date(date.getTime() - date.getTimezoneOffset() * 60_000)
    return Number.isNaN(date.getTime()) ? undefined : momentOf(local.toISOString().slice(0, -1))
  }
  const dated = text.replace(DAY_OF_THIS_YEAR, `${new Date().getFullYear()}年`)
  const [, year, , month, date, chineseMonth = '1', chineseDate = '1', clock] = DAY.exec(dated) ?? []
  const day = dayOf(Number(year), Number(month ?? chineseMonth), Number(date ?? chineseDate))
  if (day === undefined || !clock) return day === undefined ? undefined : { day }
  const time = secondsOf(clock)
  return time === undefined ? undefined : { day, time }
}

function secondsOf(clock: string): number | undefined {
  const [, hours, minutes = '0', seconds = '0'] = TIME.exec(clock.replace(/点半$/, '点30')) ?? []
  return hours ? (Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds) : undefined
}

/** Nothing for the 30th of February. */
function dayOf(year: number, month: number, date: number): number | undefined {
  const day = new Date(Date.UTC(year, month - 1, date))
  return day.getUTCMonth() === month - 1 && day.getUTCDate() === date ? day.getTime() : undefined
}

function compactDay(text: string): Moment | undefined {
  const [, year, month, date] = COMPACT_DAY.exec(text) ?? []
  const day = dayOf(Number(year), Number(month), Number(date))
  return day === undefined ? undefined : { day }
}

/** The same for two dates, or two times of a day. Nothing where "3/1/2027" may be either day, and that matters. */
export function asDates(...texts: Pair<string>): Pair<number> | undefined {
  const [one, other] = ORDERS.map(order =>
    datesIn(...(texts.map(text => withoutEnglish(text).replace(BY_NUMBERS, order)) as Pair<string>)),
  )
  const orderOf = ([first, second]: Pair<number>) => Math.sign(first - second)
  return one && other && orderOf(one) !== orderOf(other) ? undefined : (one ?? other)
}

/** A day without a time is the whole day. */
function datesIn(left: string, right: string): Pair<number> | undefined {
  const [begin, end] = [secondsOf(left), secondsOf(right)]
  if (begin !== undefined && end !== undefined) return [begin, end]
  const [first, second] = [momentOf(left), momentOf(right)]
  const one = first ?? (second && compactDay(left))
  const other = second ?? (first && compactDay(right))
  if (!one || !other) return undefined
  if (one.time === undefined || other.time === undefined) return [one.day, other.day]
  return [one.day + 1000 * one.time, other.day + 1000 * other.time]
}
