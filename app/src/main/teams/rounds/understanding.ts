/** A member whose assignment has bounds first says in its own words what it has understood. Its work goes on in any case. */
import type { TeamMember } from '../../../shared/teams'
import { wordsFor } from '../../../system/choices'
import { readObject, withoutThoughts } from '../../../system/model-replies'
import { errorText, truncate } from '../../../system/util'
import { askMember } from '../calls/asking-member'
import type { TeamContext } from '../context'
import { misunderstandingWarning, understandingRequest } from '../prompts/member'
import { memberName, type TeamAssignment, type TeamRound } from '../round'
import { memberSays, systemSays } from '../round-chat'
import { teamOf } from '../round-home'

/**
 * Asks for the restatement, shows it in the chat and compares it with what is forbidden. Without a
 * scope or a forbidden item there is nothing to restate, so no model is called.
 */
export async function memberAck(
  context: TeamContext,
  round: TeamRound,
  member: TeamMember,
  assignment: TeamAssignment,
) {
  const { aborted, scope, forbidden } = assignment
  if (round.stopped || aborted || (!scope && forbidden.length === 0)) return
  // The handler returns nothing, so a failed call ends at the check below and doesn't reach the
  // caller as an error.
  const restatement = await askToRestate(context, round, member, assignment).catch(error => {
    context.log(`成员理解回执异常: ${errorText(error)}`)
  })
  if (!restatement) return
  const text = `我的理解（请项目经理核对）：${truncate(restatement, 400)}`
  memberSays(context, round, assignment, 'ack', text, { generated: 'model', ackDetail: true })
  // An item counts when it occurs word for word. The whole restatement is searched, not just the
  // 400 characters that the chat shows.
  if (!forbidden.some(item => restatement.includes(item))) return
  // The warning is kept on the assignment and not sent as a message of its own.
  assignment._correctionPrefix = misunderstandingWarning(assignment)
  const name = memberName(teamOf(context, round), member.id)
  systemSays(
    context,
    round,
    `⚠️ 已提示「${name}」其复述疑似跑偏（把禁止项当成要执行的动作），并在其任务里强化了禁止项。`,
  )
}

/**
 * Answers nothing when the call didn't end well, which `memberAck` takes as no restatement.
 */
async function askToRestate(context: TeamContext, round: TeamRound, member: TeamMember, assignment: TeamAssignment) {
  const message = understandingRequest(teamOf(context, round), assignment)
  const { skillIds } = member
  const { status, reply } = await askMember(context, round, member, { purpose: '复述任务', message, skillIds })
  if (status !== 'done') return context.log(`成员回执未正常完成(${status})，按原任务继续`)
  // An object that was cut off still serves. A reply with neither is taken as plain text, without
  // the model's thoughts.
  const { object, cut } = readObject(reply, 'last')
  return object || cut ? wordsFor(object ?? cut, 'ack') : withoutThoughts(reply)
}
