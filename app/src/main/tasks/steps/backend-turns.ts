/**
 * The turns that sessions of an outside agent backend are at. One event stream carries all sessions; what arrives there
 * finds its step by the session's id.
 */
import type { StepEvent } from '../../../shared/tasks'
import { setAwakeTimeout } from '../../../system/awake-time'
import { waitAtMost } from '../../../system/util'
import { type BackendFrame, DshError } from '../../connections/backend/dsh-client'
import {
  type BackendEvent,
  historyOf,
  SESSION_LOST,
  type TurnEndReason,
} from '../../connections/backend/session-history'
import { ownPause } from '../../connections/chat-models/busy'
import { limitHint } from '../../connections/chat-models/error-messages'
import { kindSaid, ModelFailure } from '../../connections/chat-models/failure'
import { says } from '../../connections/chat-models/provider-words'
import { busyNotice, lostNotice, nextPause } from '../../connections/chat-models/waiting'
import { CancelledError } from '../../model-loop/cancelled'
import { BUSY_PATIENCE_MS } from '../../model-loop/limits'
import { noticeEvent } from '../../model-loop/step-events'
import { addCost, NO_COST } from '../../model-loop/tokens'
import { isStopRequested } from '../cancellation'
import type { RunContext } from '../context'
import { streamedText, toolEventsOf } from '../events'
import { FIRST_TOKEN_TIMEOUT_MS, STEP_TIMEOUT_MS } from '../limits'
import { type LiveStep, type LiveTask, noteWait } from '../records'
import { costIn } from './session-cost'

/** A backend that hangs must not hold up a stop, nor the end of the application. */
export const CANCEL_TIMEOUT_MS = 3000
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

/** The backend has ended, and its sessions with it. */
export class SessionLost extends Error {
  constructor() {
    super(`${SESSION_LOST}。${KEPT}`)
  }
}

export class BackendTurns {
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

  /** Sends the session its prompt, and waits for the end of what comes of it. */
  take(sessionId: string, work: Pick<Waiter, 'task' | 'step' | 'prompt'>): Promise<void> {
    return new Promise((resolve, reject) => {
      const stopTimer = this._limit(sessionId)
      const over = Promise.withResolvers<void>()
      const waiter = { ...work, repeats: 0, resolve, reject, stopTimer, stopFirstTimer() {}, over }
      // Known before the prompt goes out: a turn can end at once.
      this._waiters.set(sessionId, waiter)
      this._prompt(sessionId, waiter)
    })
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

  private _limit(sessionId: string): () => void {
    return setAwakeTimeout(() => this._giveUp(sessionId, new Error(TIMED_OUT)), STEP_TIMEOUT_MS)
  }

  private _restartLimit(sessionId: string, waiter: Waiter): void {
    waiter.stopTimer()
    waiter.stopTimer = this._limit(sessionId)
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

  /** Answers whether the turn failed for a reason that may pass, before anything had come of it. Then it is repeated. */
  private _repeats(sessionId: string, waiter: Waiter, { kind, error }: TurnEndReason): boolean {
    const { task, step, repeats } = waiter
    const { waitedMs = 0 } = step
    const message = kind === 'error' ? (error?.message ?? '') : ''
    const said = kindSaid(message)
    const isBusy = said === 'busy'
    const hasBegun = toolEventsOf(step).length > 0 || streamedText(step).trim() !== ''
    if (!(isBusy || said === 'connection lost') || hasBegun || waitedMs > BUSY_PATIENCE_MS) return false
    const pause = isBusy ? ownPause(repeats) : nextPause(repeats)
    if (pause === undefined) return false

    const notice = isBusy ? busyNotice(pause, waitedMs) : lostNotice(pause, new Error(message))
    if (notice) this._context.pushStepEvent(step, task, noticeEvent(notice))
    waiter.repeats++
    if (isBusy) {
      noteWait(step, pause)
      // Nobody works meanwhile, so the step has its time anew.
      this._restartLimit(sessionId, waiter)
    }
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
    // A step that works isn't ended.
    if (event.type === 'tool/result') this._restartLimit(payload.sessionId, waiter)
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

/** What the reason of a turn's end means for the step; nothing when it succeeded. */
function failureOf({ kind, error }: TurnEndReason): Error | undefined {
  switch (kind) {
    case 'error': {
      const message = error?.message ?? ''
      // Backends from outside hand on what the provider has sent.
      const said = kindSaid(message) ?? 'refused'
      const advice = said === 'busy' ? limitHint(429, message) : ''
      const reason = advice || message || (error ? JSON.stringify(error) : '后台没有给出原因')
      // Others have quotas too, so its own words stay.
      const isSpent = said === 'refused' && says(message, 'account spent')
      const hint = isSpent ? `\n（提示：${limitHint(429, message)}）` : ''
      return new ModelFailure(`Agent 执行失败：${reason}${hint}`, said)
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
