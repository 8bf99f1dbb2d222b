/** The tasks that wait for the user after a step. */
import type { StepFileCheck } from '../../../shared/tasks'
import { setAwakeTimeout } from '../../../system/awake-time'

type Decision = 'continue' | 'stop'

/** A forgotten dialog holds no task for ever. */
const PATIENCE_MS = 30 * 60_000

interface Waiting {
  check: StepFileCheck
  /** Settles when all that the user has begun during the wait is done. */
  work: Promise<unknown>
  settle(decision: Decision): void
}

export class Confirmations {
  private readonly _waiting = new Map<string, Waiting>()

  wait(taskId: string, check: StepFileCheck): Promise<Decision> {
    return new Promise(resolve => {
      const stopTimer = setAwakeTimeout(() => waiting.settle('continue'), PATIENCE_MS)
      const waiting: Waiting = {
        check,
        work: Promise.resolve(),
        settle: decision => {
          stopTimer()
          this._waiting.delete(taskId)
          resolve(decision === 'stop' ? decision : waiting.work.then(() => decision))
        },
      }
      this._waiting.set(taskId, waiting)
    })
  }

  /** What the task waits with, if it does. */
  checkOf(taskId: string): StepFileCheck | undefined {
    return this._waiting.get(taskId)?.check
  }

  /** Answers whether the task was waiting. */
  answer(taskId: string, decision: Decision): boolean {
    const waiting = this._waiting.get(taskId)
    waiting?.settle(decision)
    return waiting !== undefined
  }

  /** Does work that the next step must find done, however soon the answer comes. Nothing when the task doesn't wait. */
  beforeNextStep<Result>(taskId: string, work: () => Promise<Result>): Promise<Result> | undefined {
    const waiting = this._waiting.get(taskId)
    if (!waiting) return undefined
    const result = waiting.work.then(work)
    waiting.work = result.catch(() => {})
    return result
  }
}
