/**
 * A deletion that was to be narrowed down by something, such as a status, of which the service hears nothing takes more than
 * anybody meant.
 */

/** Whether nothing of it would stand in an address. */
export function saysNothing(value: unknown): boolean {
  if (typeof value === 'string') return value.trim() === ''
  if (typeof value !== 'object' || value === null || JSON.isRawJSON(value)) return (value ?? null) === null
  return Object.values(value).every(saysNothing)
}

/** "15", "A-15", "15.json" and "{id}", but neither "v2" nor "oauth2". */
const ITEM = /^\d|\d{2}|[-_.@]\w*\d|\{[^{}]+\}(?:\.\w+)?$/

/** `/orders/15` is one thing, whatever else is said of it. */
export const takesOne = (path: string): boolean =>
  ITEM.test(
    path
      .replace(/[?#].*/s, '')
      .replace(/\/$/, '')
      .split('/')
      .at(-1)!,
  )

/** Whoever means all of them leaves the names out. */
export function refuseWithEmpty(names: readonly string[]): void {
  if (names.length === 0) return
  throw new Error(
    `参数「${names.join('、')}」是空的，删除的会比想要的多，所以这次调用没有发出。请填上它；确实不用它来限定范围时，就不要带上它`,
  )
}
