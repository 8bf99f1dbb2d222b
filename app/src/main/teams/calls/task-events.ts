/** What the runner reports of its tasks: it ends the waits of the rounds, and members' steps show in their chat. */
import type { TaskEvent } from '../../../shared/tasks'
import { truncate } from '../../../system/util'
import type { TeamContext } from '../context'
import { memberName } from '../round'
import { memberSays } from '../round-chat'
import { teamOf } from '../round-home'
import { isCurrent, type TaskEnd, type TaskOwner } from '../round-state'
import { beginLiveText, endLiveText, takeChunk } from './live-text'

/**
 * An end is passed on before the owner is looked up, because tasks without an owner are waited for
 * too, and so are those of a round that is no longer current.
 */
export function onTaskEvent(context: TeamContext, news: TaskEvent): void {
  const { taskId, taskEnd, event } = news
  if (!taskId) return
  if (taskEnd) {
    // After a time-out the waiter is already gone, and a later end finds nobody to tell.
    context.waiters.get(taskId)?.resolve({ status: taskEnd.status as TaskEnd['status'], error: taskEnd.error ?? '' })
    context.agentUsage.delete(taskId)
    return
  }
  const owner = context.taskOwner.get(taskId)
  // Questions beside the work are started without an owner, so their steps stay out of the team's
  // view.
  if (!owner || !isCurrent(context, owner.round)) return
  if (event) takeChunk(context, taskId, event)
  else showStep(context, taskId, owner, news)
}

/**
 * Without an assignment the step is the project manager's. It gets live text under the id 'pm',
 * but no progress message in the chat.
 */
function showStep(context: TeamContext, taskId: string, { round, assignment }: TaskOwner, news: TaskEvent): void {
  const { stepStart, stepEnd, stepIndex = 0 } = news
  const team = teamOf(context, round)
  const name = assignment ? memberName(team, assignment.memberId) : team.pm.name || '项目经理'
  const progress = assignment && progressText(name, news)
  if (progress) memberSays(context, round, assignment, 'progress', progress, { taskId })
  if (stepEnd) endLiveText(context, taskId, stepEnd.status === 'done')
  if (!stepStart) return
  beginLiveText(context, {
    teamId: team.id,
    memberId: assignment?.memberId ?? 'pm',
    memberName: name,
    role: assignment ? 'member' : 'pm',
    taskId,
    stepIndex,
    stepLabel: stepStart.agentName || name,
    local: stepStart.localExec !== undefined,
  })
}

/**
 * An empty text means that there is nothing to tell, and no message is sent.
 */
function progressText(name: string, { stepStart, stepEnd, taskStopping, stepIndex = 0 }: TaskEvent): string {
  // Indexes start at 0, so index 0 is shown as 第 1 步.
  const step = `第 ${stepIndex + 1} 步`
  if (stepStart) {
    return `▶ ${name} 开始${step}：${stepStart.agentName || name}${stepStart.localExec ? '（本地直呼 · 0 token）' : ''}`
  }
  if (!stepEnd) return taskStopping ? `⏸ ${name} 的执行正在停止…` : ''
  // Whoever has stopped it has told why.
  if (stepEnd.status === 'stopped') return ''
  const isOk = stepEnd.status === 'done'
  // Output for a success, the error for a failure, at most 300 characters of either. An empty one
  // takes its colon with it.
  const tail = truncate((isOk ? stepEnd.output : stepEnd.error)?.trim(), 300)
  return `${isOk ? '✔' : '✘'} ${name} ${step}${isOk ? '完成' : '失败'}${tail && `：${tail}`}`
}
