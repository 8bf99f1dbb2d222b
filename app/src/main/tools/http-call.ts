/**
 * An HTTP tool is one request. Where the service has taken it, no redirect is followed; where it wants the same at another
 * address of its own, it gets it there. So the tool's headers reach no other service.
 */
import type { ClientRequest, IncomingMessage } from 'node:http'
import { isWebAddress } from '../../shared/addresses'
import type { HttpBinding, ToolInvokeResult, ToolParam, ToolRecord, ToolValues } from '../../shared/tools'
import { requestTo } from '../../system/company-network'
import { afterSending, changesSomething, neverSent } from '../../system/lost-answer'
import { isSameService, wantsRepetition } from '../../system/redirects'
import { asText, errorText } from '../../system/util'
import { keyMask } from '../connections/external/masking'
import { isQuestion } from '../model-loop/outside-calls'
import { failure, type InvokeContext, STOPPED, secondsOf } from './call'
import { type Call, leadsTo, outcomeOf } from './http-answer'
import { type HttpRequest, requestOf } from './http-request'
import { placedRequest } from './placed-request'
import { timeoutOf } from './validation'

const MAX_MOVES = 5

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
  const call: Call = {
    http,
    isQuestion: isQuestion(http.method, http.path, tool.name),
    url,
    folder,
    withoutKeys: keyMask(givenTo(http, tool.params)),
  }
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
    const sent = requestTo(url, { method, headers: { ...headers, ...length }, timeout, signal })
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
      if (!next || !isSameService(url, next)) break
      if (!wantsRepetition(response.statusCode!) && (changesSomething(method) || !isWithSlash(next, url))) break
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

/** Earlier versions have stored addresses without the slash at their end. */
const isWithSlash = (one: URL, other: URL): boolean =>
  one.pathname === `${other.pathname}/` && one.search === other.search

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
