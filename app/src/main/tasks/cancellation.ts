/** How a stop reaches the work that it ends. */
import { killActiveScripts } from '../model-loop/built-in/child-processes'
import type { RunContext } from './context'
import type { LiveStep, LiveTask } from './records'

export const STOPPED_BY_USER = '用户手动停止'

/**
 * Whether work for this step must end. The step carries a mark of its own: the user may have continued the task since,
 * so that the task runs again while the stopped step is still on its way out.
 */
export const isStopRequested = (task: LiveTask | null, step?: LiveStep | null): boolean =>
  !task || task.status === 'stopping' || task.status === 'stopped' || step?._cancelledByUser === true

export const isCancelledStepError = (error: unknown, step?: LiveStep | null): boolean =>
  (error as { cancelled?: boolean } | null)?.cancelled === true || step?._cancelledByUser === true

/** Ends the work on the running steps, of whatever kind they are, and answers these. No other step follows them. */
export function interrupt(context: Pick<RunContext, 'scriptChildren' | 'confirmations'>, task: LiveTask): LiveStep[] {
  task.status = 'stopping'
  const running = task.steps.filter(({ status }) => status === 'running')
  for (const step of running) {
    step._cancelledByUser = true
    step.abortController?.abort()
  }
  killActiveScripts(context, task.id)
  context.confirmations.answer(task.id, 'stop')
  return running
}
