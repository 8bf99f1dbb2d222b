/** Values that came as JSON from somebody else. */

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** An empty record for anything else. */
export const fieldsOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

/** An empty list for anything else. */
export const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** Lists and objects as JSON; nothing and null as the empty text. */
export const textOrJson = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')

/** A copy of a list; an empty one for anything else. */
export const listOf = <Item>(value: readonly Item[] | null | undefined): Item[] =>
  Array.isArray(value) ? [...value] : []

/** Nothing for a text that is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** An empty one for a text that holds no record. */
export const recordIn = (text: string): Record<string, unknown> => fieldsOf(parseJson(text))

/** The object or list that a text holds, or nothing. */
export function parseObject(text: string): object | undefined {
  const value = parseJson(text)
  return value !== null && typeof value === 'object' ? value : undefined
}

/** The list in a record that holds nothing else but single values, as in `{"ok":true,"rows":[…]}`. */
export function onlyList(record: object): unknown[] | undefined {
  const [list, ...others] = Object.values(record).filter(value => typeof value === 'object' && value !== null)
  return Array.isArray(list) && others.length === 0 ? list : undefined
}

/** Every text in a value, however deep it stands. */
export function textsWithin(value: unknown): string[] {
  if (typeof value === 'string') return value ? [value] : []
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsWithin) : []
}

/** The same value with other texts. */
export function withTexts<Value>(value: Value, change: (text: string) => string): Value
export function withTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return value.map(each => withTexts(each, change))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, withTexts(each, change)]))
}
