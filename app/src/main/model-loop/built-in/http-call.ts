/** `call_http_api`: one request to the service that is bound to a step. */
import { answerText } from '../../../system/answer-text'
import { fetchWithKeys } from '../../../system/fetch-with-keys'
import { errorText } from '../../../system/util'
import { keyMask, maskAddress, withoutSecretsOf } from '../../connections/external/masking'
import type { ToolArguments } from './context'

const EXCHANGE_MS = 60_000
const MAX_RESPONSE_CHARS = 20_000
/** No encoding takes more than four bytes for a character. */
const MAX_RESPONSE_BYTES = 4 * MAX_RESPONSE_CHARS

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
  error?: string
}

export async function execHttpCall(
  service: CalledService,
  args: ToolArguments,
  timeoutMs = EXCHANGE_MS,
): Promise<HttpCallResult> {
  const method = String(args.method || 'GET').toUpperCase()
  // Without its slash a path could go on with the name of the host.
  const path = String(args.path || '/').replace(/^(?!\/)/, '/')
  const shownBase = maskAddress(service.baseUrl)
  const url = shownBase + path
  const given = { url: service.baseUrl, headers: service.headers }
  let status = 0
  try {
    const headers = new Headers(service.headers)
    const body = method === 'POST' ? bodyOf(args.body) : undefined
    if (body !== undefined && !headers.has('Content-Type')) headers.set('Content-Type', 'application/json')
    const signal = AbortSignal.timeout(timeoutMs)
    const answer = await fetchWithKeys(service.baseUrl + path, { method, headers, body, signal })
    status = answer.status
    return {
      success: answer.ok,
      status,
      url,
      response: keyMask(given)(await beginningOf(answer)).slice(0, MAX_RESPONSE_CHARS),
    }
  } catch (error) {
    const reason = withoutSecretsOf(
      given,
      errorText(error).replaceAll(service.baseUrl, () => shownBase),
    )
    return { success: false, status, url, error: status ? `响应未接收完整：${reason}` : reason }
  }
}

function bodyOf(body: unknown): string | undefined {
  if (body === undefined || body === null) return undefined
  return typeof body === 'string' ? body : JSON.stringify(body)
}

/** The rest is not even fetched. */
async function beginningOf({ body, headers }: Response): Promise<string> {
  const pieces: Uint8Array[] = []
  let length = 0
  for await (const bytes of body ?? []) {
    pieces.push(bytes)
    length += bytes.length
    if (length > MAX_RESPONSE_BYTES) break
  }
  return answerText(Buffer.concat(pieces), headers, length > MAX_RESPONSE_BYTES)
}
