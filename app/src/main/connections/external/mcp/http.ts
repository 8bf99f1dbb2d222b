/** A server at an address: each message is a POST, and its answer is JSON or a stream of events. */
import { fetchWithKeys } from '../../../../system/fetch-with-keys'
import { isLostBehind, neverSent } from '../../../../system/lost-answer'
import { errorText } from '../../../../system/util'
import { maskAddress, withoutSecretsOf } from '../masking'
import {
  type Channel,
  decode,
  encode,
  isAnswer,
  type McpSettings,
  type Message,
  type Request,
  reply,
  UnansweredError,
} from './channel'

const EXCHANGE_MS = 120_000

/** So servers answer that have forgotten the session, and others whose tool doesn't like its arguments. */
export class RefusedError extends Error {}

/** The server has been restarted, and has done nothing of what it was asked. */
export class SessionLostError extends RefusedError {}

export class HttpChannel implements Channel {
  isOpen = true
  private readonly _url: string
  private _sessionId = ''

  constructor(private readonly _settings: McpSettings) {
    if (!_settings.url) throw new Error('MCP HTTP 服务未填写 URL')
    this._url = _settings.url
  }

  async ask(request: Request): Promise<Message> {
    const hadSession = this._sessionId !== ''
    const response = await this._post(request)
    const body = await response.text().catch(() => '')
    const { ok, status, statusText } = response
    if (!ok) {
      const isRefused = hadSession && (status === 400 || status === 404)
      const Refusal = refusesSession(status, body, request) ? SessionLostError : RefusedError
      const Failure = isRefused ? Refusal : isLostBehind(status) ? UnansweredError : Error
      throw new Failure(`MCP HTTP ${status}：${withoutSecretsOf(this._settings, body).slice(0, 300) || statusText}`)
    }
    const messages = messagesIn(body.trim())
    for (const message of messages) reply(this, message)
    const answers = messages.filter(isAnswer)
    // Some servers answer without an id.
    const answer = answers.findLast(({ id }) => id === request.id) ?? answers[0]
    if (!answer) throw new UnansweredError(`MCP 服务未返回结果（${request.method}）`)
    return answer
  }

  async tell(message: Message): Promise<void> {
    try {
      await (await this._post(message)).body?.cancel()
    } catch {
      // The next request finds out what is wrong.
    }
  }

  /** What is under way goes on. */
  async close(): Promise<void> {
    this.isOpen = false
  }

  private async _post(message: Message): Promise<Response> {
    try {
      const headers = new Headers({ 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' })
      for (const [name, value] of Object.entries(this._settings.headers ?? {})) headers.set(name, value)
      if (this._sessionId) headers.set('Mcp-Session-Id', this._sessionId)
      const signal = AbortSignal.timeout(EXCHANGE_MS)
      const response = await fetchWithKeys(this._url, { method: 'POST', headers, body: encode(message), signal })
      this._sessionId = response.headers.get('mcp-session-id') || this._sessionId
      return response
    } catch (error) {
      // An address or a header that can't be sent is quoted whole.
      const reason = errorText(error).replaceAll(this._url, () => maskAddress(this._url))
      const Failure = neverSent(error) ? Error : UnansweredError
      throw new Failure(withoutSecretsOf(this._settings, reason))
    }
  }
}

const SESSION = /session|会话/i

/** By the protocol a 404 ends the session. Many servers answer 400 instead, and say why. */
function refusesSession(status: number, body: string, { id, params }: Request): boolean {
  // Who books sessions speaks of them too.
  const isNamed = SESSION.test(body) && !SESSION.test(JSON.stringify(params))
  return isNamed || (status === 404 && decode(body.trim())?.id !== id)
}

function messagesIn(body: string): Message[] {
  const payloads = body.startsWith('{')
    ? [body]
    : body
        .split('\n')
        .map(line => line.trim())
        .filter(line => line.startsWith('data:'))
        .map(line => line.slice('data:'.length).trim())
  return payloads.flatMap(payload => decode(payload) ?? [])
}
