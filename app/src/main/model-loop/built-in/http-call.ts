/** `call_http_api`: one request to the service that is bound to a step. */

import { addressBelow, isWebAddress, withoutEndSlash } from '../../../shared/addresses'
import { fieldsOf } from '../../../shared/json'
import { asFailure, refusalIn } from '../../../shared/refusals'
import { answerText } from '../../../system/answer-text'
import { inDeclaredCharset } from '../../../system/body-charset'
import { refuseWithEmpty, saysNothing, takesOne } from '../../../system/deletions'
import { jsonLike, readableJson } from '../../../system/exact-json'
import { fetchWithKeys, RedirectError } from '../../../system/fetch-with-keys'
import { afterSending, isLostBehind, neverSent } from '../../../system/lost-answer'
import { fileIn, saveReceived } from '../../../system/received-files'
import { errorText } from '../../../system/util'
import { keyMask, maskAddress, withoutSecretsOf } from '../../connections/external/masking'
import { isQuestion } from '../outside-calls'
import type { ToolArguments } from './context'

const EXCHANGE_MS = 60_000
const MAX_RESPONSE_CHARS = 20_000
/** No encoding takes more than four bytes for a character, and .NET takes six for each that isn't ASCII. */
const MAX_RESPONSE_BYTES = 6 * MAX_RESPONSE_CHARS

const CUT = '\n…（接口返回的内容太长，到这里为止，后面的没有取回：不要当成全部结果，请加上筛选或分页参数分次取）'

export interface CalledService {
  baseUrl: string
  headers?: Record<string, string>
}

interface HttpCallResult {
  success: boolean
  /** 0 when no answer came. */
  status: number
  url: string
  response?: string
  /** Of a file that the service has sent. */
  path?: string
  error?: string
  mayBeDone?: true
  partlyDone?: true
}

interface Call {
  /** Where files go that the service sends. */
  folder?: string
  /** The JSON that the arguments came in. */
  written?: string
  timeoutMs?: number
  /** Of a step that has been stopped nothing more goes out. */
  stop?: AbortSignal | undefined
}

export async function execHttpCall(
  service: CalledService,
  args: ToolArguments,
  { folder, written = '', timeoutMs = EXCHANGE_MS, stop }: Call = {},
): Promise<HttpCallResult> {
  const method = String(args.method || 'GET').toUpperCase()
  const shownBase = maskAddress(service.baseUrl)
  const path = pathBelow([service.baseUrl, shownBase], String(args.path || '/'))
  if (path === undefined) {
    const error = `path 是别处的地址，没有调用：这里只能调用 ${shownBase} 的接口，path 只写它后面的部分`
    return { success: false, status: 0, url: maskAddress(String(args.path)), error }
  }
  const called = { service, method, url: addressBelow(shownBase, path) }
  let request: RequestInit | undefined
  let answer: Response | undefined
  try {
    if (method === 'DELETE' && !takesOne(path)) refuseWithEmpty(emptyFilters(path, args.body))
    request = requestOf(service, method, args.body, written)
    const timeout = AbortSignal.timeout(timeoutMs)
    const signal = stop ? AbortSignal.any([stop, timeout]) : timeout
    answer = await fetchWithKeys(addressBelow(service.baseUrl, path), { ...request, signal })
    return await resultOf(answer, called, folder)
  } catch (error) {
    return failureOf(error, called, request !== undefined, answer?.status)
  }
}

function requestOf({ headers: given }: CalledService, method: string, value: unknown, written: string) {
  const headers = new Headers(given)
  // Two methods are offered, but a model that knows the service may well choose PUT.
  const body = /^(GET|HEAD)$/.test(method) ? undefined : bodyOf(value, written)
  if (body !== undefined && !headers.has('Content-Type')) headers.set('Content-Type', 'application/json')
  return { method, headers, body: body && inDeclaredCharset(body, headers.get('Content-Type') ?? '') }
}

/** "force" alone says something, and "status=" doesn't. */
function emptyFilters(path: string, body: unknown): string[] {
  const [, query = ''] = path.replace(/#.*/s, '').split('?')
  const pairs = new URLSearchParams(
    query
      .split('&')
      .filter(pair => pair.includes('='))
      .join('&'),
  )
  const given = [...pairs, ...Object.entries(fieldsOf(body))]
  return given.flatMap(([name, value]) => (saysNothing(value) ? name : []))
}

interface Called {
  service: CalledService
  method: string
  /** As it may be shown. */
  url: string
}

const secretsIn = ({ baseUrl: url, headers }: CalledService) => ({ url, headers })

async function resultOf(
  answer: Response,
  { service, method, url }: Called,
  folder: string | undefined,
): Promise<HttpCallResult> {
  const { status, ok } = answer
  const file = ok ? fileIn(answer.headers, url) : undefined
  if (file && answer.body) {
    const { path, bytes, type } = await saveReceived(answer.body, file, folder)
    return { success: true, status, url, response: `接口返回了一个文件（${type}，${bytes} 字节），已保存`, path }
  }
  const { text, isCut } = await textOf(answer)
  const response = keyMask(secretsIn(service))(text)
  const refusal = ok ? refusalIn(response, !isQuestion(method, url)) : undefined
  const lost = isLostBehind(status) && afterSending(method, `接口返回 HTTP ${status}`)
  const failure = lost || (refusal && asFailure(refusal))
  const shown = isCut || response.length > MAX_RESPONSE_CHARS ? response.slice(0, MAX_RESPONSE_CHARS) + CUT : response
  return { success: ok && !failure, status, url, response: shown, ...failure }
}

/** `status` is that of an answer which broke off. */
function failureOf(error: unknown, { service, method, url }: Called, isOut: boolean, status = 0): HttpCallResult {
  const said = errorText(error).replaceAll(service.baseUrl, () => maskAddress(service.baseUrl))
  const reason = withoutSecretsOf(secretsIn(service), said)
  const told = status ? `响应未接收完整：${reason}` : reason
  const failure = !isOut || neverSent(error) ? { error: told } : afterSending(method, told)
  return { success: false, status: error instanceof RedirectError ? error.status : status, url, ...failure }
}

/**
 * Models also write out the whole address. Nothing for that of another service. Some services are one address, such as a
 * robot's or that of GraphQL, and take none that goes on with a slash.
 */
function pathBelow(bases: readonly string[], given: string): string | undefined {
  const isBelow = (base: string) => given.startsWith(base) && /^([/?]|$)/.test(given.slice(base.length))
  if (isWebAddress(given)) {
    const base = bases.map(withoutEndSlash).find(isBelow)
    return base === undefined ? undefined : given.slice(base.length)
  }
  // Without its slash a path could go on with the name of the host.
  return given.replace(/^\/?(?=\?|$)/, '').replace(/^(?![/?]|$)/, '/')
}

function bodyOf(body: unknown, written: string): string | undefined {
  if (body === undefined || body === null) return undefined
  return typeof body === 'string' ? body : jsonLike(written, body)
}

/** Of a long answer the rest is not even fetched. */
async function textOf({ body, headers }: Response): Promise<{ text: string; isCut: boolean }> {
  const pieces: Uint8Array[] = []
  let length = 0
  for await (const bytes of body ?? []) {
    pieces.push(bytes)
    length += bytes.length
    if (length > MAX_RESPONSE_BYTES) break
  }
  const isCut = length > MAX_RESPONSE_BYTES
  return { text: readableJson(answerText(Buffer.concat(pieces), headers, isCut), isCut), isCut }
}
