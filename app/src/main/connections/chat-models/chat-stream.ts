/**
 * Reads the answer of a chat-completions endpoint: a stream of events, or one JSON value from endpoints that don't
 * stream, however the network cuts the bytes.
 */

import { parseObject } from '../../../shared/json'
import { reportedFailure } from '../../../shared/refusals'
import { randomHex } from '../../../system/util'
import { readContent } from './content'
import { limitHint, NotAnAnswerError } from './error-messages'
import { kindReported, ModelFailure } from './failure'
import { TIMED_OUT_HINT } from './hints'
import { isSpent } from './provider-words'
import { SpokenThoughts } from './spoken-thoughts'

export interface ToolCall {
  id: string
  type: 'function'
  function: { name: string; arguments: string }
}

export interface Usage {
  prompt_tokens?: number
  completion_tokens?: number
  total_tokens?: number
}

export interface ChatAnswer {
  text: string
  /** What the model thought before it answered. */
  reasoning: string
  calls: ToolCall[]
  /** Why the model stopped; empty when it didn't say. */
  finishReason: string
  usage: Usage | null
}

export type OnDelta = (type: 'text-delta' | 'reasoning-delta', text: string) => void

/** Hears the pieces of calls. Only their end shows what is called. */
export type OnCall = (piece: string) => void

interface CallPiece {
  index?: number
  id?: string
  function?: { name?: string; arguments?: string | object }
}

interface MessagePiece {
  content?: unknown
  reasoning_content?: string | null
  tool_calls?: CallPiece[] | null
}

/** An event of a stream holds a `delta`, a whole answer a `message`. */
interface Choice {
  delta?: MessagePiece
  message?: MessagePiece
  text?: unknown
  finish_reason?: string | null
}

interface Payload {
  error?: { message?: unknown } | string | null
  usage?: Usage | null
  choices?: Choice[]
}

/** Fails when the connection breaks, and with the provider's own words when it reports an error in place of an answer. */
export async function readChatAnswer(
  body: AsyncIterable<Uint8Array>,
  onDelta: OnDelta,
  onCall?: OnCall,
): Promise<ChatAnswer> {
  const answer = new Collector(onDelta, onCall)
  const decoder = new TextDecoder()
  let pending = ''
  let whole = false
  for await (const bytes of body) {
    const text = decoder.decode(bytes, { stream: true })
    whole ||= !answer.begun && (pending + text).trimStart().startsWith('{')
    const end = whole ? -1 : text.lastIndexOf('\n')
    if (end < 0) {
      pending += text
      continue
    }
    const lines = (pending + text.slice(0, end)).split('\n')
    pending = text.slice(end + 1)
    // Leaving the loop closes the connection: some servers keep it open after their last word.
    if (lines.some(line => answer.takeLine(line) === 'done')) return answer.finish()
  }
  pending += decoder.decode()
  if (whole) answer.takeWhole(pending)
  else answer.takeLastLine(pending)
  return answer.finish()
}

/** What vendors call the end of an answer that has reached its longest. */
const LIMITS = /^(?:max_\w*tokens|model_length|length_limit|token_limit)$/i

const BROKEN_OFF = '与模型接口的连接中断：'

/** An error that stands in place of an answer, or of its end. */
function reported(error: NonNullable<Payload['error']>): ModelFailure {
  const whole = typeof error === 'string' ? error : JSON.stringify(error)
  const words = (typeof error === 'object' && typeof error.message === 'string' && error.message) || whole
  const kind = kindReported(words, whole)
  if (kind === 'broken off' || kind === 'connection lost') return new ModelFailure(BROKEN_OFF + words, kind)
  const isLimit = kind === 'busy' || (kind === 'refused' && isSpent(whole))
  const hint = isLimit ? limitHint(429, whole) : kind === 'timed out' ? TIMED_OUT_HINT : ''
  return new ModelFailure(words + (hint && `\n（提示：${hint}）`), kind)
}

/** Lines of an event stream that carry no data. */
const SILENT_LINE = /^(:|event:|id:|retry:)/

class Collector {
  /** Whether anything of an answer has come. */
  begun = false
  private _text = ''
  private _reasoning = ''
  private _finishReason = ''
  private _usage: Usage | null = null
  private _strangeText = ''
  /** What came last, if that told of an error in a form of the provider's own. */
  private _failure = ''
  private readonly _thoughts = new SpokenThoughts()
  private readonly _calls: { index: number; id: string; name: string; arguments: string }[] = []

  constructor(
    private readonly _onDelta: OnDelta,
    private readonly _onCall: OnCall = () => {},
  ) {}

  takeLine(raw: string): 'done' | undefined {
    const line = raw.trim()
    if (!line.startsWith('data:')) {
      if (!this.begun && !SILENT_LINE.test(line)) this._strangeText += raw
      return undefined
    }
    const data = line.slice('data:'.length).trim()
    if (data === '[DONE]') {
      this.begun = true
      return 'done'
    }
    const payload = parseObject(data)
    if (payload) this._take(payload, data)
    return undefined
  }

  /** A server may close the connection properly in the middle of an event. */
  takeLastLine(raw: string): void {
    const line = raw.trim()
    const isEvent = line !== '' && (line.startsWith('data:') || (this.begun && 'data:'.startsWith(line)))
    const isWhole = this.takeLine(raw) === 'done' || parseObject(line.slice('data:'.length))
    if (isEvent && !isWhole && !this._finishReason)
      throw new ModelFailure(`${BROKEN_OFF}回答只收到一部分`, 'broken off')
  }

  takeWhole(text: string): void {
    this._take(parseObject(text) ?? {}, text)
  }

  finish(): ChatAnswer {
    if (!this.begun) {
      const strangeText = this._strangeText.trim()
      throw strangeText
        ? new NotAnAnswerError(strangeText)
        : new ModelFailure('模型接口无响应：没有收到任何内容，连接就已关闭', 'silence')
    }
    if (this._failure && !this._finishReason) throw reported(this._failure)
    const { text, reasoning } = this._thoughts.end()
    this._say('reasoning-delta', reasoning)
    this._say('text-delta', text)
    return {
      text: this._text,
      reasoning: this._reasoning,
      calls: this._calls
        .toSorted((a, b) => a.index - b.index)
        .map(({ id, name, arguments: args }) => ({
          // Some templates take no other length.
          id: id || randomHex(9),
          type: 'function',
          function: { name, arguments: args },
        })),
      finishReason: this._finishReason,
      usage: this._usage,
    }
  }

  private _take(payload: Payload, source: string): void {
    const { error, usage, choices } = payload
    if (error) throw reported(error)
    const isAnswer = Boolean(choices || usage)
    this._failure = isAnswer ? '' : reportedFailure(payload)
    if (!isAnswer) {
      this._strangeText += source
      return
    }
    this.begun = true
    if (usage?.prompt_tokens || usage?.completion_tokens || usage?.total_tokens) this._usage = usage
    const choice = choices?.[0]
    if (choice) this._takeChoice(choice)
  }

  private _takeChoice({ delta, message, text: whole, finish_reason: reason }: Choice): void {
    if (reason) this._finishReason = LIMITS.test(reason) ? 'length' : reason
    // Some streams end with the whole message once more.
    const piece = delta ?? (this._isEmpty ? (message ?? { content: whole }) : undefined)
    if (!piece) return
    const { text: content, reasoning: thought } = readContent(piece.content)
    const { text, reasoning } = this._thoughts.take(content)
    this._say('reasoning-delta', readContent(piece.reasoning_content).text + thought + reasoning)
    this._say('text-delta', text)
    piece.tool_calls?.forEach((call, position) => {
      this._takeCall(call, call.index ?? (message ? position : 0))
    })
  }

  private _say(type: Parameters<OnDelta>[0], text: string): void {
    if (!text) return
    if (type === 'text-delta') this._text += text
    else this._reasoning += text
    this._onDelta(type, text)
  }

  private get _isEmpty(): boolean {
    return this._text === '' && this._calls.length === 0
  }

  private _takeCall({ id, function: fn }: CallPiece, index: number): void {
    let call = this._calls.findLast(known => known.index === index)
    // Some endpoints number all calls 0; a name that comes with another id begins the next one.
    if (!call || (call.id && id && id !== call.id && fn?.name)) {
      call = { index, id: '', name: '', arguments: '' }
      this._calls.push(call)
    }
    if (id) call.id = id
    // A name may come in pieces, or whole with each piece of the arguments.
    if (fn?.name && fn.name !== call.name) call.name += fn.name
    const args = fn?.arguments ?? ''
    const piece = typeof args === 'string' ? args : JSON.stringify(args)
    call.arguments += piece
    this._onCall(piece)
  }
}
