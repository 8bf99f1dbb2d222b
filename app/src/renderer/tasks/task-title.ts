import type { TaskDetail, TaskSummary } from '../../shared/tasks'

/** The user's own request; for a team's work, what it is for. */
export const titleOf = (task: TaskSummary | TaskDetail): string => {
  const title = ('teamTitle' in task && task.teamTitle) || String(task.message ?? '')
  return task.teamId ? __i18n.translateTeamCall(title) : title
}
