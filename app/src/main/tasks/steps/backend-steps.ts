/**
 * Steps that run as sessions of an outside agent backend. Our own backend runs none: its models are called as standalone
 * ones are.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { takesWork } from '../../../shared/connections/backend'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import type { OutsideCall, TokenUsage } from '../../../shared/tasks'
import { waitAtMost } from '../../../system/util'
import { DshError } from '../../connections/backend/dsh-client'
import { historyOf, lastReply } from '../../connections/backend/session-history'
import { joinAnswer } from '../../connections/chat-models/continuation'
import { AUTO_RESUME_MAX, AUTO_RESUME_WAIT_MS } from '../../connections/chat-models/limits'
import { nextPause } from '../../connections/chat-models/waiting'
import { CancelledError, untilStopped } from '../../model-loop/cancelled'
import { autoResumeNotice } from '../../model-loop/resume'
import { noticeEvent } from '../../model-loop/step-events'
import { addCost } from '../../model-loop/tokens'
import { isStopRequested } from '../cancellation'
import type { RunContext } from '../context'
import { streamedText, toolEventsOf } from '../events'
import type { LiveStep, LiveTask } from '../records'
import { BackendTurns, CANCEL_TIMEOUT_MS, SessionLost } from './backend-turns'
import { goingOnText, workIn } from './resumed-session'
import { costIn, estimatedSession } from './session-cost'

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

export class BackendSteps {
  private readonly _turns: BackendTurns

  constructor(private readonly _context: RunContext) {
    this._turns = new BackendTurns(_context)
  }

  dispose(): Promise<void> {
    return this._turns.dispose()
  }

  cancel(sessionId: string): Promise<void> {
    return this._turns.cancel(sessionId)
  }

  loseAll(): void {
    this._turns.loseAll()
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
    let { _begun: begun = '' } = step
    const calls: OutsideCall[] = []
    for (let resumes = 0; ; resumes++) {
      const from = step.events.length
      try {
        const output = await this._runSession(work, goingOnText({ calls, answer: begun }))
        if (resumes > 0) step._autoResumeCount = resumes
        const hasCalled = toolEventsOf({ events: step.events.slice(from) }).length > 0
        return hasCalled ? output : joinAnswer(begun, output)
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
      await this._turns.take(sessionId, { task, step, prompt: text })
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
}

function refuseWhenStopped(task: LiveTask, step: LiveStep): void {
  if (isStopRequested(task, step)) throw new CancelledError()
}
