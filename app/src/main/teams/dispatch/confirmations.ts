/** What the teams wait for is answered in the management group, one by one or all at once. */
import { AWAITED, type ManagerTeamConfirm } from '../../../shared/teams/managers'
import { trimmed } from '../../../system/util'
import type { TeamContext } from '../context'
import { quotedNames, voicesOf } from '../managers/chat'
import { managerPendingTeamConfirms, requireManager } from '../managers/records'
import { clearManagerTeamConfirm } from '../managers/relays'
import type { Decision } from '../round'
import { confirmPlan } from '../rounds/decisions'

/**
 * The team's round takes the answer first. If confirmPlan throws, the clearing below isn't
 * reached, so the entry isn't removed for an answer that wasn't taken.
 */
export function answerTeam(context: TeamContext, teamId: string, decision: Partial<Decision>) {
  const answer = confirmPlan(context, teamId, decision)
  clearManagerTeamConfirm(context, teamId)
  return answer
}

export function confirmManagerTeamPlan(
  context: TeamContext,
  groupId: unknown,
  teamId: unknown,
  { accept, feedback }: Partial<Decision>,
) {
  const { id } = requireManager(context, groupId)
  // The id comes in unchecked, so it is trimmed and looked up among what this group waits for.
  // From here on the id of the entry found is used, and an id without one ends in the error.
  const waiting = managerPendingTeamConfirms(context, id).find(entry => entry.teamId === trimmed(teamId))
  if (!waiting) throw new Error('该多Agent群当前没有待确认的事项')
  // Answered before anything is written to the chat, so a failure here leaves no line that tells
  // of a confirmation.
  const answer = answerTeam(context, waiting.teamId, { accept, feedback })
  const { user } = voicesOf(context, id)
  const meta = { teamId: waiting.teamId }
  if (accept) user('ack', `✅ 已确认「${waiting.teamName}」的${AWAITED[waiting.kind]}，该群开始执行。`, meta)
  else user('task', `✏️ 已对「${waiting.teamName}」提出修改意见：${trimmed(feedback) || '重新规划'}`, meta)
  return answer
}

export function authorizeManagerTeamConfirms(
  context: TeamContext,
  groupId: unknown,
  agreed?: readonly Pick<ManagerTeamConfirm, 'teamId'>[],
): { confirmed: number } {
  const { id } = requireManager(context, groupId)
  // Without a list, whatever waits is meant. An empty list means no team and so ends in the error
  // below, as does a list that names just teams with nothing waiting.
  const isMeant = (teamId: string) => agreed === undefined || agreed.some(each => each.teamId === teamId)
  const waiting = managerPendingTeamConfirms(context, id).filter(({ teamId }) => isMeant(teamId))
  if (waiting.length === 0) throw new Error('当前没有待确认的子群事项')
  for (const { teamId } of waiting) answerTeam(context, teamId, { accept: true })
  const names = quotedNames(waiting.map(({ teamName }) => teamName))
  voicesOf(context, id).manager(
    'ack',
    `🪄 已按你的授权，代为确认 ${waiting.length} 个多Agent群的方案（${names}），全部开始执行。`,
    { zeroToken: true },
  )
  return { confirmed: waiting.length }
}
