/**
 * A deletion that was to be narrowed down by something, such as a status, of which the service hears nothing takes more than
 * anybody meant.
 */
import { exactJson } from './exact-json'

/** Whether nothing of it would stand in an address. Models write lists and records as texts too. */
export function saysNothing(value: unknown): boolean {
  if (typeof value === 'string') {
    const written = exactJson(value)
    return value.trim() === '' || (typeof written === 'object' && written !== null && saysNothing(written))
  }
  if (typeof value !== 'object' || value === null || JSON.isRawJSON(value)) return (value ?? null) === null
  return Object.values(value).every(saysNothing)
}

/** `/orders/15` is one thing, whatever else is said of it, and so is `/orders/{id}.json`. */
export function takesOne(path: string): boolean {
  const [route = ''] = path.split(/[?#]/)
  const last = route.split('/').findLast(Boolean) ?? ''
  // Neither "v2" nor "oauth2".
  const isNumbered = /\d/.test(last) && /^\d|\d\d|[-_.]/.test(last) && !/^v[\d.]+$/i.test(last)
  return isNumbered || last.includes('@') || last.includes('}')
}

/** Whoever means all of them leaves the names out. */
export function refuseWithEmpty(names: readonly string[]): void {
  if (names.length === 0) return
  throw new Error(
    `参数「${names.join('、')}」是空的，删除的会比想要的多，所以这次调用没有发出。请填上它；确实不用它来限定范围时，就不要带上它`,
  )
}

const DELETES = /(?:^|_)(?:delete|remove|clear|purge|wipe|erase|drop)(?:_|$)|删除|清空|清除/i

/** Of a plug-in's tool nothing but its name says it. */
export const deletes = (tool: string): boolean =>
  DELETES.test(tool.replace(/([a-z])([A-Z])/g, '$1_$2').replaceAll('-', '_'))

/** A schema doesn't say which argument names one thing, and which the table that it is in: so none may be empty. */
export function refuseWiderByPlugin(tool: string, given: Record<string, unknown>): void {
  if (!deletes(tool)) return
  refuseWithEmpty(Object.keys(given).filter(name => saysNothing(given[name])))
}
