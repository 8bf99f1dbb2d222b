/** The request of an imported interface: each parameter goes where its document puts it. */
import { readFile } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { addressBelow } from '../../shared/addresses'
import { isRecord } from '../../shared/json'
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
import { errorText } from '../../system/util'
import { filledBody, PLACEHOLDER } from './body-template'
import { filledRoute, type HttpRequest, headerIn } from './http-request'
import { schemaOfParams } from './param-schema'
import { usualPlace } from './required-values'
import { inHeader, inUrl, joined, pairsOf, plain, type Sent } from './value-styles'

/**
 * One parameter's value with the place it was given. The key is the name that the service knows,
 * not the tool's own.
 */
interface Placed extends Sent {
  place: ParamPlace
  isFile: boolean | undefined
}

/**
 * Zero and false are values and are sent; only undefined, null and the empty text count as
 * nothing.
 */
const isLeftOut = ({ value }: Sent): boolean => value === undefined || value === null || value === ''

type Placing = Pick<ToolRecord, 'params' | 'mcp'>

/** `folder` is where relative paths of files start. */
export async function placedRequest(
  http: HttpBinding,
  tool: Placing,
  params: ToolValues,
  folder = '',
): Promise<HttpRequest> {
  // Every value gets its place once, and path, query, headers and body then each pick their own
  // from the same list. The path is filled before the body is made, so a missing path value fails
  // before a file is read.
  const placed = placedValues(tool, params, http)
  const path = filledPath(http, tool.params, placed)
  const query = placed.flatMap(param => (param.place !== 'query' || isLeftOut(param) ? [] : pairsOf(param)))
  const headers = headersWith(placed, http.headers)
  // The name comes back as the headers already spell it. A type that is set further down thus
  // replaces that entry instead of standing beside it as a second one in other letters.
  const [typeName = 'Content-Type', ownType] = headerIn(headers, 'content-type') ?? []
  const { body, type } = http.bodyTemplate
    ? writtenBody(http, tool.params, placed, ownType)
    : await bodyFrom(http, tool.params, placed, folder)
  // A header of the tool's own wins over the type of the body, except for multipart: its boundary
  // is made together with the bytes, and nobody could split the body by another one. An empty type
  // sets nothing.
  if (type && (type.includes('boundary=') || !ownType)) headers[typeName] = type
  // The path may carry a query already: "/x?a=1" with the pair b=2 becomes "/x?a=1&b=2".
  const separator = path.includes('?') ? '&' : '?'
  const address = addressBelow(http.baseUrl, path) + (query.length > 0 ? separator + query.join('&') : '')
  return { address, headers, body: typeof body === 'string' ? inDeclaredCharset(body, headers[typeName]) : body }
}

/** A placeholder may have either of a parameter's names. */
const paramNamed = (name: string, params: readonly ToolParam[]): ToolParam | undefined =>
  params.find(param => outsideName(param) === name) ?? params.find(param => param.name === name)

/**
 * Placeholders are filled only from values that were placed in the path.
 */
function filledPath({ path, method }: HttpBinding, params: readonly ToolParam[], placed: readonly Placed[]): string {
  const inPath = placed.filter(({ place }) => place === 'path')
  const fill = (_whole: string, name: string) => {
    const declared = paramNamed(name, params)
    // The placeholder may say user_id where the value is kept under user-id, so both are compared
    // by the outside name. A placeholder that no parameter declares is looked up as it is written.
    const param = inPath.find(({ key }) => key === (declared ? outsideName(declared) : name))
    if (param && !isLeftOut(param)) return joined(param, inUrl)
    // Without it, a deletion would take all.
    if (method === 'GET' && declared && declared.place !== 'path' && !declared.required) return ''
    throw new Error(`路径参数 ${name} 不能为空，请求没有发出`)
  }
  // Some documents tell operations of one address apart by what follows a "#".
  return filledRoute(path.replace(/#.*/, ''), segment => segment.replace(PLACEHOLDER, fill))
}

function headersWith(placed: readonly Placed[], own: Record<string, string>): Record<string, string> {
  // A copy, since the parameters are written into it and the binding's own headers have to stay as
  // they are for the next call.
  const headers = { ...own }
  const said = placed.filter(param => !isLeftOut(param))
  for (const param of said) if (param.place === 'header') headers[param.key] = joined(param, inHeader)
  const cookies = said.flatMap(param => (param.place === 'cookie' ? pairsOf({ explode: false, ...param }) : []))
  if (cookies.length > 0) {
    // Cookies share one header, so new ones are added to the stored text: "a=1" and "b=2" give
    // "a=1; b=2".
    const [name = 'Cookie', stored] = headerIn(headers, 'cookie') ?? []
    headers[name] = [stored, ...cookies].filter(Boolean).join('; ')
  }
  return headers
}

/** By hand, as a template. */
function writtenBody(
  { bodyTemplate, bodyType }: HttpBinding,
  params: readonly ToolParam[],
  placed: readonly Placed[],
  ownType: string | undefined,
): Body {
  // An unknown placeholder gives undefined, and a known parameter without a value gives an object
  // whose value is undefined, so the template can tell the two apart.
  const valueFor = (name: string) => {
    const param = paramNamed(name, params)
    return param && { value: placed.find(({ key }) => key === outsideName(param))?.value }
  }
  // The template is filled for the type that will really be sent, the header's before the
  // binding's. The type returned counts only where no such header exists.
  return { body: filledBody(bodyTemplate, ownType || bodyType, valueFor), type: bodyType || 'application/json' }
}

async function bodyFrom(
  { method, bodyType }: HttpBinding,
  params: readonly ToolParam[],
  placed: readonly Placed[],
  folder: string,
): Promise<Body> {
  // These are the declared fields, whether or not the call has values for them.
  const fields = params.filter(({ place }) => place === 'field').map(outsideName)
  const sent = [...placed.filter(({ place }) => place === 'field'), ...placed.filter(({ place }) => place === 'body')]
  // Without values there is no body and no type, unless the interface names a body type and
  // declares fields: then JSON still goes out as {}.
  if (sent.length === 0 && !(bodyType && fields.length > 0)) return { body: '', type: '' }
  // Whoever replaces a record says its number in the path and in the body.
  const repeated = placed.filter(({ place, key }) => method === 'PUT' && place === 'path' && fields.includes(key))
  return bodyOf(bodyType || 'application/json', sent, repeated, folder)
}

/** Those that the document doesn't know go where most do. */
function placedValues(tool: Placing, params: ToolValues, http: HttpBinding): Placed[] {
  // From here on the values are keyed by the tool's own names, and the outside name is only looked
  // up when a value is placed.
  const values = declaredMembers(params, schemaOfParams(tool), 'service')
  // A whole body is one also without any field.
  const whole = tool.params.find(({ place }) => place === 'body')
  // An object that was given but has nothing left in the declared values is still sent, as {}.
  if (whole && isRecord(params[whole.name])) values[whole.name] ??= {}
  // What somebody has written into the path counts more than where the document puts it.
  const pathKeys = tool.params.filter(({ place }) => place === 'path').map(outsideName)
  // For these parameters an empty or absent value means null. It is spread last, over the empty
  // text, and reaches a JSON body, while path, query and headers leave it out.
  const nulls = tool.params.filter(({ name, orNull }) => orNull && (values[name] ?? '') === '')
  return Object.entries({ ...values, ...Object.fromEntries(nulls.map(({ name }) => [name, null])) }).flatMap(
    ([name, value]) => {
      const param = tool.params.find(each => each.name === name)
      if (value === undefined) return []
      const { place, style, explode, isFile } = param ?? {}
      const key = param ? outsideName(param) : name
      const usual = usualPlace(http, [key, name])
      // The declared place gives way only when the usual one is the path and no parameter with
      // this key is declared there. With an id declared in the path and another as a field, the
      // field stays in the body.
      const hasOwnPlace = place && (usual !== 'path' || pathKeys.includes(key))
      return { key, value, place: hasOwnPlace ? place : usual, style, explode, isFile }
    },
  )
}

interface Body {
  body: string | Uint8Array
  type: string
}

async function bodyOf(
  type: string,
  sent: readonly Placed[],
  repeated: readonly Placed[],
  folder: string,
): Promise<Body> {
  // A whole body goes before single fields, which aren't sent beside it.
  const whole = sent.find(({ place }) => place === 'body')
  if (whole?.isFile) return { body: await bytesOf(whole, folder), type }
  if (whole && !/form/.test(type))
    return { body: /json/.test(type) ? JSON.stringify(whole.value) : plain(whole.value), type }
  // For a form the members of the whole body become its fields, each with the body's style: {a: 1,
  // b: 2} is sent as a and b.
  const fields = whole ? Object.entries(Object(whole.value)).map(([key, value]) => ({ ...whole, key, value })) : sent
  // A form has no word for null.
  const filled = fields.filter(({ value }) => value !== null)
  // Has to be asked before the next line, as "multipart/form-data" contains "form" too.
  if (/multipart/.test(type)) return multipart(filled, folder)
  if (/form/.test(type)) return { body: filled.flatMap(pairsOf).join('&'), type }
  // Of equal keys the last one wins, so a field's own value beats the one repeated from the path.
  // Nulls stay in, since JSON can say them.
  const entries = [...repeated, ...fields].map(({ key, value }) => [key, value])
  return { body: JSON.stringify(Object.fromEntries(entries)), type }
}

async function multipart(fields: readonly Placed[], folder: string): Promise<Body> {
  const form = new FormData()
  for (const field of fields) {
    // A list becomes one part for each item, all under the same key.
    for (const value of Array.isArray(field.value) ? field.value : [field.value]) {
      // An empty path would resolve to the folder itself, and reading that fails.
      if (field.isFile && value === '') continue
      if (field.isFile)
        form.append(field.key, new Blob([await bytesOf({ ...field, value }, folder)]), basename(String(value)))
      else form.append(field.key, plain(value))
    }
  }
  // The response chooses the boundary while it writes the form, so bytes and type must come from
  // the same one.
  const written = new Response(form)
  return { body: new Uint8Array(await written.arrayBuffer()), type: written.headers.get('content-type')! }
}

async function bytesOf({ key, value }: Sent, folder: string): Promise<Uint8Array<ArrayBuffer>> {
  try {
    // An absolute path ignores the folder; a relative one starts there.
    return new Uint8Array(await readFile(resolve(folder, String(value))))
  } catch (error) {
    throw new Error(`参数「${key}」要填一个能读取的文件，请求没有发出：${errorText(error)}`)
  }
}
