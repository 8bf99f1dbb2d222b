/** The rounds under way. A stopped task has ended for the user, while the loop of its round is still on its way out. */
import { errorText } from '../../system/util'
import { flushDeferredWordCleanup } from '../model-loop/built-in/child-processes'
import { type RoundRequest, type Runner, runRound } from './step-loop'

export class RunningRounds {
  /** The last round of each task whose loop hasn't ended. */
  private readonly _rounds = new Map<string, Promise<void>>()

  constructor(private readonly _runner: Runner) {}

  has(taskId: string): boolean {
    return this._rounds.has(taskId)
  }

  start(request: RoundRequest): void {
    const { task } = request
    const { id } = task
    const { context, saveNow } = this._runner
    const { runningTaskIds } = context
    runningTaskIds.add(id)
    const round = this._runAfter(this._rounds.get(id), request).catch(error =>
      context.log(`[run] 任务收尾失败：${errorText(error)}`),
    )
    this._rounds.set(id, round)
    void round.then(() => {
      if (this._rounds.get(id) === round) {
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
