/** What a service has answered to a tool's request: a result, a file, or its reason for a refusal. */
import type { IncomingMessage } from 'node:http'
import { textOrJson } from '../../shared/json'
import { refusalIn } from '../../shared/refusals'
import type { HttpBinding, ToolInvokeResult } from '../../shared/tools'
import { answerText } from '../../system/answer-text'
import { exactJson } from '../../system/exact-json'
import { afterSending, changesSomething, isLostBehind } from '../../system/lost-answer'
import { fileIn, saveReceived } from '../../system/received-files'
import { redirectIn, wantsRepetition } from '../../system/redirects'
import { asText } from '../../system/util'
import type { keyMask } from '../connections/external/masking'
import { cut, failure } from './call'

const MAX_REPLY_BYTES = 4 * 1024 * 1024

export interface Call {
  http: HttpBinding
  /** It answers what it has found, and changes nothing. */
  isQuestion: boolean
  url: URL
  folder: string | undefined
  withoutKeys: ReturnType<typeof keyMask>
}

export const leadsTo = ({ statusCode = 0, headers }: IncomingMessage, from: URL): URL | undefined =>
  redirectIn(statusCode, headers.location, from)

export async function outcomeOf(
  response: IncomingMessage,
  { http, isQuestion, url, folder, withoutKeys }: Call,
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
  if (!hasSucceeded) return failedAnswer(http.method, status, leadsTo(response, url), withoutKeys, text)
  const raw = withoutKeys(exactJson(text) ?? undefined)
  const payload = raw ?? withoutKeys(text)
  const refusal = refusalIn(payload, !isQuestion)
  return {
    success: true,
    status,
    // Of a refusal everything counts: the part that a success would have is empty, and the reason stands beside it.
    ...chosenPart(payload, refusal ? '' : http.resultPath),
    refusal,
    ...(raw !== undefined && { raw }),
    bytes: bytes.length,
  }
}

/** `next` is where the service sends its caller instead. */
function failedAnswer(
  method: string,
  status: number,
  next: URL | undefined,
  withoutKeys: Call['withoutKeys'],
  text: string,
): ToolInvokeResult {
  const reason = `接口返回 HTTP ${status}`
  const place = next && withoutKeys(`指向 ${next}`)
  if (place && changesSomething(method)) {
    const told = `${reason}，${place}`
    return failure(told, { status, ...(!wantsRepetition(status) && afterSending(method, told)) })
  }
  const lost = isLostBehind(status) && afterSending(method, reason)
  return failure(reason, { status, body: place ?? cut(withoutKeys(text)), ...lost })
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

function chosenPart(payload: unknown, path: string): Pick<ToolInvokeResult, 'result' | 'note'> {
  const keys = path.split('.').flatMap(key => key.trim() || [])
  if (keys.length === 0) return { result: payload }
  const part = keys.reduce(
    (value, key) => (value && typeof value === 'object' ? Reflect.get(value, key) : undefined),
    payload,
  )
  if (part === undefined) return { note: `返回里没有「${path}」这一层，这里是整个返回`, result: payload }
  // Many services say with a number of their own why there is nothing.
  const note = `返回里的「${path}」是空的，整个返回是：${textOrJson(payload).slice(0, 500)}`
  return { ...(part === null && { note }), result: part }
}
