/** An HTTP tool is one request. No redirect is followed, so its headers reach no address but its own. */
import { request as requestHttp } from 'node:http'
import { request as requestHttps } from 'node:https'
import { isWebAddress } from '../../shared/addresses'
import { parseJson } from '../../shared/json'
import type { HttpBinding, ToolInvokeResult, ToolParam, ToolRecord, ToolValues } from '../../shared/tools'
import { asText, errorText } from '../../system/util'
import { keyMask } from '../connections/external/masking'
import { beginningOf, cut, failure, STOPPED, secondsOf } from './call'
import { requestOf } from './http-request'
import { timeoutOf } from './validation'

const MAX_REPLY_CHARS = 4 * 1024 * 1024

export const clientFor = ({ protocol }: URL) => (protocol === 'https:' ? requestHttps : requestHttp)

export async function callHttp(tool: ToolRecord, params: ToolValues, signal: AbortSignal): Promise<ToolInvokeResult> {
  const { http } = tool
  if (!http || !isWebAddress(http.baseUrl)) return failure('该工具缺少有效的基地址（baseUrl）')
  const { address, headers, body } = requestOf(http, tool.params, params)
  let url: URL
  try {
    url = new URL(address)
  } catch (error) {
    return failure(`接口地址无法解析：${errorText(error)}`)
  }
  const timeout = timeoutOf(tool)
  const withoutKeys = keyMask(givenTo(http, tool.params))
  return new Promise(resolve => {
    const fail = (error: unknown) => resolve(failure(signal.aborted ? STOPPED : `接口调用失败：${reasonOf(error)}`))
    try {
      const request = clientFor(url)(url, { method: http.method, headers, timeout, signal }, response => {
        const finish = () => resolve(outcomeOf(response.statusCode ?? 0, text(), http.resultPath, withoutKeys))
        // Nothing more of it would be kept, and it may have no end.
        const text = beginningOf(response, MAX_REPLY_CHARS, () => {
          finish()
          request.destroy()
        })
        response.on('end', finish).on('error', () => fail(new Error('回复没传完，连接就中断了')))
      })
      request.on('error', fail).on('timeout', () => {
        resolve(failure(`接口调用超时（${secondsOf(timeout)} 秒）`))
        request.destroy()
      })
      request.end(body || undefined)
    } catch (error) {
      fail(error)
    }
  })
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
      asText(bodyTemplate).matchAll(/([\w-]+)"?\s*[:=]\s*"?([^"&{}]+)/g),
      ([, name, value]) => [name!, value] as const,
    ),
  ],
})

function outcomeOf(
  status: number,
  text: string,
  resultPath: string,
  withoutKeys: ReturnType<typeof keyMask>,
): ToolInvokeResult {
  if (status < 200 || status > 299) return failure(`接口返回 HTTP ${status}`, { status, body: cut(withoutKeys(text)) })
  const raw = withoutKeys(parseJson(text) ?? undefined)
  const payload = raw ?? withoutKeys(text)
  const picked = pickResult(payload, resultPath)
  return {
    success: true,
    status,
    result: picked === undefined ? payload : picked,
    ...(raw !== undefined && { raw }),
    bytes: Buffer.byteLength(text),
  }
}

function pickResult(payload: unknown, path: string): unknown {
  const keys = path.split('.').flatMap(key => key.trim() || [])
  return keys.reduce(
    (value, key) => (value && typeof value === 'object' ? Reflect.get(value, key) : undefined),
    payload,
  )
}
