import type { TaskDetail, TaskSummary } from '../../shared/tasks'
import { translateTeamCall } from '../i18n/forms'

/** The user's own request; for a team's work, what it is for. */
export const titleOf = (task: TaskSummary | TaskDetail): string => {
  const title = ('teamTitle' in task && task.teamTitle) || String(task.message ?? '')
  return task.teamId ? translateTeamCall(title) : title
}
