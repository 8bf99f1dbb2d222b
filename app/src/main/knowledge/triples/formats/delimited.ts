/** Splits a text into records of fields. Every text has one separator, and only that one parts its fields. */
import { asText } from '../../../../system/util'
import { normKey } from '../store/records'

export interface TextRecord {
  fields: string[]
  raw: string
  /** A field begins with a quote that nobody closes. */
  isTorn: boolean
}

const SEPARATORS = [',', '\t', '，'] as const
type Separator = (typeof SEPARATORS)[number]

/** Enough to know a text by. */
const SAMPLE = 200

/** A quoted field may span lines. A quote that begins no such field, as an inch mark, is a sign like any other. */
function recordsIn(text: string, separator: Separator, most = Number.POSITIVE_INFINITY): TextRecord[] {
  const records: TextRecord[] = []
  const field = new RegExp(` *"([^"]*(?:""[^"]*)*)" *(?=${separator}|\\r?\\n|$)|[^${separator}\\n]*`, 'y')
  for (let at = 0; at < text.length && records.length < most; at++) {
    const start = at
    const fields: string[] = []
    let isTorn = false
    for (let from = at; ; from = at + 1) {
      field.lastIndex = from
      const [whole = '', quoted] = field.exec(text) ?? []
      fields.push((quoted?.replaceAll('""', '"') ?? whole).trim())
      isTorn ||= quoted === undefined && /^ *"[^"]*$/.test(whole)
      at = field.lastIndex
      if (text[at] !== separator) break
    }
    const raw = text.slice(start, at).trim()
    // Behind a quoted field the line break may have two signs.
    if (text.startsWith('\r\n', at)) at++
    if (raw && !isComment(raw, fields)) records.push({ fields, raw, isTorn })
  }
  return records
}

/** "#3塔吊" is a name. */
const isComment = (raw: string, { length }: string[]): boolean =>
  raw.startsWith('#') && !(length > 2 && /^#\d/.test(raw))

export const recordsOf = (text: string): TextRecord[] => recordsIn(text, separatorOf(text))

/** The one that gives most records their three fields; of equally good ones the one that comes first. */
function separatorOf(text: string): Separator {
  const candidates = SEPARATORS.filter(separator => text.includes(separator)).map(separator => {
    const sample = recordsIn(text, separator, SAMPLE)
    const place = sample[0]?.raw.replace(/"[^"]*"/g, '').indexOf(separator) ?? -1
    const fitting = sample.filter(({ fields }) => fields.length > 2).length
    return { separator, fitting, place: place < 0 ? Number.POSITIVE_INFINITY : place }
  })
  const [best] = candidates.sort((a, b) => b.fitting - a.fitting || a.place - b.place)
  return best?.separator ?? ','
}

export const parseCsvLine = (line: string): string[] => recordsOf(line)[0]?.fields ?? ['']

/** Gives the first column that has one of the names, or -1. */
export function headerOf(record?: TextRecord): (names: string) => number {
  const cells = record?.fields.map(normKey) ?? []
  return names => cells.findIndex(cell => names.split(' ').includes(cell))
}

/** Why a record is skipped that has more fields than its table has columns. */
export const TOO_MANY_FIELDS = '列数过多：内容里有分隔符时，请给它加上双引号'

export const quoted = (value: unknown): string => `"${asText(value).replaceAll('"', '""')}"`
