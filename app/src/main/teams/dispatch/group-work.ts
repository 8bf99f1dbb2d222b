/** What a management group and its teams are in the middle of: told, and stopped, in words. */

import { isActive } from '../../../shared/teams'
import { truncate } from '../../../system/util'
import { stopTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import type { RunningAnalysis } from '../manager-state'
import { quotedNames } from '../managers/chat'
import { changeEntry, managerPendingTeamConfirms, requireManager, takePending } from '../managers/records'
import { lines } from '../prompts/lines'
import type { TeamRound } from '../round'
import { roundStatusText } from '../rounds/progress'
import { stopRound, stopRoundInternal } from '../rounds/stopping'
import { findTeam } from '../team-store'

/**
 * Goes by the record of who gave the round, not by membership: what a team does for its own chat
 * is left out, and so is a round that has ended.
 */
const roundsOf = (context: TeamContext, groupId: string): TeamRound[] =>
  [...context.rounds.values()].filter(round => context.managerDispatch.get(round.id) === groupId && isActive(round))

const analysesOf = ({ managerAnalyses }: TeamContext, groupId: string): RunningAnalysis[] =>
  [...managerAnalyses].filter(analysis => analysis.groupId === groupId)

/**
 * A split that waits for the user's yes doesn't count as work here. In lead, answerSplit has dealt
 * with that case before the steps that ask this.
 */
export const isAtWork = (context: TeamContext, groupId: string): boolean =>
  analysesOf(context, groupId).length > 0 || roundsOf(context, groupId).length > 0

/**
 * Finds the round on record for each team of the group, whoever gave it the work. A caller that
 * means only the group's own work has to filter further, as stopGroup does. Teams without a round
 * drop out.
 */
export const interruptedRounds = (context: TeamContext, groupId: string): TeamRound[] =>
  requireManager(context, groupId)
    .pmTeams.flatMap(({ teamId }) => context.rounds.get(teamId) ?? [])
    .filter(({ status }) => status === 'interrupted')

export const namesOf = (context: TeamContext, rounds: readonly TeamRound[]): string =>
  quotedNames(rounds.flatMap(({ teamId }) => findTeam(context, teamId)?.name ?? []))

/** All that the group does, at whatever stage. */
export function stopGroup(context: TeamContext, groupId: string, said: string): string {
  // Read before anything is stopped, because roundsOf passes over rounds that are no longer
  // active, and both the loop and the count in the answer need them.
  const rounds = roundsOf(context, groupId)
  const wasSplitting = stopSplitting(context, groupId)
  // Reaches the parts that still queue behind a team's other work: they have no round to stop yet,
  // but handOver looks at this flag when their turn comes and throws instead of starting.
  for (const dispatch of context.managerRounds) if (dispatch.groupId === groupId) dispatch.isStopped = true
  for (const { teamId } of rounds) stopRoundInternal(context, teamId, `用户要求终止：${said}`)
  if (rounds.length > 0) return `已停止 ${rounds.length} 个多Agent群的执行。`
  if (wasSplitting) return '已停止，目标没有派发。'
  // A team's own interrupted work isn't the group's to give up.
  const interrupted = interruptedRounds(context, groupId).filter(
    ({ id }) => context.managerDispatch.get(id) === groupId,
  )
  // Only reached when nothing ran and nothing was being split, so one stop never ends running work
  // and gives up interrupted work together.
  for (const { teamId } of interrupted) stopRound(context, teamId)
  return interrupted.length > 0
    ? `已放弃${namesOf(context, interrupted)}上次中断的任务。`
    : '本管理群当前没有正在执行的目标。'
}

/** Answers whether a goal was still to be handed out. */
function stopSplitting(context: TeamContext, groupId: string): boolean {
  const analyses = analysesOf(context, groupId)
  for (const analysis of analyses) {
    analysis.isStopped = true
    void stopTeamTask(context, analysis.taskId)
  }
  const isPending = context.managerPending.has(groupId)
  // The plan is taken out of managerPending and its entry in the history closed in one go;
  // otherwise the goal would go on looking as if it ran.
  if (isPending) changeEntry(context, groupId, takePending(context, groupId).historyId, { status: 'failed' })
  return isPending || analyses.length > 0
}

/** For a model that is to answer a question about it. */
export const workInWords = (context: TeamContext, groupId: string): string =>
  lines(
    progressOfGroup(context, groupId),
    ...managerPendingTeamConfirms(context, groupId).map(
      ({ teamName, text }) => `【「${teamName}」在等用户确认】\n${text}`,
    ),
  )

/**
 * The earliest stage that applies gives the answer: analysis, a plan that waits, active rounds,
 * interrupted ones, and at last how the newest goal ended.
 */
export function progressOfGroup(context: TeamContext, groupId: string): string {
  if (analysesOf(context, groupId).length > 0) return '正在分析目标，还没有派发。'
  if (context.managerPending.has(groupId)) return '拆解方案在等你确认：回复「确认执行」直接派发；要调整请直接回复意见。'
  const waiting = managerPendingTeamConfirms(context, groupId).map(({ teamId }) => teamId)
  const rounds = roundsOf(context, groupId)
  if (rounds.length > 0) {
    const states = rounds.map(round =>
      lines(
        `【${findTeam(context, round.teamId)?.name}】${waiting.includes(round.teamId) ? '等你确认：回复「确认执行」即开始' : ''}`,
        roundStatusText(context, round),
      ),
    )
    return lines('当前进展（实时，未调模型）：', ...states)
  }
  const interrupted = interruptedRounds(context, groupId)
  if (interrupted.length > 0) {
    return `${namesOf(context, interrupted)}上次的任务因中断未完成。回复「继续执行」从中断处继续，回复「停止」就放弃。`
  }
  // The newest entry stands first. Nothing is at work by now, so a status other than done or
  // failed is told as a goal that was cut off.
  const [last] = requireManager(context, groupId).history
  if (!last) return '本管理群当前没有正在执行的目标。'
  const end = last.status === 'done' ? '已完成' : last.status === 'failed' ? '未全部完成' : '因软件中断未完成'
  return `本管理群当前没有正在执行的目标。上一个目标「${truncate(last.userText, 60)}」${end}。`
}
