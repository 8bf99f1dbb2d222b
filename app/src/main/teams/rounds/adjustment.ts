/** A message during a round stops it, asks how far it is, or changes its direction. Only the last costs a model call. */
import type { Attachment } from '../../../shared/tasks'
import { inWords, readObject, textsIn, UNFINISHED_REPLY } from '../../../system/model-replies'
import { errorText, truncate } from '../../../system/util'
import { pmTask } from '../calls/pm-call'
import { stopTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import { adjustmentRequest } from '../prompts/planning'
import { memberName, type TeamRound } from '../round'
import { pmSays, systemSays, userSays } from '../round-chat'
import { teamOf } from '../round-home'
import { resolveMember } from './plan-reply'
import { stopRoundInternal } from './stopping'

export const isStopRequest = (text: string): boolean => /停|终止|取消/.test(text)

const PROGRESS_QUESTION = /进展|进度|状态|怎么样|如何|完成了吗|好了吗|好了没|到哪/

export async function handleAdjustment(context: TeamContext, round: TeamRound, text: string, files: Attachment[]) {
  userSays(context, round, text, files, { adjust: true })
  if (isStopRequest(text)) return stopRoundInternal(context, round.teamId, `用户要求终止：${text}`)
  if (PROGRESS_QUESTION.test(text)) {
    const seconds = Math.round((Date.now() - round.startedAt) / 1000)
    const elapsed = `${seconds >= 60 ? `${Math.floor(seconds / 60)}分` : ''}${seconds % 60}秒`
    const answer = `当前进展（实时，未调模型）：\n${roundStatusText(context, round)}\n已用 ${elapsed}。`
    return pmSays(context, round, 'inspect', answer, { zeroToken: true })
  }
  round._adjustments.push(text)
  pmSays(context, round, 'ack', '收到过程调整要求，我评估后跟进（不会中断整轮）。', { zeroToken: true })
  await adjust(context, round, text).catch(error => {
    context.log(`过程调整评估失败: ${errorText(error)}`)
    systemSays(context, round, `过程调整评估失败：${errorText(error)}（可点「停止本轮」终止）`)
  })
}

async function adjust(context: TeamContext, round: TeamRound, text: string): Promise<void> {
  const body = adjustmentRequest(text, roundStatusText(context, round))
  const { text: answer } = await pmTask(context, round, { purpose: '过程调整评估', body })
  const { object, cut } = readObject(answer, 'last')
  if (cut) throw new Error(UNFINISHED_REPLY)
  const reply = object ?? {}
  const summary = inWords(reply.summary) || '已收到并纳入跟进。'
  pmSays(context, round, 'inspect', `过程调整：${summary}`, { generated: 'model', adjust: true })
  if (inWords(reply.action).toLowerCase() !== 'adjust') return
  // The status lines give names, so the model may well answer with those.
  const targets = textsIn(reply.targetMemberIds).map(target => resolveMember(teamOf(context, round), target))
  for (const assignment of round.assignments) {
    if (assignment.status !== 'running' || (targets.length > 0 && !targets.includes(assignment.memberId))) continue
    assignment.pendingCorrection = inWords(reply.correction) || text
    void stopTeamTask(context, assignment.taskId)
  }
}

function roundStatusText(context: TeamContext, round: TeamRound): string {
  const team = teamOf(context, round)
  const statusLines = round.assignments.map(
    ({ memberId, status, task }) =>
      `· ${memberName(team, memberId)}：${status}${task && `｜任务：${truncate(task, 60)}`}`,
  )
  return statusLines.join('\n') || '（尚无已派发的子任务）'
}
