/** Values in an address, a header or a form, as OpenAPI has lists and records written there. */
import type { ToolParam } from '../../shared/tools'

/** What is sent under a name. */
export interface Sent extends Pick<ToolParam, 'style' | 'explode'> {
  key: string
  value: unknown
}

type Encode = (value: unknown) => string

const SEPARATORS: Record<string, string> = { spaceDelimited: '%20', tabDelimited: '%09', pipeDelimited: '|' }

export const plain: Encode = value => (typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))
export const inUrl: Encode = value => encodeURIComponent(plain(value).toWellFormed())
/** Node takes a character for each byte. */
export const inHeader: Encode = value =>
  Buffer.from(plain(value).replace(/(?<!\s)\s*[\r\n]\s*/g, ' ')).toString('latin1')

const isList = (value: unknown): value is unknown[] => Array.isArray(value)
/** A number that keeps its digits is an object too. */
const isSimple = (value: unknown): boolean => typeof value !== 'object' || value === null || JSON.isRawJSON(value)

/** The pairs of a query or a form. */
export function pairsOf({ key, value, style = 'form', explode = style === 'form' }: Sent): string[] {
  const name = inUrl(key)
  if (style === 'json' || isSimple(value)) return [`${name}=${inUrl(value)}`]
  if (style === 'deepObject') return deepPairs(name, value)
  if (isList(value)) {
    if (explode) return value.map(item => `${name}=${inUrl(item)}`)
    return value.length > 0 ? [`${name}=${value.map(inUrl).join(SEPARATORS[style] ?? ',')}`] : []
  }
  const members = Object.entries(value as object)
  return explode
    ? members.flatMap(([member, inner]) => pairsOf({ key: member, value: inner }))
    : [`${name}=${members.flat().map(inUrl).join(',')}`]
}

const deepPairs = (name: string, value: unknown): string[] =>
  isSimple(value)
    ? [`${name}=${inUrl(value)}`]
    : Object.entries(value as object).flatMap(([member, inner]) => deepPairs(`${name}[${inUrl(member)}]`, inner))

/** One text, for a path or a header. */
export function joined({ key, value, style, explode = false }: Sent, encode: Encode): string {
  const parts = isSimple(value)
    ? [encode(value)]
    : isList(value)
      ? value.map(encode)
      : Object.entries(value as object).map(entry => entry.map(encode).join(explode ? '=' : ','))
  if (style === 'label') return `.${parts.join(explode ? '.' : ',')}`
  if (style !== 'matrix') return parts.join(',')
  const isRecord = !isSimple(value) && !isList(value)
  if (explode) return parts.map(part => (isRecord ? `;${part}` : `;${key}=${part}`)).join('')
  return `;${key}=${parts.join(',')}`
}
