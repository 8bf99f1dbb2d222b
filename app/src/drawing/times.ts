/** How times read. */
const twoDigits = (value: number) => String(value).padStart(2, '0')

/** 14:05:09, or nothing without a time stamp. */
export function fmtTime(timestamp?: number | null): string {
  if (!timestamp) return ''
  const time = new Date(timestamp)
  return [time.getHours(), time.getMinutes(), time.getSeconds()].map(twoDigits).join(':')
}

/** 2026-01-31 14:05:09, or nothing without a time stamp. */
export function fmtDate(timestamp?: number | null): string {
  if (!timestamp) return ''
  const day = new Date(timestamp)
  return `${day.getFullYear()}-${twoDigits(day.getMonth() + 1)}-${twoDigits(day.getDate())} ${fmtTime(timestamp)}`
}
