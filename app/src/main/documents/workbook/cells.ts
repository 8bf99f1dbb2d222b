/** A workbook's cell as text: what the sheet shows, with all digits. */
import { struck } from '../office-file/runs'
import { formattedNumber, partFor, plainNumber } from './number-format'
import { inOneLine } from './sheets'

export interface Cell {
  /** As it is written, where the file writes numbers as text. */
  value: string | number
  isNumber: boolean
  format?: string
  /** Only of one that nobody has calculated yet. */
  formula?: string
  isStruck?: boolean
}

const DAY = 86_400
/** Days between the two beginnings of time that workbooks know. */
const DAYS_TO_1904 = 1462
/** There is a day before the first, and 1900 counts as a leap year, for the sake of programs long forgotten. */
const ODD_DAYS = new Map([
  [0, '1900-01-00'],
  [60, '1900-02-29'],
])
const LAST_DAY = 2_958_466
/** From here on, a time without its date is taken for a moment and no part of a day. */
const MANY_DAYS = 366

export function cellText(cell: Cell, startsIn1904: boolean): string {
  if (cell.formula !== undefined) return `=${cell.formula}`
  const text = cell.isNumber ? numberText(cell.value, cell.format ?? '', startsIn1904) : String(cell.value)
  const line = inOneLine(text)
  return cell.isStruck ? struck(line) : line
}

function numberText(value: string | number, format: string, startsIn1904: boolean): string {
  const part = partFor(format, Number(value))
  if (!isTimeFormat(part)) return formattedNumber(value, format)
  return timeText(Number(value), part, startsIn1904) ?? plainNumber(value)
}

const times = new Map<string, boolean>()

function isTimeFormat(format: string): boolean {
  if (!times.has(format)) times.set(format, /[ymdhs]|aaa/i.test(codeOf(format)))
  return times.get(format)!
}

/** Without texts, colours and languages; those of elapsed time stay. */
const codeOf = (format: string): string =>
  format.replace(/"[^"]*"|[\\!_*].|\[(?!h+\]|m+\]|s+\])[^[\]]*\]|General/gi, '')

function timeText(value: number, format: string, startsIn1904: boolean): string | undefined {
  const code = codeOf(format).toLowerCase()
  const isElapsed = code.includes('[')
  const digits = /s\.(0+)/.exec(code)?.[1]?.length ?? 0
  // Rounded as a whole: a minute must not lose a second to the binary numbers.
  const seconds = Number((value * DAY).toFixed(digits))
  if (isElapsed) return (value < 0 ? '-' : '') + clockText(Math.abs(seconds), digits)
  if (value < 0 || value >= LAST_DAY) return undefined
  const days = Math.floor(seconds / DAY)
  const clock = clockText(seconds - days * DAY, digits)
  const hasDate = /[yd]/.test(code) || !/[hs]/.test(code)
  if (!hasDate && days < MANY_DAYS) return clock
  const date = dateText(days + (startsIn1904 ? DAYS_TO_1904 : 0))
  // Midnight too, where the cell shows a time.
  return seconds === days * DAY && !/[hs]/.test(code) ? date : `${date} ${clock.padEnd(8, ':00')}`
}

function clockText(seconds: number, digits: number): string {
  const pair = (value: number) => String(Math.floor(value)).padStart(2, '0')
  const rest = Number((seconds % 60).toFixed(digits))
  const clock = `${pair(seconds / 3600)}:${pair((seconds / 60) % 60)}`
  return rest ? `${clock}:${pair(rest)}${digits ? (rest % 1).toFixed(digits).slice(1) : ''}` : clock
}

function dateText(day: number): string {
  const time = Date.UTC(1899, 11, day < 60 ? 31 : 30) + day * DAY * 1000
  return ODD_DAYS.get(day) ?? new Date(time).toISOString().slice(0, 10)
}
