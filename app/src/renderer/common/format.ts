/** How times and connections read. */
import type { ModelConfig } from '../../shared/models'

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

/** For sentences that name something: a name can be as long as a book. */
export const shortened = (name: string, most = 60): string => (name.length > most ? `${name.slice(0, most)}…` : name)

/** The connection's name, with the model's id behind it unless the name already says it. */
export function displayModelName(connection?: Pick<ModelConfig, 'name' | 'model'> | null): string {
  if (!connection) return ''
  const { name, model } = connection
  if (!name) return model
  return name.includes(model) ? name : `${name}（${model}）`
}
