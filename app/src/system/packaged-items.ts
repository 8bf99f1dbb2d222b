/**
 * Items that arrive from another machine, and arrive again in a newer form. What came before is updated, except for what
 * the user has changed since. What the user made is never touched: a newcomer takes another name and id beside it.
 */
import { hash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '../shared/json'
import type { Arrival, Digests } from '../shared/packaged-items'
import { freeName } from './free-names'
import { put, uuid } from './util'

interface Item {
  id: string
  name: string
  arrival?: Arrival
}

interface Newcomer<Fields> {
  /** What the item is known by where it comes from. */
  id: string
  fields: Fields
}

interface Form<Kept, Fields> {
  /** What the user has chosen on this machine, where nobody knows what an older version had brought. */
  own: readonly string[]
  /** The item in the form of the newcomer's fields, where that is another one. */
  fieldsOf?(item: Kept): object
  complete(fields: Fields, id: string, stored: Kept | undefined): Kept
}

interface Connections {
  get(id: string): object | null | undefined
  getActive(): { id: string } | null
}

/** Its maker's connection never comes along with an item. Until somebody chooses one for it, the active one answers. */
export const modelHere = (id: string, brought: Digests | undefined, models: Connections): string =>
  models.get(id) || !isDeepStrictEqual(digestsOf(id), brought) ? id : (models.getActive()?.id ?? id)

/** What was brought of one field. */
export const broughtOf = (brought: Digests | undefined, field: string): Digests | undefined =>
  typeof brought === 'object' ? brought[field] : undefined

/** What a package has brought before, by the ids or names that it has there, and is gone, was deleted by the user. */
export const wasDeleted = (
  items: readonly Item[],
  id: string,
  broughtBefore: ReadonlySet<string> | undefined,
): boolean => broughtBefore?.has(id) === true && !items.some(({ arrival }) => arrival?.id === id)

/** The list with the newcomer in it. */
export function withArrived<Kept extends Item, Fields extends { name: string }>(
  items: readonly Kept[],
  { id, fields }: Newcomer<Fields>,
  { own, fieldsOf = item => item, complete }: Form<Kept, Fields>,
): Kept[] {
  const stored = items.find(item => item.arrival?.id === id)
  const others = items.filter(item => item !== stored)
  const merged = stored ? (updated(fieldsOf(stored), fields, stored.arrival?.brought, own) as Fields) : fields
  const isTaken = (name: string) => others.some(other => other.name === name)
  const name = merged.name === stored?.name ? merged.name : freeName(merged.name, isTaken)
  const localId = stored?.id ?? (others.some(other => other.id === id) ? uuid() : id)
  const item = complete({ ...merged, name }, localId, stored)
  return put(items, { ...item, arrival: { id, brought: digestsOf(fields) } }, stored)
}

const updated = (present: object, next: object, brought: Digests | undefined, own: readonly string[]): unknown =>
  merge(present, next, brought ?? likelyBrought(present, next, own))

const digestsOf = (value: unknown): Digests =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, part]) => [name, digestsOf(part)]))
    : hash('sha256', JSON.stringify(value) ?? '').slice(0, 12)

/** All that the newcomer has too, as it is now, but for what is the user's. */
function likelyBrought(present: unknown, next: unknown, own: readonly string[]): Digests {
  if (!isRecord(present) || !isRecord(next)) return digestsOf(present)
  const names = Object.keys(next).filter(name => Object.hasOwn(present, name) && !own.includes(name))
  return Object.fromEntries(names.map(name => [name, likelyBrought(present[name], next[name], own)]))
}

/** The new value where the present one is still what was brought; of records, part by part. */
function merge(present: unknown, next: unknown, brought: Digests | undefined): unknown {
  if (!isRecord(present) || !isRecord(next)) {
    return isDeepStrictEqual(digestsOf(present), brought) ? next : present
  }
  const before = typeof brought === 'object' ? brought : {}
  const merged: Record<string, unknown> = {}
  for (const name of Object.keys(next)) {
    if (Object.hasOwn(present, name)) merged[name] = merge(present[name], next[name], before[name])
    // What was brought before and is gone was taken out by the user.
    else if (!Object.hasOwn(before, name)) merged[name] = next[name]
  }
  for (const name of Object.keys(present)) {
    const isUnchanged = isDeepStrictEqual(digestsOf(present[name]), before[name])
    if (!Object.hasOwn(next, name) && !isUnchanged) merged[name] = present[name]
  }
  return merged
}
