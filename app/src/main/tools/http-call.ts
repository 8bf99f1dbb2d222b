/**
 * An HTTP tool is one request. Where the service has taken it, no redirect is followed; where it wants the same at another
 * address of its own, it gets it there. So the tool's headers reach no other service.
 */
import { type ClientRequest, type IncomingMessage, request as requestHttp } from 'node:http'
import { request as requestHttps } from 'node:https'
import { isWebAddress } from '../../shared/addresses'
import { textOrJson } from '../../shared/json'
import {
  type HttpBinding,
  reportedFailure,
  type ToolInvokeResult,
  type ToolParam,
  type ToolRecord,
  type ToolValues,
} from '../../shared/tools'
import { answerText } from '../../system/answer-text'
import { agentFor } from '../../system/company-network'
import { exactJson } from '../../system/exact-json'
import { afterSending, changesSomething, isLostBehind, neverSent } from '../../system/lost-answer'
import { fileIn, saveReceived } from '../../system/received-files'
import { isSameService, redirectIn, wantsRepetition } from '../../system/redirects'
import { asText, errorText } from '../../system/util'
import { keyMask } from '../connections/external/masking'
import { cut, failure, type InvokeContext, STOPPED, secondsOf } from './call'
import { type HttpRequest, requestOf } from './http-request'
import { placedRequest } from './placed-request'
import { timeoutOf } from './validation'

const MAX_REPLY_BYTES = 4 * 1024 * 1024
const MAX_MOVES = 5

export const clientFor = ({ protocol }: URL) => (protocol === 'https:' ? requestHttps : requestHttp)

interface Call {
  http: HttpBinding
  url: URL
  folder: string | undefined
  withoutKeys: ReturnType<typeof keyMask>
}

export async function callHttp(
  tool: ToolRecord,
  params: ToolValues,
  { workDir, filesDir, signal }: InvokeContext,
): Promise<ToolInvokeResult> {
  const { http } = tool
  if (!http || !isWebAddress(http.baseUrl)) return failure('该工具缺少有效的基地址（baseUrl）')
  const folder = workDir || filesDir
  const request =
    http.bodyType === undefined ? requestOf(http, tool, params) : await placedRequest(http, tool, params, folder)
  let url: URL
  try {
    url = new URL(request.address)
  } catch (error) {
    return failure(`接口地址无法解析：${errorText(error)}`)
  }
  const call: Call = { http, url, folder, withoutKeys: keyMask(givenTo(http, tool.params)) }
  return exchange(call, request, timeoutOf(tool), signal)
}

async function exchange(
  call: Call,
  { headers, body }: HttpRequest,
  timeout: number,
  signal: AbortSignal | undefined,
): Promise<ToolInvokeResult> {
  const { method } = call.http
  const length = body.length > 0 && { 'Content-Length': Buffer.byteLength(body) }
  let silence: NodeJS.ErrnoException | undefined
  let request: ClientRequest | undefined
  const send = async (url: URL): Promise<IncomingMessage> => {
    const options = { method, headers: { ...headers, ...length }, timeout, signal, agent: agentFor(url) }
    const sent = clientFor(url)(url, options)
    request = sent
    return new Promise((resolve, reject) => {
      sent.on('response', resolve).on('error', reject)
      // An answer that stalls ends too.
      sent.on('timeout', () => {
        silence = new Error(`接口调用超时（${secondsOf(timeout)} 秒）`)
        if (sent.socket?.connecting) silence.syscall = 'connect'
        sent.destroy()
      })
      sent.end(body.length > 0 ? body : undefined)
    })
  }
  try {
    let { url } = call
    let response = await send(url)
    for (let moves = 0; moves < MAX_MOVES; moves++) {
      const next = leadsTo(response, url)
      if (!next || !wantsRepetition(response.statusCode!) || !isSameService(url, next)) break
      response.destroy()
      url = next
      response = await send(url)
    }
    return await outcomeOf(response, { ...call, url })
  } catch (error) {
    const reason = signal?.aborted ? STOPPED : (silence?.message ?? `接口调用失败：${reasonOf(error)}`)
    return !request || neverSent(silence ?? error)
      ? failure(reason)
      : { success: false, ...afterSending(method, reason) }
  } finally {
    request?.destroy()
  }
}

/** A host with several addresses fails once for each, and says nothing itself. */
const reasonOf = (error: unknown): string => errorText(error instanceof AggregateError ? error.errors.at(-1) : error)

/** What the tool itself brings along. What a caller hands over it may want back. */
const givenTo = ({ baseUrl, path, headers, bodyTemplate }: HttpBinding, params: readonly ToolParam[]) => ({
  url: baseUrl + path,
  headers,
  others: [
    ...params.map(param => [param.orig || param.name, param.default] as const),
    ...Array.from(
      asText(bodyTemplate).matchAll(/(?<![\w-])([\w-]+)"?\s*[:=]\s*"?([^"&{}]+)/g),
      ([, name, value]) => [name!, value] as const,
    ),
  ],
})

const leadsTo = ({ statusCode = 0, headers }: IncomingMessage, from: URL): URL | undefined =>
  redirectIn(statusCode, headers.location, from)

async function outcomeOf(
  response: IncomingMessage,
  { http, url, folder, withoutKeys }: Call,
): Promise<ToolInvokeResult> {
  const status = response.statusCode ?? 0
  const hasSucceeded = status >= 200 && status <= 299
  const headers = new Headers()
  for (const [name, value] of Object.entries(response.headers)) headers.set(name, asText(value))
  const file = hasSucceeded ? fileIn(headers, url.href) : undefined
  if (file) {
    const saved = await saveReceived(response, file, folder)
    return { success: true, status, result: saved, path: saved.path, bytes: saved.bytes }
  }

  const bytes = await wholeOf(response)
  if (!bytes) return failure(tooBig(http.method), { status })
  const text = answerText(bytes, headers)
  if (!hasSucceeded) {
    const reason = `接口返回 HTTP ${status}`
    const next = leadsTo(response, url)
    const place = next && withoutKeys(`指向 ${next}`)
    if (place && changesSomething(http.method)) {
      const told = `${reason}，${place}`
      return wantsRepetition(status)
        ? failure(told, { status })
        : { success: false, status, ...afterSending(http.method, told) }
    }
    const lost = isLostBehind(status) ? afterSending(http.method, reason) : undefined
    return failure(reason, { status, body: place ?? cut(withoutKeys(text)), ...lost })
  }
  const raw = withoutKeys(exactJson(text) ?? undefined)
  const payload = raw ?? withoutKeys(text)
  return {
    success: true,
    status,
    ...chosenPart(payload, http.resultPath),
    ...(raw !== undefined && { raw }),
    bytes: bytes.length,
  }
}

/** Nothing for one that is too long: half of an answer is a wrong one. */
async function wholeOf(response: IncomingMessage): Promise<Uint8Array | undefined> {
  const pieces: Buffer[] = []
  let length = 0
  try {
    for await (const piece of response) {
      length += piece.length
      if (length > MAX_REPLY_BYTES) return undefined
      pieces.push(piece)
    }
  } catch {
    throw new Error('回复没传完，连接就中断了')
  }
  return Buffer.concat(pieces)
}

const tooBig = (method: string): string =>
  method === 'GET'
    ? '接口返回的内容超过 4 MB，没有采用（只取一半会让结果出错）：请加上筛选或分页参数，分几次取'
    : '接口已经执行，但返回的内容超过 4 MB，没有采用（只取一半会让结果出错）'

/** Of a refusal everything counts: the part that a success would have is empty, and the reason stands beside it. */
function chosenPart(payload: unknown, path: string): Pick<ToolInvokeResult, 'result' | 'note'> {
  const keys = path.split('.').flatMap(key => key.trim() || [])
  if (keys.length === 0 || reportedFailure(payload)) return { result: payload }
  const part = keys.reduce(
    (value, key) => (value && typeof value === 'object' ? Reflect.get(value, key) : undefined),
    payload,
  )
  if (part === undefined) return { note: `返回里没有「${path}」这一层，这里是整个返回`, result: payload }
  // Many services say with a number of their own why there is nothing.
  const note = `返回里的「${path}」是空的，整个返回是：${textOrJson(payload).slice(0, 500)}`
  return { ...(part === null && { note }), result: part }
}
