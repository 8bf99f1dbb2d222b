/**
 * One question to a chat model, directly or through the agent backend. Whoever asks brings the words for what may go
 * wrong. An answer that comes back is whole: one that was cut has been continued, or the question fails.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { ModelConfig } from '../../shared/connections/chat-models'
import { withoutThoughts } from '../../system/model-replies'
import { errorText } from '../../system/util'
import { type BackendClient, DshError } from './backend/dsh-client'
import type { BackendEvent } from './backend/session-history'
import { noModelText, runBackendTurn, TurnCancelled, TurnLost, type TurnTexts } from './backend/turn'
import { readAnswer } from './chat-models/answer'
import { isBusy } from './chat-models/busy'
import { hasAnswered, isCalledDirectly, requestChat } from './chat-models/chat-request'
import type { ChatAnswer, OnDelta, Usage } from './chat-models/chat-stream'
import { GO_ON, joinExactly } from './chat-models/continuation'
import { NotAnAnswerError, whyCut } from './chat-models/error-messages'
import { kindOf } from './chat-models/failure'
import { networkHint, refusalHint } from './chat-models/hints'
import { untilReached } from './chat-models/waiting'

export interface Question {
  modelConfig: ModelConfig
  system: string
  user: string
  /** Needed for models that the agent backend calls. */
  dsh?: BackendClient
  /** Of one request until its answer has been read. Pauses for a busy provider or a lost network come on top. */
  timeoutMs: number
  /** How long a busy provider is waited for, where somebody waits for the answer. */
  patienceMs?: number
  /** The provider decides about what is left out here. */
  temperature?: number
  maxTokens?: number
  /** Where a model of the backend may write. */
  cwd?: string
  signal?: AbortSignal
  /** Hears the answer as it comes. */
  onDelta?: OnDelta
  texts: QuestionTexts
}

export interface QuestionTexts {
  /** The request failed, or its answer broke off after it had begun. */
  failed(reason: string, hasBegun: boolean): string
  refused(status: number, refusal: string, hint: string): string
  /** Without these two, `failed` tells it. */
  timedOut?: string
  notAnAnswer?(body: string): string
  empty: string
  onlyThoughts: string
  backend: TurnTexts & { missing: string; empty: string }
}

export interface Reply {
  text: string
  /** What the provider counted for the last request. */
  usage: Usage | null
  mode: 'direct' | 'harness'
}

/** Marked so that callers know whether to try again. */
export class AskError extends Error {
  cancelled?: true
  empty?: true
  retryable?: true
  /** Asking again at once won't help: the provider has been waited for, or the answer continued, as far as it goes. */
  final?: true
  /** What had come of the answer: all of it where somebody hears it as it comes, and otherwise whole pieces. */
  soFar = ''

  constructor(message: string, marks: Pick<AskError, 'cancelled' | 'empty' | 'retryable' | 'final'> = {}) {
    super(message)
    Object.assign(this, marks)
  }
}

const stopped = () => new AskError('已停止', { cancelled: true })

const noAnswer = (message: string) => new AskError(message, { empty: true, retryable: true })

export async function askModel(question: Question): Promise<Reply> {
  if (question.signal?.aborted) throw stopped()
  if (isCalledDirectly(question.modelConfig)) return askProvider(question)
  const modelConfig = await ownConnection(question)
  if (!modelConfig) return askBackend(question)
  const { text } = await askProvider({ ...question, modelConfig })
  return { text, usage: null, mode: 'harness' }
}

/** How to call a model of our own backend, which runs no sessions. Nothing for one of an outside backend. */
const ownConnection = async ({
  dsh,
  modelConfig,
  signal,
  texts: { backend },
}: Question): Promise<ModelConfig | undefined> =>
  dsh?.ownConnection?.(modelConfig, signal).catch(error => {
    if (signal?.aborted) throw stopped()
    const beginning = error instanceof DshError ? noModelText(backend, modelConfig) : backend.noSession
    throw new AskError(beginning + errorText(error))
  })

const alsoInto =
  (said: string[], onDelta?: OnDelta): OnDelta =>
  (kind, text) => {
    if (kind === 'text-delta') said.push(text)
    onDelta?.(kind, text)
  }

function withSoFar(error: unknown, soFar: string): unknown {
  if (error instanceof AskError) error.soFar = withoutThoughts(soFar)
  return error
}

const MOST_CONTINUATIONS = 3

async function askProvider(question: Question): Promise<Reply> {
  const { system, user, texts } = question
  const asked = [
    { role: 'system', content: system },
    { role: 'user', content: user },
  ]
  let text = ''
  for (let continuations = 0; ; continuations++) {
    const soFar = text
      ? [
          { role: 'assistant', content: text },
          { role: 'user', content: GO_ON },
        ]
      : []
    const said: string[] = []
    const onDelta = question.onDelta && alsoInto(said, question.onDelta)
    const answer = await oneAnswer({ ...question, onDelta }, [...asked, ...soFar]).catch(error => {
      throw withSoFar(error, joinExactly(text, withoutThoughts(said.join(''))))
    })
    text = joinExactly(text, withoutThoughts(answer.text))
    const cut = whyCut(answer.finishReason)
    if (!text.trim()) throw noAnswer(cut || answer.reasoning || answer.text.trim() ? texts.onlyThoughts : texts.empty)
    if (!cut) return { text, usage: answer.usage, mode: 'direct' }
    if (continuations === MOST_CONTINUATIONS) {
      const message = `模型没有写完回答，自动续写后仍未结束：${cut}。请把要求拆小，或换一个模型`
      throw withSoFar(new AskError(message, { final: true }), text)
    }
  }
}

async function oneAnswer(question: Question, messages: { role: string; content: string }[]): Promise<ChatAnswer> {
  const { modelConfig, temperature, maxTokens, timeoutMs, patienceMs, signal, onDelta, texts } = question
  let timeout: AbortSignal | undefined
  const attempt = () => {
    timeout = AbortSignal.timeout(timeoutMs)
    return signal ? AbortSignal.any([signal, timeout]) : timeout
  }
  const request = { messages, stream: Boolean(onDelta), temperature, max_tokens: maxTokens }
  let response: Response | undefined
  try {
    const send = () => requestChat(modelConfig, request, { attempt, stop: signal, patienceMs })
    // Somebody may be looking at the dialog in which the address was mistyped.
    response = hasAnswered(modelConfig)
      ? await untilReached(modelConfig, send, pause => wait(pause, undefined, { signal }))
      : await send()
    if (response.ok) return await readAnswer(response, modelConfig, onDelta ?? (() => {}))
  } catch (error) {
    if (signal?.aborted) throw stopped()
    if (timeout?.aborted && texts.timedOut) throw new AskError(texts.timedOut)
    throw askErrorFor(error, texts, response !== undefined)
  }
  const refusal = await response.text()
  const message = texts.refused(response.status, refusal, refusalHint(modelConfig.baseURL, refusal))
  throw new AskError(message, isBusy(response) ? { final: true } : {})
}

function askErrorFor(error: unknown, texts: QuestionTexts, hasBegun: boolean): AskError {
  if (error instanceof NotAnAnswerError && texts.notAnAnswer) return new AskError(texts.notAnAnswer(error.body))
  const message = texts.failed(errorText(error) + networkHint(error), hasBegun)
  return new AskError(message, kindOf(error) === 'stayed away' ? { final: true } : {})
}

/** For a backend that ends again and again. */
const MOST_REPEATS = 3

async function askBackend(question: Question, repeats = 0): Promise<Reply> {
  const { dsh, modelConfig, system, user, cwd, timeoutMs, signal } = question
  const said: string[] = []
  const onDelta = alsoInto(said, question.onDelta)
  const { missing, empty, ...texts } = question.texts.backend
  if (!dsh) throw new AskError(missing)
  const turn = { dsh, model: modelConfig, prompt: `${system}\n\n${user}`, cwd, timeoutMs, signal, texts }
  const onEvent = ({ type, data }: BackendEvent) => {
    const { type: kind, text } = (type === 'assistant/chunk' && data?.chunk) || {}
    if (text && (kind === 'text-delta' || kind === 'reasoning-delta')) onDelta(kind, text)
  }
  let answer: string
  try {
    answer = await runBackendTurn({ ...turn, onEvent })
  } catch (error) {
    // Nobody has heard any of it yet.
    const isNew = !question.onDelta || said.length === 0
    if (error instanceof TurnLost && isNew && repeats < MOST_REPEATS) return askBackend(question, repeats + 1)
    throw withSoFar(error instanceof TurnCancelled ? stopped() : new AskError(errorText(error)), said.join(''))
  }
  const text = withoutThoughts(answer)
  if (!text.trim()) throw noAnswer(empty)
  return { text, usage: null, mode: 'harness' }
}
