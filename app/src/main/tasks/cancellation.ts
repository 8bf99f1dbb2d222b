/** How a stop reaches the work that it ends. */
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
