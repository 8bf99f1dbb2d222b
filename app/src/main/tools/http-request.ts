/**
 * How the values of a call become a request. They fill the placeholders of a path and a template that somebody wrote, or
 * follow the method: into the query, or into a body of JSON.
 */
import { addressOf, type HttpBinding, type ToolParam, type ToolRecord, type ToolValues } from '../../shared/tools'
import { inDeclaredCharset } from '../../system/body-charset'
import { declaredMembers } from '../../system/declared-values'
import { filledBody, PLACEHOLDER } from './body-template'
import { schemaOfParams } from './param-schema'
import { inUrl, plain } from './value-styles'

export interface HttpRequest {
  address: string
  headers: Record<string, string>
  body: string | Uint8Array
}

const IDENTIFIER = /^[A-Za-z_]\w*$/

export const headerIn = (headers: Record<string, string>, wanted: string): [name: string, value: string] | undefined =>
  Object.entries(headers).find(([name]) => name.toLowerCase() === wanted)

/** Fills the segments of a path. Fails where a value would lead the request to another resource. */
export function filledRoute(route: string, fill: (segment: string) => string): string {
  const segments = route.split('/').map(written => {
    const segment = fill(written)
    if (segment !== written && /^\.\.?$/.test(segment)) throw new Error('路径参数不能是 . 或 ..，请求没有发出')
    return segment
  })
  return segments.join('/')
}

export function requestOf(http: HttpBinding, tool: Pick<ToolRecord, 'params'>, params: ToolValues): HttpRequest {
  const declared = tool.params
  const values = underOutsideNames(declared, declaredMembers(params, schemaOfParams(tool), 'service'))
  const keyOf = (name: string): string | undefined => {
    if (declared.some(({ orig }) => orig === name)) return name
    return IDENTIFIER.test(name) ? (declared.find(param => param.name === name)?.orig ?? name) : undefined
  }
  const { address, used } = filledAddress(http, values, keyOf)
  if (http.method !== 'GET' && http.method !== 'DELETE') return { address, ...bodyOf(http, values, keyOf) }
  const pairs = [...values]
    .filter(([key, value]) => !used.has(key) && value !== undefined && value !== '')
    .map(([key, value]) => `${inUrl(key)}=${inUrl(value)}`)
  const query = pairs.length > 0 ? (http.path.includes('?') ? '&' : '?') + pairs.join('&') : ''
  return { address: address + query, headers: http.headers, body: '' }
}

type Values = ReadonlyMap<string, unknown>
/** What a placeholder stands for; nothing for braces that are none. */
type KeyOf = (name: string) => string | undefined

/** `used` has the keys of the values that stand in it. */
function filledAddress({ baseUrl, path, method }: HttpBinding, values: Values, keyOf: KeyOf) {
  const used = new Set<string>()
  const fill = (text: string, write: (value: unknown, key: string) => string) =>
    text.replace(PLACEHOLDER, (whole, name) => {
      const key = keyOf(name)
      if (key === undefined) return whole
      used.add(key)
      return write(values.get(key), key)
    })
  const inSegment = (value: unknown, key: string) => {
    // `DELETE /pets/` may well delete them all, and `POST /pets/` adds one.
    if (method !== 'GET' && plain(value).trim() === '') {
      throw new Error(`路径参数 ${key} 不能为空，请求没有发出`)
    }
    return inUrl(value)
  }
  const [, route = '', query = ''] = /^([^?]*)(.*)$/s.exec(path) ?? []
  const filled = filledRoute(route, segment => fill(segment, inSegment))
  return { address: addressOf({ baseUrl, path: filled }) + fill(query, inUrl), used }
}

function bodyOf({ headers, bodyTemplate }: HttpBinding, values: Values, keyOf: KeyOf): Omit<HttpRequest, 'address'> {
  const type = headerIn(headers, 'content-type')?.[1]
  const valueFor = (name: string) => {
    const key = keyOf(name)
    return key === undefined ? undefined : { value: values.get(key) }
  }
  const body = bodyTemplate ? filledBody(bodyTemplate, type, valueFor) : JSON.stringify(Object.fromEntries(values))
  return {
    headers: type === undefined ? { ...headers, 'Content-Type': 'application/json' } : headers,
    body: inDeclaredCharset(body, type),
  }
}

function underOutsideNames(declared: readonly ToolParam[], params: ToolValues): Map<string, unknown> {
  const values = new Map(Object.entries(params))
  const moved = declared.filter(({ name, orig }) => orig && values.get(name) !== undefined)
  // All leave before any arrives: the outside name of one may be the name of another.
  for (const { name } of moved) values.delete(name)
  for (const { name, orig } of moved) values.set(orig!, params[name])
  return values
}
