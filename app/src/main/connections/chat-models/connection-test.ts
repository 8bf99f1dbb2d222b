/**
 * Testing a chat-model connection. Refusals and failures are answers that the dialog shows; nothing is thrown.
 */
import type { ModelTestResult } from '../../../shared/connections/chat-models'
import { ZHIPU_API_PAAS } from '../../../shared/connections/providers'
import { errorText } from '../../../system/util'
import { type BackendClient, withSession } from '../backend/dsh-client'
import { requestChat, withoutKey } from './chat-request'
import { readChatAnswer } from './chat-stream'
import { PI_AI_NAMESPACE } from './credentials'
import { fitsHeader, mistakenAddress, networkHint, refusalHint, USUAL_ADDRESSES } from './hints'

/**
 * Limits one attempt, the reading of its answer included. A request sent again in another form
 * gets the full time anew.
 */
const TIMEOUT_MS = 30_000

/**
 * `baseURL`, `api` and `apiKey` may be empty: the direct test refuses to run without an address or
 * a key, while discovery leaves empty members out of its request.
 */
interface Connection {
  provider: string
  model: string
  apiKey: string
  baseURL: string
  api: string
}

const failed = (error: string): ModelTestResult => ({ ok: false, error })

/** Asks the provider itself for one token. */
export async function testDirectly(
  { model, apiKey, baseURL }: Connection,
  timeoutMs = TIMEOUT_MS,
): Promise<ModelTestResult> {
  if (!apiKey) return failed('请填写 API 密钥')
  // Checked before anything is sent, since `fetch` throws on a header value with characters beyond
  // Latin-1.
  if (!fitsHeader(apiKey)) return failed('API 密钥含有中文或不可见字符，请重新填写')
  if (!baseURL) return failed(`请填写接口地址（baseURL），如 ${ZHIPU_API_PAAS}`)
  const mistake = mistakenAddress(baseURL)
  if (mistake) return failed(mistake)
  try {
    const request = { messages: [{ role: 'user', content: 'ping' }], max_tokens: 1 }
    // With a patience of 0 even a pause of 0 ms is too long (0 + 0 < 0 is false), so a busy
    // provider's refusal is shown at once. `attempt` is a function because a signal that has timed
    // out can't be used again.
    const patience = { attempt: () => AbortSignal.timeout(timeoutMs), patienceMs: 0 }
    const answer = await requestChat({ baseURL, apiKey, model }, request, patience)
    // `requestChat` masks the key in refusals only; a body with status 200 arrives as it was sent.
    // Masking has to come before the cut to 200 characters, which could leave part of a key that
    // no longer matches.
    const text = withoutKey(await answer.text(), apiKey)
    if (answer.ok && (await isAnswer(text))) return { ok: true, models: [model] }
    const hint = hintFor(baseURL, answer, text)
    return failed(`HTTP ${answer.status}：${text.slice(0, 200)}${hint && `\n（提示：${hint}）`}`)
  } catch (error) {
    return failed(errorText(error) + networkHint(error))
  }
}

/** Web pages and gateways answer anything with status 200. */
const isAnswer = (text: string): Promise<boolean> =>
  readChatAnswer(new Blob([text]).stream(), () => {}).then(
    () => true,
    () => false,
  )

function hintFor(address: string, { ok, status }: Response, text: string): string {
  const hint = refusalHint(address, text)
  if (hint) return hint
  // An `ok` response gets here only if its body was no chat answer. So 200 with a web page and 404
  // both lead to the hint about the address, while 500 gets none.
  if (ok || [403, 404, 405].includes(status)) return `该地址可能不是 API 接口地址而是网页地址。${USUAL_ADDRESSES}`
  return status === 401 ? 'HTTP 401 通常表示 API 密钥无效或未填写正确' : ''
}

/** The backend's own provider is tested by whether a session could use the model. */
export async function testRoutable(dsh: BackendClient, { provider, model }: Connection): Promise<ModelTestResult> {
  const {
    groups = [],
    failures = [],
    routable,
  } = await withSession(dsh, sessionId =>
    dsh.rpc<{ groups?: { models?: { id: string }[] }[]; failures?: { message: string }[]; routable?: boolean }>(
      'session.models',
      { sessionId },
    ),
  )
  const models = groups.flatMap(group => group.models ?? []).map(({ id }) => id)
  // A reply without `routable` is judged by the list alone; only an explicit false overrules a
  // model that is listed.
  if (routable !== false && models.includes(model)) return { ok: true, models }
  const reasons = failures.map(({ message }) => message).join('; ')
  // With no failures `reasons` is an empty string, and the general sentence takes its place.
  return failed(reasons || `模型 ${model} 不可路由（provider: ${provider}）`)
}

/** Any other provider is tested by whether the backend can list its models. */
export async function testDiscovery(
  dsh: BackendClient,
  { provider, baseURL, api, apiKey }: Connection,
): Promise<ModelTestResult> {
  const { models = [] } = await dsh.rpc<{ models?: { id?: string; name?: string }[] }>('llm.discoverModels', {
    settingsNs: PI_AI_NAMESPACE,
    provider,
    ...(baseURL && { baseURL }),
    ...(api && { api }),
    ...(apiKey && { apiKey }),
  })
  // An entry without an id goes by its name, and one with neither vanishes, as `flatMap` flattens
  // the empty array: [{ id: 'a' }, { name: 'b' }, {}] gives ['a', 'b'].
  return { ok: true, models: models.flatMap(({ id, name }) => id || name || []) }
}
