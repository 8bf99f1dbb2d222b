/** The names of a reply's fields. Some models translate them along with the values. */
import { fieldsOf, isRecord } from '../shared/json'

/** For each name the others that stand for it, parted by blanks. */
export type Translations = Readonly<Record<string, string>>

/** `named` are the fields under which the user's own names stand. */
export function inOwnKeys(reply: unknown, translations: Translations, named: readonly string[] = []) {
  const keys = new Map(
    Object.entries(translations).flatMap(([key, words]) => words.split(' ').map(word => [word, key] as const)),
  )
  function translated(given: unknown, isNamedByUser = false): unknown {
    if (Array.isArray(given)) return given.map(each => translated(each))
    if (!isRecord(given)) return given
    const members = Object.entries(given).map(([name, value]) => {
      const key = isNamedByUser ? name : (keys.get(name.trim()) ?? name)
      return [key in given ? name : key, translated(value, named.includes(key))]
    })
    return Object.fromEntries(members)
  }
  return fieldsOf(translated(reply))
}
