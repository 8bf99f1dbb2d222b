/** The request of an imported interface: each parameter goes where its document puts it. */
import { readFile } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import type { HttpBinding, ParamPlace, ToolParam, ToolRecord, ToolValues } from '../../shared/tools'
import { declaredMembers } from '../../system/declared-values'
import { errorText } from '../../system/util'
import { filledRoute, type HttpRequest, headerIn } from './http-request'
import { schemaOfParams } from './param-schema'
import { inHeader, inUrl, joined, pairsOf, plain, type Sent } from './value-styles'

interface Placed extends Sent {
  place: ParamPlace
  isFile: boolean | undefined
}

const isLeftOut = ({ value }: Sent): boolean => value === undefined || value === null || value === ''

/** `folder` is where relative paths of files start. */
export async function placedRequest(
  http: HttpBinding,
  tool: Pick<ToolRecord, 'params' | 'mcp'>,
  params: ToolValues,
  folder = '',
): Promise<HttpRequest> {
  const { method, bodyType } = http
  const placed = placedValues(tool, params, key => {
    // Whoever edits an imported tool may give its path further placeholders.
    if (http.path.includes(`{${key}}`)) return 'path'
    return bodyType || method === 'POST' ? 'field' : 'query'
  })
  const at = (place: ParamPlace) => placed.filter(each => each.place === place)
  const inPath = at('path')
  // Some documents tell operations of one address apart by what follows a "#".
  const path = filledRoute(http.path.replace(/#.*/, ''), segment =>
    segment.replace(/\{([^{}]+)\}/g, (whole, name) => {
      const param = inPath.find(({ key }) => key === name)
      if (param && !isLeftOut(param)) return joined(param, inUrl)
      const declared = tool.params.find(({ orig, name: own }) => (orig ?? own) === name)
      if (!declared) return whole
      if (declared.place !== 'path' && !declared.required) return ''
      throw new Error(`路径参数 ${name} 不能为空，请求没有发出`)
    }),
  )
  const query = at('query').flatMap(param => (isLeftOut(param) ? [] : pairsOf(param)))
  const headers = { ...http.headers }
  for (const param of at('header')) if (!isLeftOut(param)) headers[param.key] = joined(param, inHeader)
  const cookies = at('cookie').flatMap(param => (isLeftOut(param) ? [] : pairsOf({ explode: false, ...param })))
  if (cookies.length > 0) {
    const [name = 'Cookie', stored] = headerIn(headers, 'cookie') ?? []
    headers[name] = [stored, ...cookies].filter(Boolean).join('; ')
  }
  const isField = ({ key }: Sent) => tool.params.some(({ place, orig }) => place === 'field' && orig === key)
  const repeated = method === 'PUT' ? inPath.filter(isField) : []
  const sent = [...at('field'), ...at('body')]
  const hasBody = sent.length > 0 || (bodyType && tool.params.some(({ place }) => place === 'field'))
  const { body, type } = hasBody ? await bodyOf(bodyType || 'application/json', sent, repeated, folder) : NO_BODY
  if (type && (type.includes('boundary=') || !headerIn(headers, 'content-type'))) {
    const [name = 'Content-Type'] = headerIn(headers, 'content-type') ?? []
    headers[name] = type
  }
  const separator = path.includes('?') ? '&' : '?'
  const address = http.baseUrl + path + (query.length > 0 ? separator + query.join('&') : '')
  return { address, headers, body }
}

/** Those that the document doesn't know go where most do. */
function placedValues(
  tool: Pick<ToolRecord, 'params' | 'mcp'>,
  params: ToolValues,
  placeOf: (key: string) => ParamPlace,
): Placed[] {
  const values = declaredMembers(params, schemaOfParams(tool), 'service')
  // What the document has it be is what most callers want, as with an interface's version.
  for (const { name, required, default: usual } of tool.params) {
    if (required && usual !== '' && (values[name] ?? '') === '') values[name] = usual
  }
  const nulls = tool.params.filter(({ name, orNull }) => orNull && (values[name] ?? '') === '')
  return Object.entries({ ...values, ...Object.fromEntries(nulls.map(({ name }) => [name, null])) }).flatMap(
    ([name, value]) => {
      const param = tool.params.find(each => each.name === name)
      if (value === undefined || (param && value === '' && isNoValue(param))) return []
      const { orig, place, style, explode, isFile } = param ?? {}
      return { key: orig ?? name, value, place: place ?? placeOf(orig ?? name), style, explode, isFile }
    },
  )
}

/** The empty text is no date and none of a choice, though it may well be a remark. */
const isNoValue = ({ required, options, schema }: ToolParam): boolean =>
  !required && Boolean(options?.length || schema?.format)

interface Body {
  body: string | Uint8Array
  type: string
}

const NO_BODY: Body = { body: '', type: '' }

async function bodyOf(
  type: string,
  sent: readonly Placed[],
  repeated: readonly Placed[],
  folder: string,
): Promise<Body> {
  const whole = sent.find(({ place }) => place === 'body')
  if (whole?.isFile) return { body: await bytesOf(whole, folder), type }
  if (whole && !/form/.test(type))
    return { body: /json/.test(type) ? JSON.stringify(whole.value) : plain(whole.value), type }
  const fields = whole ? Object.entries(Object(whole.value)).map(([key, value]) => ({ ...whole, key, value })) : sent
  // A form has no word for null.
  const filled = fields.filter(({ value }) => value !== null)
  if (/multipart/.test(type)) return multipart(filled, folder)
  if (/form/.test(type)) return { body: filled.flatMap(pairsOf).join('&'), type }
  const entries = [...repeated, ...fields].map(({ key, value }) => [key, value])
  return { body: JSON.stringify(Object.fromEntries(entries)), type }
}

async function multipart(fields: readonly Placed[], folder: string): Promise<Body> {
  const form = new FormData()
  for (const field of fields) {
    for (const value of Array.isArray(field.value) ? field.value : [field.value]) {
      if (field.isFile && value === '') continue
      if (field.isFile)
        form.append(field.key, new Blob([await bytesOf({ ...field, value }, folder)]), basename(String(value)))
      else form.append(field.key, plain(value))
    }
  }
  const written = new Response(form)
  return { body: new Uint8Array(await written.arrayBuffer()), type: written.headers.get('content-type')! }
}

async function bytesOf({ key, value }: Sent, folder: string): Promise<Uint8Array<ArrayBuffer>> {
  try {
    return new Uint8Array(await readFile(resolve(folder, String(value))))
  } catch (error) {
    throw new Error(`参数「${key}」要填一个能读取的文件，请求没有发出：${errorText(error)}`)
  }
}
