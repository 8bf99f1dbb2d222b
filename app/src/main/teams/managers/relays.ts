/** What a round tells the management group that has given it its goal. */
import { basename } from 'node:path'
import { type AwaitedKind, MANAGER_CHAT } from '../../../shared/teams'
import { AWAITED } from '../../../shared/teams/managers'
import { truncate } from '../../../system/util'
import { flushLog } from '../chat-logs'
import type { TeamContext } from '../context'
import type { ManagerDispatchRound } from '../manager-state'
import type { TeamFile, TeamRound } from '../round'
import { teamOf } from '../round-home'
import { quotedNames, voicesOf } from './chat'
import { changeEntry, emitManagerState } from './records'

export function relayTeamAwaitingToManager(
  context: TeamContext,
  round: TeamRound,
  kind: AwaitedKind,
  whole: string,
  files: readonly TeamFile[],
): void {
  // Only a round that took its goal from a management group has an entry here; for others nothing
  // happens.
  const groupId = context.managerDispatch.get(round.id)
  if (!groupId) return
  const team = teamOf(context, round)
  const text = truncate(whole, 4000)
  // Kept by team, so a later wait of the same team replaces its former one. A new map is made for
  // the group's first wait.
  const confirms = context.managerTeamConfirms.get(groupId) ?? new Map()
  context.managerTeamConfirms.set(
    groupId,
    confirms.set(team.id, { teamId: team.id, teamName: team.name, roundId: round.id, kind, text }),
  )
  voicesOf(context, groupId).team(team)(
    'plan',
    `多Agent群「${team.name}」的项目经理已给出${AWAITED[kind]}（待确认）：\n${text}\n\n⏳ 请在管理群确认：回复「确认执行」即开始，要调整请直接回复意见。`,
    { awaiting: true, roundId: round.id, memory: kind === 'memory', files: [...files] },
  )
  // Comes after the wait has been stored, since the state that is sent lists the waits.
  emitManagerState(context, groupId)
}

/** The wait is over, wherever it was answered. */
export function clearManagerTeamConfirm(context: TeamContext, teamId: string): void {
  // The team's id doesn't tell which group holds its wait, so all are searched. Only a group where
  // something was removed sends its state.
  for (const [groupId, confirms] of context.managerTeamConfirms) {
    if (confirms.delete(teamId)) emitManagerState(context, groupId)
  }
}

export function relayUserAdjustmentToManager(
  context: TeamContext,
  round: TeamRound,
  text: string,
  isStop: boolean,
): void {
  const groupId = context.managerDispatch.get(round.id)
  if (!groupId) return
  const team = teamOf(context, round)
  // Either way the manager is told not to hand the work out again, because the team already
  // follows the user's word.
  const news = isStop
    ? `用户已在群里要求停止本轮（「${truncate(text, 120)}」），本群已停止，管理者无需重复执行。`
    : `用户已在群里提了修改建议「${truncate(text, 200)}」，本群正在按此跟进（以用户建议为准），管理者无需重复执行或重新派发。`
  voicesOf(context, groupId).team(team)('revise', `多Agent群「${team.name}」：${news}`, {
    zeroToken: true,
    adjust: true,
    roundId: round.id,
  })
}

/** Whoever has written in the group's chat hears there, and on his phone, what the team says to that. */
export function relayAnswerToManager(context: TeamContext, round: TeamRound, text: string): void {
  // The link to the group is read and left in place, as ringBack still needs it for the round's
  // report.
  const groupId = context.managerDispatch.get(round.id)
  if (groupId) voicesOf(context, groupId).manager('inspect', text, { zeroToken: true })
}

/** Once for each round that has run, also when its team is gone by then. */
export function ringBack(context: TeamContext, round: TeamRound): void {
  const groupId = context.managerDispatch.get(round.id)
  if (!groupId) return
  // Removed before anything is told, so a second call for the same round ends at the check above
  // and no report is counted twice.
  context.managerDispatch.delete(round.id)
  const team = teamOf(context, round)
  const { status, _finalFile, _outcome } = round
  // A round that is done but partial isn't whole: it is announced as 部分完成, gives its reason, and
  // counts as unfinished below. A status other than done or failed reads 结束.
  const isWhole = status === 'done' && !round._isPartial
  const outcome = isWhole ? '完成' : status === 'done' ? '部分完成' : status === 'failed' ? '失败' : '结束'
  const file = _finalFile ? `｜最终交付：${_finalFile}` : ''
  const why = isWhole || !_outcome ? '' : `\n${truncate(_outcome, 1500)}`
  voicesOf(context, groupId).team(team)(
    'deliver',
    `多Agent群「${team.name}」本轮已${outcome}（${status}）${file}${why}`,
  )
  // It isn't told again after a kill.
  flushLog(context, MANAGER_CHAT + groupId)

  // A goal may have joined the round that works on another.
  for (const dispatch of [...context.managerRounds].filter(({ awaited }) => awaited.delete(round.id))) {
    // The filter has struck this round from the awaited ones while picking the goals, so each goal
    // hears of it once. A team can be listed as unfinished and still have its file listed.
    if (!isWhole) dispatch.unfinished.push(team.name)
    if (_finalFile) dispatch.files.push({ teamId: team.id, teamName: team.name, path: _finalFile })
    // After a restart, the others may still end the goal.
    const { unfinished, files } = dispatch
    const reportedCount = ++dispatch.reportedCount
    // Copies, because the live arrays go on growing with later reports while these become part of
    // the stored entry.
    const told = { reportedCount, unfinished: [...unfinished], files: [...files] }
    changeEntry(context, dispatch.groupId, dispatch.historyId, told)
    closeIfAllReported(context, dispatch)
  }
}

/**
 * Called after each report; ends the goal when no team is left to wait for.
 */
export function closeIfAllReported(context: TeamContext, dispatch: ManagerDispatchRound): void {
  // The order matters: delete has an effect and may run only when the first two checks have
  // passed. It answers false for a goal that is already closed, so the final message comes once.
  // With two teams awaited, the first report stops at the size check and the second gets through.
  if (dispatch.isDispatching || dispatch.awaited.size > 0 || !context.managerRounds.delete(dispatch)) return
  const { groupId, teamCount, unfinished, historyId, hasRefusals, files, isOneFile } = dispatch
  const isDone = unfinished.length === 0
  const isApart = files.length > 1
  // Takes two files or more. A goal that wanted one document then ends with word that the parts
  // aren't joined yet; with a single file it counts as reached.
  const reached = isApart && isOneFile ? '各部分都已写好，但还没有合成一份文件' : '总体目标已执行到位'
  // Teams that refused aren't in teamCount, so 其中 (among them) would be wrong with refusals. If
  // two teams took a part and a third refused, the text says that two have reported and names the
  // third as unfinished.
  const verdict = isDone ? reached : `${hasRefusals ? '' : '其中'}${quotedNames(unfinished)}未完成`
  const text = [
    `本轮派发的 ${teamCount} 个多Agent群均已反馈，${verdict}（详见上方各群交付）。`,
    ...files.map(({ teamName, path }) => `📄 「${teamName}」：${path}`),
    isApart && `以上 ${files.length} 份文件是分开的。要合并成一份，请在这里回复「合并成一份」。`,
  ]
  const buttons = files.map(({ path }) => ({ path, name: basename(path) }))
  voicesOf(context, groupId).manager('final', text.filter(Boolean).join('\n'), { zeroToken: true, files: buttons })
  // One unfinished team is enough for 'failed', even if others have delivered files.
  changeEntry(context, groupId, historyId, { status: isDone ? 'done' : 'failed' })
}
