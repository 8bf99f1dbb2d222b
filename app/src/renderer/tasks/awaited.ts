/** Tasks that have done a step and wait for the user's word. They count as running, but nothing of them works meanwhile. */
import type { TaskSummary } from '../../shared/tasks'

const awaited = new Set<string>()

export const awaitsUser = ({ id, status }: Pick<TaskSummary, 'id' | 'status'>): boolean =>
  status === 'running' && awaited.has(id)

/** Answers whether that is news. */
export function markAwaited(taskId: string, isAwaited: boolean): boolean {
  const isNews = awaited.has(taskId) !== isAwaited
  if (isAwaited) awaited.add(taskId)
  else awaited.delete(taskId)
  return isNews
}
