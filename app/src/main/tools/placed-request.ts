/** The request of an imported interface: each parameter goes where its document puts it. */
import { readFile } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { fieldsOf } from '../../shared/json'
import {
  type HttpBinding,
  outsideName,
  type ParamPlace,
  type ToolParam,
  type ToolRecord,
  type ToolValues,
} from '../../shared/tools'
import { inDeclaredCharset } from '../../system/body-charset'
import { declaredMembers } from '../../system/declared-values'
import { isEmptyFor } from '../../system/demanded-values'
import { errorText } from '../../system/util'
import { filledBody, PLACEHOLDER } from './body-template'
import { filledRoute, type HttpRequest, headerIn } from './http-request'
import { schemaOfParams } from './param-schema'
import { usualPlace } from './required-values'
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
  const placed = placedValues(tool, params, http)
  const at = (place: ParamPlace) => placed.filter(each => each.place === place)
  const inPath = at('path')
  /** A placeholder may have either of a parameter's names. */
  const paramNamed = (name: string) =>
    tool.params.find(param => outsideName(param) === name) ?? tool.params.find(param => param.name === name)
  const valueFor = (name: string) => {
    const param = paramNamed(name)
    return param && { value: placed.find(({ key }) => key === outsideName(param))?.value }
  }
  // Some documents tell operations of one address apart by what follows a "#".
  const path = filledRoute(http.path.replace(/#.*/, ''), segment =>
    segment.replace(PLACEHOLDER, (_whole, name) => {
      const declared = paramNamed(name)
      const param = inPath.find(({ key }) => key === (declared ? outsideName(declared) : name))
      if (param && !isLeftOut(param)) return joined(param, inUrl)
      if (declared && declared.place !== 'path' && !declared.required) return ''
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
  const isField = ({ key }: Sent) => tool.params.some(param => param.place === 'field' && outsideName(param) === key)
  const repeated = method === 'PUT' ? inPath.filter(isField) : []
  const sent = [...at('field'), ...at('body')]
  const hasBody = sent.length > 0 || (bodyType && tool.params.some(({ place }) => place === 'field'))
  const [typeName = 'Content-Type', ownType] = headerIn(headers, 'content-type') ?? []
  const { body, type } = http.bodyTemplate
    ? { body: filledBody(http.bodyTemplate, ownType || bodyType, valueFor), type: bodyType || 'application/json' }
    : hasBody
      ? await bodyOf(bodyType || 'application/json', sent, repeated, folder)
      : NO_BODY
  if (type && (type.includes('boundary=') || !ownType)) headers[typeName] = type
  const separator = path.includes('?') ? '&' : '?'
  const address = http.baseUrl + path + (query.length > 0 ? separator + query.join('&') : '')
  return { address, headers, body: typeof body === 'string' ? inDeclaredCharset(body, headers[typeName]) : body }
}

/** Those that the document doesn't know go where most do. */
function placedValues(tool: Pick<ToolRecord, 'params' | 'mcp'>, params: ToolValues, http: HttpBinding): Placed[] {
  const schema = schemaOfParams(tool)
  const values = declaredMembers(params, schema, 'service')
  const isLeftOpen = ({ name, required }: ToolParam, value: unknown) =>
    !required && value !== null && isEmptyFor(value, fieldsOf(schema.properties)[name])
  // What somebody has written into the path counts more than where the document puts it.
  const pathKeys = tool.params.filter(({ place }) => place === 'path').map(outsideName)
  const nulls = tool.params.filter(({ name, orNull }) => orNull && (values[name] ?? '') === '')
  return Object.entries({ ...values, ...Object.fromEntries(nulls.map(({ name }) => [name, null])) }).flatMap(
    ([name, value]) => {
      const param = tool.params.find(each => each.name === name)
      if (value === undefined || (param && isLeftOpen(param, value))) return []
      const { place, style, explode, isFile } = param ?? {}
      const key = param ? outsideName(param) : name
      const usual = usualPlace(http, [key, name])
      const hasOwnPlace = place && (usual !== 'path' || pathKeys.includes(key))
      return { key, value, place: hasOwnPlace ? place : usual, style, explode, isFile }
    },
  )
}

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
