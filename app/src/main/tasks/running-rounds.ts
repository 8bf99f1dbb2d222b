/** The rounds under way. A stopped task has ended for the user, while the loop of its round is still on its way out. */
import { errorText } from '../../system/util'
import { flushDeferredWordCleanup } from '../model-loop/built-in/child-processes'
import type { LiveTask } from './records'
import { type RoundRequest, type Runner, runRound } from './step-loop'

export class RunningRounds {
  /** The last round of each task whose loop hasn't ended. */
  private readonly _rounds = new Map<string, { request: RoundRequest; ended: Promise<void> }>()

  constructor(private readonly _runner: Runner) {}

  has(taskId: string): boolean {
    return this._rounds.has(taskId)
  }

  /** Who is still to come in the round that a task is in. */
  waitingIn({ id, round, steps }: LiveTask): string[] {
    const { number, plans = [] } = this._rounds.get(id)?.request ?? {}
    const last = steps.findLast(step => step.round === round)?.position ?? -1
    return number === round ? plans.slice(last + 1).map(({ agentName }) => agentName) : []
  }

  start(request: RoundRequest): void {
    const { task } = request
    const { id } = task
    const { context, saveNow } = this._runner
    const { runningTaskIds } = context
    runningTaskIds.add(id)
    const ended = this._runAfter(this._rounds.get(id)?.ended, request).catch(error =>
      context.log(`[run] 任务收尾失败：${errorText(error)}`),
    )
    this._rounds.set(id, { request, ended })
    void ended.then(() => {
      if (this._rounds.get(id)?.ended === ended) {
        this._rounds.delete(id)
        runningTaskIds.delete(id)
      }
      // Only now it counts as one of the finished tasks, of which the oldest may have to go.
      void saveNow(task)
      if (runningTaskIds.size === 0) flushDeferredWordCleanup(context)
    })
  }

  /** A stopped round may still be ending when the user continues the task. */
  private async _runAfter(previous: Promise<void> | undefined, request: RoundRequest): Promise<void> {
    await previous
    await runRound(this._runner, request)
  }
}
