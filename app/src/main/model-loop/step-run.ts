/**
 * What both ways of running a step on a chat model share: its requests, each with a time limit, what the model has
 * written so far, and going on by itself after an interruption.
 */

import { setTimeout as wait } from 'node:timers/promises'
import { withoutThoughts } from '../../system/model-replies'
import { errorText, estimateTokens } from '../../system/util'
import { readAnswer } from '../connections/chat-models/answer'
import { ownPause } from '../connections/chat-models/busy'
import { requestChat } from '../connections/chat-models/chat-request'
import type { ChatAnswer, OnDelta, ToolCall, Usage } from '../connections/chat-models/chat-stream'
import { joinAnswer } from '../connections/chat-models/continuation'
import { cutAnswerMessage } from '../connections/chat-models/error-messages'
import { kindOf, ModelFailure } from '../connections/chat-models/failure'
import { fitsHeader, networkHint } from '../connections/chat-models/hints'
import { AUTO_RESUME_MAX, AUTO_RESUME_WAIT_MS } from '../connections/chat-models/limits'
import type { ChatRequest } from '../connections/chat-models/refusals'
import { busyNotice, lostNotice, untilReached } from '../connections/chat-models/waiting'
import { CancelledError } from './cancelled'
import { AUTO_RESUME_TOTAL_MS, BUSY_PATIENCE_MS, STANDALONE_SEGMENT_TIMEOUT_MS } from './limits'
import { type ChatMessage, messagesTokens } from './messages'
import { autoResumeDirective, autoResumeNotice, autoResumeReason, isAutoResumableError } from './resume'
import { StepClock } from './step-clock'
import { deltaEvent, noticeEvent, stepEvent } from './step-events'
import { addCost, estimatedCost, NO_COST, reportedCost } from './tokens'
import type { ModelOutcome, ModelWork } from './work'

export class StepRun {
  readonly messages: ChatMessage[]
  /** All text that the model has streamed, over all requests. */
  written = ''
  resumes = 0
  private _calls = 0
  /** Where in it the present answer begins: behind the last calls. */
  private _answerStart = 0
  /** What the model has written since the last message of the conversation. */
  private _unfinished = { text: '', reasoning: '' }
  private _spent = NO_COST
  /** While the provider works on a request: what it was offered beside the messages. */
  private _asked: Partial<ChatRequest> | undefined
  private readonly _clock = new StepClock()
  /** How often and how long a busy provider has been waited for since its last answer. */
  private _waits = { count: 0, ms: 0 }

  constructor(readonly work: ModelWork) {
    const { modelConfig } = work
    refuseIncomplete(modelConfig)
    this.messages = conversationOf(work)
    this.push('turn/start', { turn: 1 })
    this.push('step/start', { step: 1 })
    this.push('request/header', { header: { config: { provider: modelConfig.provider, model: modelConfig.model } } })
    this._takeUp(work.begun ?? '')
  }

  /** Of an answer that may have been continued after interruptions, all that there is. */
  get answer(): string {
    return this.written.slice(this._answerStart)
  }

  /** Replaces texts that were made for a larger window, while nothing has come of them yet. */
  async recompose(): Promise<void> {
    const { recompose, begun } = this.work
    if (!recompose || this.messages.length > (begun ? 4 : 2)) return
    Object.assign(this.work, await recompose())
    this.messages.splice(0, 2, ...conversationOf(this.work))
  }

  push(type: string, data: object): void {
    if (type === 'tool/call') this._calls++
    this.work.report.event(stepEvent(type, data))
  }

  /** Shows a text in the step's process that isn't the model's. */
  notify(text: string): void {
    this.work.report.event(noticeEvent(text))
  }

  failIfStopped(): void {
    if (this.work.signal.aborted) throw new CancelledError()
  }

  /** Sends one request, for as long as nobody can be reached or the provider is busy. */
  post(parameters: Partial<ChatRequest>): Promise<Response> {
    return untilReached(
      this.work.modelConfig,
      () => this._send(parameters),
      (pause, failure) => {
        this.notify(lostNotice(pause, failure))
        return this._pause(pause)
      },
    )
  }

  /** Reads an answer and shows it as it comes. What of it isn't the answer is known only at its end. */
  async read(response: Response): Promise<ChatAnswer> {
    const before = this.written.slice(0, this._answerStart)
    const begun = this.answer
    const heard = { 'text-delta': '', 'reasoning-delta': '', calls: '' }
    const received = () => Object.values(heard).join('')
    /** Some models repeat their last words when they go on, or begin anew. */
    const keep = (text: string) => {
      this._unfinished = { text, reasoning: heard['reasoning-delta'] }
      this.written = before + joinAnswer(begun, text)
    }
    let answer: ChatAnswer | undefined
    try {
      const onDelta: OnDelta = (type, text) => {
        this._clock.hear()
        heard[type] += text
        this.work.report.event(deltaEvent(type, text))
      }
      answer = await readAnswer(response, this.work.modelConfig, onDelta, piece => {
        this._clock.hear()
        heard.calls += piece
      })
      this._waits = { count: 0, ms: 0 }
      if (!cutAnswerMessage(answer.finishReason)) this._clock.restart()
      const text = withoutThoughts(answer.text)
      keep(text)
      return { ...answer, text }
    } catch (error) {
      keep(withoutThoughts(heard['text-delta']))
      // Whoever is turned away pays nothing, also where that is told in place of an answer.
      if (received() === '' && kindOf(error) === 'busy') this._asked = undefined
      throw error
    } finally {
      this._clock.endRequest()
      this._count(answer?.usage ?? null, received())
    }
  }

  /** A provider may find that it is busy when its answer has begun. The model then goes on when its turn comes. */
  async waitIfBusy(failure: unknown): Promise<undefined> {
    const pause = ownPause(this._waits.count)
    if (kindOf(failure) !== 'busy' || this._waits.ms + pause >= BUSY_PATIENCE_MS) throw failure
    this._waitWhileBusy(pause)
    this._askToGoOn('因模型接口繁忙被中断')
    await this._pause(pause)
  }

  /** Puts the model's answer into the conversation, with calls whose results follow. */
  addAnswer({ text, reasoning }: ChatAnswer, calls: ToolCall[]): void {
    this.messages.push({ role: 'assistant', content: text || null, reasoning_content: reasoning, tool_calls: calls })
    this._unfinished = { text: '', reasoning: '' }
    this._answerStart = this.written.length
  }

  /** Asks for more than the answer that there is. What comes isn't its end. */
  remind(content: string): void {
    this._reply(content)
    this._answerStart = this.written.length
  }

  /** Keeps what was written and fails when the model didn't finish its answer. */
  failIfCut({ finishReason }: ChatAnswer): void {
    const message = cutAnswerMessage(finishReason)
    if (!message) return
    this.work.report.interrupted?.(this.written)
    throw new ModelFailure(message, finishReason === 'length' ? 'answer too long' : 'answer ended')
  }

  /** Prepares the next attempt after a failure, or fails for good. */
  async recover(error: unknown, timeoutMessage: () => string): Promise<void> {
    this._clock.endRequest()
    if (error instanceof CancelledError) throw error
    this.failIfStopped()
    const failure = error as Error
    if (isAutoResumableError(failure) && this.canResume()) return this.resume(autoResumeReason(failure))
    if (kindOf(failure) !== 'time limit') throw describeNetworkFailure(failure)
    this.work.report.interrupted?.(this.written)
    throw new Error(timeoutMessage())
  }

  canResume(): boolean {
    return this.resumes < AUTO_RESUME_MAX && !this._clock.isOver
  }

  /** The time limit that has ended it. */
  get reachedLimit(): string {
    const minutes = (ms: number) => Math.round(ms / 60_000)
    return this._clock.isOver
      ? `本步已达到时间上限（${minutes(AUTO_RESUME_TOTAL_MS)} 分钟）`
      : `请求超时（${minutes(STANDALONE_SEGMENT_TIMEOUT_MS)} 分钟）或已中断`
  }

  /** Has the model go on where it was interrupted. */
  async resume(reason: string): Promise<void> {
    const { report } = this.work
    this.resumes++
    const chars = this.written.length
    const notice = autoResumeNotice(this.resumes, AUTO_RESUME_MAX, reason, { calls: this._calls, chars })
    report.interrupted?.(this.written)
    report.resumed?.({ count: this.resumes, chars, notice: notice.trim() })
    this.notify(notice)
    this._askToGoOn(reason, this.resumes)
    await this._pause(AUTO_RESUME_WAIT_MS)
  }

  /** Closes the step's process. */
  finish(output: string, roundLimitHit = false): ModelOutcome {
    this.push('assistant/chunk', { chunk: { type: 'usage', usage: this._spent } })
    this.push('assistant/chunk', { chunk: { type: 'finish', reason: { kind: 'done' } } })
    this.push('turn/end', { reason: { kind: 'done' } })
    return { text: output, roundLimitHit }
  }

  private async _send(parameters: Partial<ChatRequest>): Promise<Response> {
    const { modelConfig, signal } = this.work
    this.failIfStopped()
    const request = { messages: this.messages, ...parameters }
    const attempt = () => {
      this._asked = parameters
      // Its time limit covers the reading of the answer.
      return AbortSignal.any([signal, this._clock.beginRequest()])
    }
    const waiting = (pause: number) => this._waitWhileBusy(pause)
    const patience = { attempt, stop: signal, waiting, patienceMs: BUSY_PATIENCE_MS - this._waits.ms }
    return requestChat(modelConfig, request, patience).catch(error => {
      // A provider that we have stopped waiting for has read the request all the same.
      if (error.name === 'AbortError') this._count(null, '')
      throw error
    })
  }

  private _waitWhileBusy(pause: number): void {
    this._asked = undefined
    this._clock.leaveOut(pause)
    this.work.report.waiting?.(pause)
    const notice = busyNotice(pause, this._waits.ms)
    if (notice) this.notify(notice)
    this._waits = { count: this._waits.count + 1, ms: this._waits.ms + pause }
  }

  /** Accounts for one request. What the provider doesn't say is estimated by what has come of its answer. */
  private _count(usage: Usage | null, received: string): void {
    if (!this._asked) return
    const { tools } = this._asked
    this._asked = undefined
    const cost = usage
      ? reportedCost(usage)
      : estimatedCost(
          messagesTokens(this.messages, tools ? estimateTokens(JSON.stringify(tools)) : 0),
          estimateTokens(received),
        )
    this._spent = addCost(this._spent, cost)
    this.work.report.spent?.(cost)
  }

  /** A stop ends it; the next request then finds that it must not be sent. */
  private _pause(ms: number): Promise<void> {
    return wait(ms, undefined, { signal: this.work.signal }).catch(() => {})
  }

  /**
   * Many models refuse two messages of the user's in a row, or one after a tool's result. So what the model has written
   * stands between them, and where it has written nothing, the request is sent again as it was.
   */
  private _reply(content: string): void {
    const { text, reasoning } = this._unfinished
    this._unfinished = { text: '', reasoning: '' }
    if (text.trim() === '') return
    this.messages.push({ role: 'assistant', content: text, reasoning_content: reasoning }, { role: 'user', content })
  }

  private _askToGoOn(reason: string, count = 0): void {
    this._reply(autoResumeDirective(count, AUTO_RESUME_MAX, reason, !this.work.functions))
  }

  /** What an earlier step has begun to write belongs to this one's answer. */
  private _takeUp(begun: string): void {
    if (!begun) return
    this.written = this._unfinished.text = begun
    this._askToGoOn('在中途停下')
  }
}

function refuseIncomplete({ baseURL, apiKey }: ModelWork['modelConfig']): void {
  if (!baseURL) throw new Error('独立直连模型缺少接口地址（baseURL），请在大模型设置中填写')
  if (!apiKey) throw new Error('独立直连模型缺少 API 密钥，请在大模型设置中填写')
  if (!fitsHeader(apiKey)) throw new Error('独立直连模型的 API 密钥含有中文或不可见字符，请在大模型设置中重新填写')
}

const conversationOf = ({ instruction, fullUser }: ModelWork): ChatMessage[] => [
  { role: 'system', content: instruction },
  { role: 'user', content: fullUser },
]

/** The network's own errors say "terminated" or "fetch failed", and the reason only behind it. */
export const describeNetworkFailure = (error: Error): Error =>
  error instanceof TypeError && error.cause
    ? new ModelFailure(
        `与模型接口的连接中断（${error.message}）：${errorText(error.cause)}${networkHint(error)}`,
        kindOf(error) ?? 'refused',
      )
    : error
