/** Values of unknown shape, from the page, a tool or a model, as texts and lists. Nothing here throws. */
import { fieldsOf } from '../../shared/json'

export type Fields = Record<string, unknown>

/** Lists and objects as JSON; nothing and null as the empty text. */
export const textOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')

export const cutTo = (value: unknown, max: number): string => textOf(value).trim().slice(0, max)

/** An entry that is no object counts as an empty one. */
export const entriesOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : [])

export const numberOf = (value: unknown): number =>
  typeof value === 'object' && value !== null ? Number.NaN : Number(value)
