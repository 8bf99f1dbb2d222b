/** What a base's file holds, and the rules by which its texts are compared. */
import { randomBytes } from 'node:crypto'
import { bilingual } from '../../../../system/user-language'
import { trimmed } from '../../../../system/util'

/** Files come from other people too, who may have left out what is optional here. */
export interface Entity {
  id: string
  name: string
  type: string
  aliases?: string[]
  props?: Record<string, string>
  desc?: string
  createdAt: number
  updatedAt: number
}

/** Has either an object entity `o` or a literal text `lit`. */
export interface Triple {
  id: string
  s: string
  p: string
  o: string
  lit: string
  weight: number
  source: string
  note: string
  createdAt: number
  updatedAt: number
}

export interface KbData {
  version: number
  id: string
  name: string
  desc?: string
  createdAt: number
  updatedAt: number
  entities: Entity[]
  triples: Triple[]
  /** Every predicate that was ever used. */
  predicates: { name: string; desc: string; inverse: string; createdAt: number }[]
}

/** Values as they come from a form, a command line or an imported file. */
export type Input<Name extends string> = Partial<Record<Name, unknown>>

export const defaultType = (): string => bilingual('概念', 'Concept')
export const LIST_SEPARATOR = /[,，;；|]/

export const normKey = (value: unknown): string => trimmed(value).toLowerCase().replace(/\s+/g, ' ')

export function firstText(...values: unknown[]): string {
  for (const value of values) {
    const text = trimmed(value)
    if (text) return text
  }
  return ''
}

/** Zero, and what is no number, stand for the default. */
export const bounded = (value: unknown, low: number, high: number, initial: number): number =>
  Math.min(high, Math.max(low, Number(value) || initial))

export const isEntityId = (value: unknown): boolean => /^e_[\da-f]{12}$/.test(trimmed(value))

let digits = ''

export function uid(prefix: string): string {
  // Fetched for many ids at once: an import needs tens of thousands.
  digits ||= randomBytes(6 * 256).toString('hex')
  const id = prefix + digits.slice(0, 12)
  digits = digits.slice(12)
  return id
}

export function append<Key, Value>(lists: Map<Key, Value[]>, key: Key, value: Value): void {
  const list = lists.get(key)
  if (list) list.push(value)
  else lists.set(key, [value])
}
