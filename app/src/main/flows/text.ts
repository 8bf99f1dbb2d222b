/** Values of unknown shape, from the page, a tool or a model, as texts and lists. Nothing here throws. */
import { fieldsOf, textOrJson } from '../../shared/json'

export type Fields = Record<string, unknown>

export const cutTo = (value: unknown, max: number): string => textOrJson(value).trim().slice(0, max)

/** An entry that is no object counts as an empty one. */
export const entriesOf = (value: unknown): Fields[] => (Array.isArray(value) ? value.map(fieldsOf) : [])

export const numberOf = (value: unknown): number =>
  typeof value === 'object' && value !== null ? Number.NaN : Number(value)

export const isSaid = (value: unknown): boolean => (value ?? '') !== ''

/** Of a field that models call by several names. */
export const firstSaid = (fields: Fields, names: readonly string[]): unknown =>
  names.map(name => fields[name]).find(isSaid)
