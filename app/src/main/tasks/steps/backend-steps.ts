/**
 * Steps that run as sessions of an outside agent backend. One event stream carries all sessions; what arrives there finds
 * its step by the session's id. Our own backend runs none: its models are called as standalone ones are.
 */

import { setTimeout as wait } from 'node:timers/promises'
import { takesWork } from '../../../shared/connections/backend'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { OutsideCall, StepEvent, TokenUsage } from '../../../shared/tasks'
import { setAwakeTimeout } from '../../../system/awake-timeout'
import { estimateTokens, waitAtMost } from '../../../system/util'
import { type BackendFrame, DshError } from '../../connections/backend/dsh-client'
import {
  type BackendEvent,
  historyOf,
  lastReply,
  SESSION_LOST,
  type TurnEndReason,
} from '../../connections/backend/session-history'
import { ownPause } from '../../connections/chat-models/busy'
import { joinAnswer } from '../../connections/chat-models/continuation'
import { limitHint } from '../../connections/chat-models/error-messages'
import { kindSaid, ModelFailure } from '../../connections/chat-models/failure'
import { AUTO_RESUME_MAX, AUTO_RESUME_WAIT_MS } from '../../connections/chat-models/limits'
import { busyNotice, lostNotice, nextPause } from '../../connections/chat-models/waiting'
import { CancelledError, untilStopped } from '../../model-loop/cancelled'
import { BUSY_PATIENCE_MS } from '../../model-loop/limits'
import { autoResumeNotice } from '../../model-loop/resume'
import { noticeEvent } from '../../model-loop/step-events'
import { addCost, estimatedCost, NO_COST } from '../../model-loop/tokens'
import { isStopRequested } from '../cancellation'
import type { RunContext } from '../context'
import { streamedText, toolEventsOf } from '../events'
import { FIRST_TOKEN_TIMEOUT_MS, STEP_TIMEOUT_MS } from '../limits'
import { type LiveStep, type LiveTask, noteWait } from '../records'
import { goingOnText, workIn } from './resumed-session'

/** A backend that hangs must not hold up a stop, nor the end of the application. */
const CANCEL_TIMEOUT_MS = 3000
/** A turn that was cancelled still tells what it has cost, and then that it has ended. */
const LAST_WORDS_MS = 500

const minutes = (ms: number): number => ms / 60_000

const NO_RESPONSE =
  `模型接口无响应：提交后 ${minutes(FIRST_TOKEN_TIMEOUT_MS)} 分钟仍未收到任何输出。` +
  '常见原因：① DeepSeek API 密钥无效或额度用尽；② 模型名错误（官方 API 应为 deepseek-chat / deepseek-reasoner）；' +
  '③ 网络不通/被防火墙拦截。请检查【大模型设置】与网络后重试。'
const TIMED_OUT = `执行超时（${minutes(STEP_TIMEOUT_MS)} 分钟）`
const KEPT = '已保留部分中间产物，可点「🔄 续接修改」继续，或把任务拆成更小的步骤分次执行。'
const TERMINATED = `模型会话被后台终止（可能因输出过长、上下文超限或触发内容限制）。${KEPT}`

interface Waiter {
  task: LiveTask
  step: LiveStep
  prompt: string
  /** How often it has been sent again. */
  repeats: number
  resolve(): void
  reject(error: Error): void
  stopTimer(): void
  stopFirstTimer(): void
  over: PromiseWithResolvers<void>
}

interface BackendStep {
  task: LiveTask
  step: LiveStep
  /** Without one the backend answers with its own default model. */
  connection: ModelConfig | null
  instruction: string
  userPart: string
  outDir: string
}

/** How the step stood when its session began. */
interface Begin {
  spent: TokenUsage
  events: number
}

/** The backend has ended, and its sessions with it. */
class SessionLost extends Error {
  constructor() {
    super(`${SESSION_LOST}。${KEPT}`)
  }
}

export class BackendSteps {
  private readonly _waiters = new Map<string, Waiter>()
  private readonly _unsubscribe: () => void

  constructor(private readonly _context: RunContext) {
    this._unsubscribe = _context.deps.dsh.subscribeMux(
      frame => this._onFrame(frame),
      () => void this._catchUp(),
    )
  }

  /** A backend that outlives the application would go on working for steps that have ended with it. */
  async dispose(): Promise<void> {
    this._unsubscribe()
    await Promise.all([...this._waiters.keys()].map(sessionId => this.cancel(sessionId)))
  }

  /** The connection as the platform can call it. One that only an outside backend can call stays as it is. */
  async callable(step: LiveStep, connection: ModelConfig | null): Promise<ModelConfig | null> {
    const { dsh } = this._context.deps
    if (connection?.standalone || !dsh.ownConnection) return connection
    step.abortController = new AbortController()
    const { signal } = step.abortController
    return (await untilStopped(dsh.ownConnection(connection ?? {}, signal), signal)) ?? connection
  }

  /** Answers the step's output. When the backend is started again meanwhile, the step goes on in a new session. */
  async run(work: BackendStep): Promise<string> {
    const { task, step } = work
    step.abortController = new AbortController()
    let begun = ''
    const calls: OutsideCall[] = []
    for (let resumes = 0; ; resumes++) {
      const from = step.events.length
      try {
        const output = await this._runSession(work, goingOnText({ calls, answer: begun }))
        if (resumes > 0) step._autoResumeCount = resumes
        return joinAnswer(begun, output)
      } catch (error) {
        const mayGoOn = error instanceof SessionLost && !isStopRequested(task, step) && !this._context.isEnding
        if (!mayGoOn || resumes >= AUTO_RESUME_MAX) throw error
        const done = workIn(step, step.events.slice(from))
        // What was being written before a call is no part of the answer.
        begun = done.calls.length > 0 ? done.answer : joinAnswer(begun, done.answer)
        calls.push(...done.calls)
        const size = { calls: calls.length, chars: begun.length }
        const notice = autoResumeNotice(resumes + 1, AUTO_RESUME_MAX, '因平台后台中断', size)
        this._context.pushStepEvent(step, task, noticeEvent(notice))
        await this._pause(step, AUTO_RESUME_WAIT_MS)
        if (!this._isExpected()) throw error
      }
    }
  }

  /** `done` tells what has come of sessions that were lost. */
  private async _runSession(work: BackendStep, done: string): Promise<string> {
    const { task, step, instruction, userPart } = work
    const sessionId = await this._open(work)
    step.sessionId = sessionId
    refuseWhenStopped(task, step)
    const text = `${instruction}${done}\n\n【用户任务】\n${userPart}`
    const begin = { spent: step.tokens, events: step.events.length }
    try {
      await this._waitForEnd(sessionId, { task, step, prompt: text })
    } catch (error) {
      await waitAtMost(CANCEL_TIMEOUT_MS, this._settle(sessionId, step, text, begin))
      throw error
    }
    return this._settle(sessionId, step, text, begin)
  }

  /** A backend that stalls, or is being started again, is waited for. */
  private async _open(work: BackendStep): Promise<string> {
    const { task, step } = work
    for (let pauses = 0; ; pauses++) {
      refuseWhenStopped(task, step)
      try {
        return await this._createSession(work)
      } catch (error) {
        const pause = error instanceof DshError ? undefined : nextPause(pauses)
        if (!pause) throw error
        await this._pause(step, pause)
        if (!this._isExpected()) throw error
      }
    }
  }

  private async _createSession({ connection, outDir }: BackendStep): Promise<string> {
    const { dsh } = this._context.deps
    const { sessionId } = await dsh.rpc('session.create', { cwd: outDir })
    if (connection) {
      const { provider, model } = connection
      await dsh.rpc('session.selectModel', { sessionId, provider, model })
    }
    return sessionId
  }

  /** A stop ends it. */
  private _pause({ abortController }: LiveStep, ms: number): Promise<void> {
    return wait(ms, undefined, { signal: abortController?.signal }).catch(() => {})
  }

  private _isExpected(): boolean {
    return takesWork(this._context.deps.backendManager)
  }

  /** Answers the output. What was missed while the event stream was down is in the session's history. */
  private async _settle(sessionId: string, step: LiveStep, prompt: string, begin: Begin): Promise<string> {
    const history = await historyOf(this._context.deps.dsh, sessionId)
    const events = step.events.slice(begin.events)
    const output = lastReply(history).trim() || streamedText({ ...step, events }).trim()
    const recorded = (history.events ?? [])
      .flatMap(({ event }) => (event && costIn(event)) ?? [])
      .reduce(addCost, begin.spent)
    if (recorded.total > step.tokens.total) step.tokens = recorded
    if (step.tokens.total === begin.spent.total) {
      step.tokens = addCost(begin.spent, estimatedSession(prompt, events, output))
    }
    return output
  }

  async cancel(sessionId: string): Promise<void> {
    await this._cancelSession(sessionId)
    await waitAtMost(LAST_WORDS_MS, this._waiters.get(sessionId)?.over.promise ?? Promise.resolve())
    this._release(sessionId)?.reject(new CancelledError())
  }

  loseAll(): void {
    for (const sessionId of [...this._waiters.keys()]) this._lose(sessionId)
  }

  private _lose(sessionId: string): void {
    this._release(sessionId)?.reject(new SessionLost())
  }

  private _cancelSession(sessionId: string): Promise<unknown> {
    return this._context.deps.dsh.rpc('session.cancel', { sessionId }, CANCEL_TIMEOUT_MS).catch(() => {})
  }

  private _waitForEnd(sessionId: string, work: Pick<Waiter, 'task' | 'step' | 'prompt'>): Promise<void> {
    return new Promise((resolve, reject) => {
      const stopTimer = this._limit(sessionId)
      const over = Promise.withResolvers<void>()
      const waiter = { ...work, repeats: 0, resolve, reject, stopTimer, stopFirstTimer() {}, over }
      // Known before the prompt goes out: a turn can end at once.
      this._waiters.set(sessionId, waiter)
      this._prompt(sessionId, waiter)
    })
  }

  private _limit(sessionId: string): () => void {
    return setAwakeTimeout(() => this._giveUp(sessionId, new Error(TIMED_OUT)), STEP_TIMEOUT_MS)
  }

  private _prompt(sessionId: string, waiter: Waiter): void {
    const giveUp = (error: Error) => this._giveUp(sessionId, error)
    waiter.stopFirstTimer = setAwakeTimeout(() => giveUp(new Error(NO_RESPONSE)), FIRST_TOKEN_TIMEOUT_MS)
    const content = [{ type: 'text', text: waiter.prompt }]
    this._context.deps.dsh.rpc('session.prompt', { sessionId, mode: 'queue', content }).catch(error => {
      if (error instanceof DshError && error.code !== 'unknown-session') giveUp(error)
      // A backend that stalls reads it later. Nobody must send it twice.
      else if (error.cause?.name !== 'TimeoutError') {
        this._lose(sessionId)
        void this._cancelSession(sessionId)
      }
    })
  }

  /** Nobody works meanwhile, so the step has its time anew. */
  private _wait(sessionId: string, waiter: Waiter, ms: number): void {
    noteWait(waiter.step, ms)
    waiter.stopTimer()
    waiter.stopTimer = this._limit(sessionId)
  }

  /** Answers whether the turn failed for a reason that may pass, before anything had come of it. Then it is repeated. */
  private _repeats(sessionId: string, waiter: Waiter, { kind, error }: TurnEndReason): boolean {
    const { task, step } = waiter
    const { waitedMs = 0 } = step
    const message = kind === 'error' ? (error?.message ?? '') : ''
    const said = kindSaid(message)
    const isLost = said === 'connection lost'
    if (!isLost && said !== 'busy') return false
    const hasBegun = toolEventsOf(step).length > 0 || streamedText(step).trim() !== ''
    const pause = isLost ? nextPause(waiter.repeats) : ownPause(waiter.repeats)
    if (hasBegun || pause === undefined || waitedMs > BUSY_PATIENCE_MS) return false
    const notice = isLost ? lostNotice(pause, new Error(message)) : busyNotice(pause, waitedMs)
    if (notice) this._context.pushStepEvent(step, task, noticeEvent(notice))
    waiter.repeats++
    if (!isLost) this._wait(sessionId, waiter, pause)
    waiter.stopFirstTimer = setAwakeTimeout(() => this._prompt(sessionId, waiter), pause)
    return true
  }

  private _giveUp(sessionId: string, error: Error): void {
    this._release(sessionId)?.reject(error)
    // It would go on working for a step that has failed; a prompt that was never answered may still have arrived.
    void this._cancelSession(sessionId)
  }

  private _release(sessionId: string): Waiter | undefined {
    const waiter = this._waiters.get(sessionId)
    waiter?.stopTimer()
    waiter?.stopFirstTimer()
    waiter?.over.resolve()
    this._waiters.delete(sessionId)
    return waiter
  }

  private _onFrame({ method, payload }: BackendFrame): void {
    const waiter = method === 'session/event' && this._waiters.get(payload?.sessionId)
    if (!waiter || !payload.event) return
    waiter.stopFirstTimer()
    const event: BackendEvent = payload.event
    // A backend from outside hands on whatever its plug-ins say.
    if (event.type.startsWith('tool')) event.data = this._context.deps.external.withoutKeys(event.data)
    waiter.step.tokens = addCost(waiter.step.tokens, costIn(event) ?? NO_COST)
    this._context.pushStepEvent(waiter.step, waiter.task, { time: Date.now(), ...event } as StepEvent)
    if (event.type === 'tool/result') {
      // A step that works isn't ended.
      waiter.stopTimer()
      waiter.stopTimer = this._limit(payload.sessionId)
    }
    if (event.type === 'turn/end') this._endTurn(payload.sessionId, event)
  }

  /** Looks for ends that came while the event stream was down. */
  private async _catchUp(): Promise<void> {
    for (const [sessionId, waiter] of [...this._waiters]) {
      const { events = [], isLost } = await historyOf(this._context.deps.dsh, sessionId)
      if (this._waiters.get(sessionId) !== waiter) continue
      const ends = events.filter(({ event }) => event?.type === 'turn/end')
      const end = ends[waiter.repeats]?.event
      if (end) this._onFrame({ method: 'session/event', payload: { sessionId, event: end } })
      else if (isLost) this._lose(sessionId)
    }
  }

  private _endTurn(sessionId: string, { data }: BackendEvent): void {
    const waiter = this._waiters.get(sessionId)
    const reason: TurnEndReason = data?.reason ?? {}
    if (!waiter || this._repeats(sessionId, waiter, reason)) return
    const failure = failureOf(reason)
    this._release(sessionId)
    // A backend that is being restarted says so of turns that nobody has stopped.
    const isRestart = this._context.deps.backendManager.isRestarting && !isStopRequested(waiter.task, waiter.step)
    if (failure) waiter.reject(isRestart && failure instanceof CancelledError ? new SessionLost() : failure)
    else waiter.resolve()
  }
}

function refuseWhenStopped(task: LiveTask, step: LiveStep): void {
  if (isStopRequested(task, step)) throw new CancelledError()
}

/** What the reason of a turn's end means for the step; nothing when it succeeded. */
function failureOf({ kind, error }: TurnEndReason): Error | undefined {
  switch (kind) {
    case 'error': {
      const message = error?.message ?? ''
      // Backends from outside hand on what the provider has sent.
      const said = kindSaid(message) ?? 'refused'
      const advice = said === 'busy' ? limitHint(429, message) : ''
      const reason = advice || message || (error ? JSON.stringify(error) : '后台没有给出原因')
      return new ModelFailure(`Agent 执行失败：${reason}`, said)
    }
    case 'cancelled':
    case 'interrupted':
      return new CancelledError()
    case 'terminated':
    case 'limit':
    case 'content_filter':
      // It doesn't say which; what helps a full window helps most of them.
      return new ModelFailure(TERMINATED, 'window full')
    default:
      return undefined
  }
}

/** What a request has cost that the backend has made for a session. */
function costIn({ type, data }: BackendEvent): TokenUsage | undefined {
  if (type !== 'assistant/chunk' || data?.chunk?.type !== 'usage') return undefined
  const { inputTokens, promptTokens, outputTokens, completionTokens } = data.chunk.usage ?? {}
  const [input, output] = [countOf(inputTokens, promptTokens), countOf(outputTokens, completionTokens)]
  return { input, output, total: input + output, estimated: false }
}

const countOf = (...counts: unknown[]): number => counts.find(count => typeof count === 'number') ?? 0

/** For a backend that counts nothing: each round of calls sends all that was said before once more. */
function estimatedSession(prompt: string, events: readonly StepEvent[], output: string): TokenUsage {
  let spent = NO_COST
  let sent = estimateTokens(prompt)
  let received = 0
  for (const { type, data } of events) {
    if (/^tool[/_]result/i.test(type)) {
      if (received > 0) spent = addCost(spent, estimatedCost(sent, received))
      sent += received + estimateTokens(JSON.stringify(data))
      received = 0
    } else if (/^tool[/_]call/i.test(type)) received += estimateTokens(JSON.stringify(data))
    else if (data?.chunk?.text && !data.chunk.isNotice) received += estimateTokens(data.chunk.text)
  }
  // A request that was refused costs nothing.
  const last = received || (spent.total === 0 ? estimateTokens(output) : 0)
  return last > 0 ? addCost(spent, estimatedCost(sent, last)) : spent
}
