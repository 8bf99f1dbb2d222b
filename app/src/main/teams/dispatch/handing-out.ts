/** The parts of a goal are given to the teams, each as the user would give it there. */

import { isActive, type TeamRecord } from '../../../shared/teams'
import { errorText } from '../../../system/util'
import type { TeamContext } from '../context'
import type { Basis, ManagerDispatch, ManagerDispatchRound, ManagerPendingPlan } from '../manager-state'
import { voicesOf } from '../managers/chat'
import { changeEntry } from '../managers/records'
import { closeIfAllReported } from '../managers/relays'
import { isFromAnother, projectOf, type TeamRound } from '../round'
import { isElsewhere } from '../rounds/adjustment'
import { submit } from '../rounds/submit'
import { findTeam } from '../team-store'

type Dispatched = ManagerDispatch & ({ ok: true } | { error: string })

/**
 * Gives the parts to the teams one after another. A team that fails is noted by name and the next
 * one still gets its part, so this resolves with a result for each dispatch rather than rejecting
 * at the first failure.
 */
export async function handOut(context: TeamContext, groupId: string, split: ManagerPendingPlan) {
  const { plan, dispatches, undone, historyId, isOneFile } = split
  const round: ManagerDispatchRound = {
    groupId,
    historyId,
    awaited: new Set(),
    teamCount: dispatches.length,
    reportedCount: 0,
    unfinished: undone.map(({ teamName }) => teamName),
    files: [],
    isOneFile,
    isDispatching: true,
  }
  // Registered before the first team is asked, so that stopGroup can mark it while later teams are
  // still waiting for their part. The teamCount in it is provisional until tellDispatched sets it.
  context.managerRounds.add(round)
  const dispatched: Dispatched[] = []
  for (const dispatch of dispatches) {
    try {
      await handOver(context, split, dispatch, round)
      dispatched.push({ ...dispatch, ok: true })
    } catch (error) {
      round.unfinished.push(dispatch.teamName)
      dispatched.push({ ...dispatch, error: errorText(error) })
    }
  }
  tellDispatched(context, split, round, dispatched)
  return { plan, dispatched }
}

function tellDispatched(
  context: TeamContext,
  { plan, undone }: ManagerPendingPlan,
  round: ManagerDispatchRound,
  dispatched: readonly Dispatched[],
): void {
  const { groupId, historyId } = round
  const { manager } = voicesOf(context, groupId)
  const lines = dispatched.map(each =>
    'ok' in each ? `已派发到「${each.teamName}」项目经理：${each.task}` : `派发「${each.teamName}」失败：${each.error}`,
  )
  if (lines.length > 0) manager('assign', lines.join('\n'), { generated: 'model' })
  const dispatchedCount = dispatched.filter(each => 'ok' in each).length
  if (dispatchedCount === 0) {
    // No team has taken anything, so no report will ever close this goal: the record goes and the
    // entry is marked as failed here.
    context.managerRounds.delete(round)
    const reason =
      dispatched.length > 0 ? '' : '（管理者未能把任务对应到本群任何一个多Agent群，请检查群成员名册/管理者模型输出）'
    manager('error', `没有成功派发任何多Agent群，请检查名册与拆解结果。${reason}`)
    changeEntry(context, groupId, historyId, { plan, status: 'failed' })
    return
  }
  manager('system', `已派发 ${dispatchedCount} 个多Agent群，各群完成后会在此反馈进展和交付文件。`)
  changeEntry(context, groupId, historyId, {
    plan,
    dispatchedCount,
    unfinished: [...round.unfinished],
    isOneFile: round.isOneFile,
  })
  // From here on only the teams that took their part count. With three dispatches of which one
  // failed, and one part undone, dispatchedCount is 2 and hasRefusals compares 1 + 3 with 2, which
  // gives true.
  round.teamCount = dispatchedCount
  round.hasRefusals = undone.length + dispatched.length > dispatchedCount
  round.isDispatching = false
  // A quick team may have finished while others were still being handed their part, so the end of
  // the goal is also looked for here, once the count is final.
  closeIfAllReported(context, round)
}

/** The team's new round reports to the group, also after a restart. */
export function reportTo(context: TeamContext, groupId: string, teamId: string, roundId: string): void {
  // The link is kept twice: by round id for what looks up managerDispatch, and on the round itself
  // as _groupId, which unfinishedRounds and awaitAgain go by. Call it when the new round is
  // already in context.rounds, or the previous one gets marked.
  context.managerDispatch.set(roundId, groupId)
  const taking = context.rounds.get(teamId)
  if (taking) taking._groupId = groupId
}

/**
 * A part meant for the running work joins it in any case. Otherwise the current round must neither
 * come from a management group nor from another sender than this goal.
 */
const mayJoin = (context: TeamContext, current: TeamRound, split: ManagerPendingPlan, basis: Basis): boolean =>
  basis === 'running' || !(context.managerDispatch.has(current.id) || isFromAnother({ sender: current._sender }, split))

/**
 * What a team does for itself hears of the sub-goal as of any message of the same person. One management goal, though, is no
 * correction of another unless the manager has found it to be one, nor one project's of the other's: it waits for the end
 * of that.
 */
async function handOver(
  context: TeamContext,
  split: ManagerPendingPlan,
  dispatch: ManagerDispatch,
  round: ManagerDispatchRound,
): Promise<void> {
  const { teamId, task, basis, files } = dispatch
  const { groupId, awaited } = round
  const team = findTeam(context, teamId)
  if (!team) throw new Error('该多Agent群不存在')
  // Kept as a function because the same submission is made either at once or when the team's queue
  // reaches it.
  const give = async () => {
    // Asked when the turn comes and not when the part is queued, since the user may stop the goal
    // in between.
    if (round.isStopped) throw new Error('目标已停止')
    await submit(context, teamId, {
      text: task,
      attachments: files,
      skipPreReview: true,
      forceNew: basis === 'new',
      sender: split.sender,
      projectDir: split.projectDir,
      onTaken(roundId) {
        reportTo(context, groupId, teamId, roundId)
        awaited.add(roundId)
        voicesOf(context, groupId).team(team)('ack', `收到任务，我马上组织本群执行：${task}`, { zeroToken: true })
      },
    })
  }
  const current = context.rounds.get(teamId)
  const isBusy = current !== undefined && isActive(current)
  // An idle team starts at once. A busy one takes the part now only if it may join the current
  // round and that round belongs to the same project; otherwise the part waits.
  if (!isBusy || (mayJoin(context, current, split, basis) && !isElsewhere(split, projectOf(current)))) return give()
  queueUp(context, round, team, give)
  voicesOf(context, groupId).team(team)('ack', '本群正在执行上一项任务，完成后马上开始这一项。', { zeroToken: true })
}

/** The goal isn't over before the team has had its turn. */
function queueUp(
  context: TeamContext,
  round: ManagerDispatchRound,
  { id: teamId, name }: TeamRecord,
  give: () => Promise<void>,
): void {
  const { groupId, historyId, awaited } = round
  // Stands in for a round id that doesn't exist yet, for instance "waiting:h1:t2" for goal h1 and
  // team t2. While it is in awaited, the goal still has something to wait for.
  const place = `waiting:${historyId}:${teamId}`
  awaited.add(place)
  // Runs long after handOver has returned, when this team already counts as dispatched. A failure
  // can therefore no longer be thrown to handOut; it goes into unfinished and the chat instead.
  const begin = () =>
    give()
      .catch(error => {
        round.unfinished.push(name)
        voicesOf(context, groupId).manager('error', `派发「${name}」失败：${errorText(error)}`)
      })
      .finally(() => {
        // Taken out only after give has settled: if the team took the part, its real round id is
        // in awaited by then, and if it failed, the goal may have to end here.
        awaited.delete(place)
        closeIfAllReported(context, round)
      })
  context.managerQueues.set(teamId, [...(context.managerQueues.get(teamId) ?? []), begin])
}
