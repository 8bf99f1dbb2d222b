/** Teams of a group go on with what a restart or the user's stop has ended. */

import { MISSING_DOCUMENT, MISSING_FOLDER } from '../../../shared/tasks'
import { errorText } from '../../../system/util'
import type { TeamContext } from '../context'
import { voicesOf } from '../managers/chat'
import { requireManager } from '../managers/records'
import { isUnfinished, projectOf, restOf, type Sender, type TeamRound } from '../round'
import { type Submission, submit } from '../rounds/submit'
import { findTeam } from '../team-store'
import { reportTo } from './handing-out'

/** What the group has given to its teams and isn't done. */
export const unfinishedRounds = (context: TeamContext, groupId: string): TeamRound[] =>
  requireManager(context, groupId)
    .pmTeams.flatMap(({ teamId }) => context.rounds.get(teamId) ?? [])
    .filter(round => isUnfinished(round) && round._groupId === groupId)

/** The goal that was cut off ends with its teams, if all that hadn't ended go on. */
export function awaitAgain(context: TeamContext, groupId: string, resumed: readonly TeamRound[]): void {
  const [last] = requireManager(context, groupId).history
  const own = resumed.filter(({ _groupId }) => _groupId === groupId)
  // A goal that has ended stays ended: its teams may go on, but no new record waits for them.
  if (last?.status !== 'running') return
  const { dispatchedCount, reportedCount = 0, unfinished = [], files = [], isOneFile = false } = last
  // With dispatchedCount 3 and reportedCount 1, both remaining teams have to be among the resumed.
  // If only one is, the sum is 2 and no record is made, as it would wait for a report that isn't
  // coming.
  if (own.length + reportedCount !== dispatchedCount) return
  // Rebuilds from the history what handOut keeps in memory. The lists are copied so that later
  // additions to the record don't change the entry behind its back.
  context.managerRounds.add({
    groupId,
    historyId: last.id,
    awaited: new Set(own.map(({ id }) => id)),
    teamCount: dispatchedCount,
    reportedCount,
    unfinished: [...unfinished],
    files: [...files],
    isOneFile,
    isDispatching: false,
  })
}

/**
 * Submits what is left of the round as fresh work in the same project, and links the new round to
 * the group once it is taken. A failure ends up in the chat, so callers needn't wait for it.
 */
export async function goOnAfterStop(
  context: TeamContext,
  groupId: string,
  round: TeamRound,
  sender: Sender | undefined,
): Promise<void> {
  const { teamId } = round
  const team = findTeam(context, teamId)
  if (!team) return
  const { team: voice, manager } = voicesOf(context, groupId)
  try {
    await submit(context, teamId, {
      text: restOf(round),
      skipPreReview: true,
      sender,
      projectDir: projectOf(round),
      onTaken(roundId) {
        reportTo(context, groupId, teamId, roundId)
        voice(team)('ack', '收到，我从中断处继续。', { zeroToken: true })
      },
    })
  } catch (error) {
    manager('error', `派发「${team.name}」失败：${errorText(error)}`)
  }
}

/**
 * Opens with a full stop because it is appended straight to the error's text.
 */
const WHERE_TO_SAY = '。请到该群里发送「继续执行」，在那里指明它现在的位置，或重新开始'

export async function resumeTeam(
  context: TeamContext,
  groupId: string,
  teamId: string,
  said: Submission,
): Promise<void> {
  const round = context.rounds.get(teamId)
  const team = findTeam(context, teamId)
  if (!round || !team) return
  // Linked before the submission, so that the round already belongs to the group when it starts to
  // run. The catch undoes this for a round that wasn't the group's own.
  context.managerDispatch.set(round.id, groupId)
  const { team: voice, manager } = voicesOf(context, groupId)
  try {
    await submit(context, teamId, said)
    voice(team)('ack', '收到，我从中断处继续。', { zeroToken: true })
  } catch (error) {
    // Resumed in its own chat, the group's work still reports here.
    if (round._groupId !== groupId) context.managerDispatch.delete(round.id)
    // A team that can't go on would leave the goal waiting for good, so its whole record is
    // dropped. The other teams go on all the same.
    for (const dispatch of context.managerRounds) {
      if (dispatch.awaited.has(round.id)) context.managerRounds.delete(dispatch)
    }
    const { code } = error as { code?: unknown }
    // Only where a folder or document is missing does it help to send the user to the team's own
    // chat, where he can give the new place.
    const isMoved = code === MISSING_FOLDER || code === MISSING_DOCUMENT
    manager('error', `派发「${team.name}」失败：${errorText(error)}${isMoved ? WHERE_TO_SAY : ''}`)
  }
}
