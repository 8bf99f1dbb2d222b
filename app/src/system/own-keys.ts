/** The names of a reply's fields. Some models translate them along with the values. */
import { fieldsOf, isRecord } from '../shared/json'

/** For each name the others that stand for it, parted by blanks. */
export type Translations = Readonly<Record<string, string>>

/** What stands in the `theirs` fields is the user's own, with all its names. */
export function inOwnKeys(reply: unknown, translations: Translations, theirs: readonly string[] = []) {
  const keys = new Map(
    Object.entries(translations).flatMap(([key, words]) => words.split(' ').map(word => [word, key] as const)),
  )
  function translated(given: unknown): unknown {
    if (Array.isArray(given)) return given.map(translated)
    if (!isRecord(given)) return given
    const members = Object.entries(given).map(([name, value]) => {
      const key = keys.get(name.trim()) ?? name
      return [key in given ? name : key, theirs.includes(key) && isRecord(value) ? value : translated(value)]
    })
    return Object.fromEntries(members)
  }
  return fieldsOf(translated(reply))
}
