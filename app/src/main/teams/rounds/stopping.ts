/** Stopping only asks: it marks the round and ends what the round waits for. The round then ends by itself. */
import { hasEnded, isActive, MANAGER_CHAT } from '../../../shared/teams'
import { stopTeamTask } from '../calls/team-task'
import { flushLog } from '../chat-logs'
import type { TeamContext } from '../context'
import { tellPhone } from '../forwarding'
import { memberName, type TeamRound, titleOf } from '../round'
import { pmAnswers, pmTells, showState, systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { requireTeam } from '../team-store'
import { clearRound } from './checkpoint'
import { CANCELLED, decide } from './decisions'
import { endRound } from './ending'
import { oweRow } from './rows'

const NO_ROUND = '本群当前没有正在执行的任务轮'

export const REVIEW_STOPPED = '已停止，任务没有开始执行。'

/** A goal may be in its pre-review for minutes. Answers whether one was. */
export function stopReview(context: TeamContext, teamId: string): boolean {
  const review = context.reviews.get(teamId)
  if (!review) return false
  review.isStopped = true
  context.heldGoals.delete(teamId)
  void stopTeamTask(context, review.taskId)
  pmAnswers(context, requireTeam(context, teamId), REVIEW_STOPPED, 'stop')
  return true
}

/** The user's stop. */
export function stopRound(context: TeamContext, teamId: string) {
  if (stopReview(context, teamId)) return { roundId: null, status: 'stopped' }
  const round = context.rounds.get(teamId)
  if (!round || hasEnded(round)) throw new Error(NO_ROUND)
  if (round.status === 'interrupted') abandon(context, round, '已放弃上次中断的任务。')
  else stopRoundInternal(context, teamId, '本轮已由用户手动停止')
  return { roundId: round.id, status: round.status }
}

/** Also a goal that is still in its pre-review. Does nothing to a team whose round has ended. */
export function stopRoundInternal(context: TeamContext, teamId: string, notice: string): void {
  stopReview(context, teamId)
  const round = context.rounds.get(teamId)
  if (!round || hasEnded(round)) return
  // An interrupted round has nobody to end it, and gets no row.
  if (round.status === 'interrupted') round._recorded = true
  round.stopped = true
  round.status = 'stopped'
  round._outcome = notice
  decide(round, CANCELLED)
  // At once: its end may take a while, and a restart must neither forget it nor offer to resume it.
  oweRow(context, round)
  clearRound(context, round)
  for (const taskId of [...round.pmTaskIds, ...[...round._checks, ...round.assignments].map(({ taskId }) => taskId)]) {
    void stopTeamTask(context, taskId)
  }
  systemSays(context, round, notice, {}, 'stop')
  flushLog(context, teamId)
  showState(context, round)
}

/** Gives up an interrupted round. */
export function abandon(context: TeamContext, round: TeamRound, notice?: string): void {
  Object.assign(round, { status: 'stopped', stopped: true })
  endRound(context, round)
  context.rounds.delete(round.teamId)
  if (notice) systemSays(context, round, notice, {}, 'stop')
  showState(context, round)
}

export function stopMember(context: TeamContext, teamId: string, memberId: string, reason: string) {
  const round = context.rounds.get(teamId)
  if (!round) throw new Error(NO_ROUND)
  if (!round.assignments.some(assignment => assignment.memberId === memberId)) {
    throw new Error('未找到该主业务 Agent 的当前任务')
  }
  abortMember(context, teamId, memberId)
  const text = reason || `已停止「${memberName(teamOf(context, round), memberId)}」的执行进程。`
  pmTells(context, round, memberId, 'stop', text, { stopped: true })
  return { memberId, stopped: true as const }
}

/** Ends what the member does in the team's round, and keeps it from starting anything else there. */
export function abortMember(context: TeamContext, teamId: string, memberId: string): void {
  const round = context.rounds.get(teamId)
  if (!round || !isActive(round)) return
  const isHis = (work: { memberId: string }) => work.memberId === memberId
  for (const assignment of round.assignments.filter(isHis)) assignment.aborted = true
  for (const { taskId } of [...round._checks, ...round.assignments].filter(isHis)) void stopTeamTask(context, taskId)
}

/** Before the records of another scope are loaded: the rounds of this one end now, in their own. */
export function leaveScope(context: TeamContext): void {
  for (const round of context.rounds.values()) {
    if (round.status === 'interrupted') continue
    stopRoundInternal(context, round.teamId, '已切换用户，本轮执行已停止')
    endRound(context, round)
  }
  context.rounds.clear()
}

/** The runner's end stops its tasks. A round must not take that for its own end, or nothing would be left to resume. */
export function freezeRounds(context: TeamContext): void {
  const { rounds, closing, waiters } = context
  // One that is over and still tidying up has nothing to resume, and would never get its row.
  for (const round of rounds.values()) {
    if (hasEnded(round)) endRound(context, round)
    else if (isActive(round)) tellPhones(context, round)
  }
  const analysed = [...context.managerAnalyses].map(analysis => analysis.groupId)
  for (const groupId of new Set([...context.managerPending.keys(), ...analysed])) {
    tellPhone(context, MANAGER_CHAT + groupId, '软件正在退出，目标还没有派发。下次打开软件后，请重新发送。')
  }
  closing.abort(new Error('软件正在退出'))
  for (const { cancelTimer } of waiters.values()) cancelTimer()
  waiters.clear()
}

/** The team's own, and that of the management group which has given it the goal. */
function tellPhones(context: TeamContext, round: TeamRound): void {
  const groupId = context.managerDispatch.get(round.id)
  const goal = titleOf(round)
  const text = `软件正在退出，「${goal}」已中断。下次打开软件后，回复「继续执行」即从中断处继续。`
  tellPhone(context, round.teamId, text)
  if (groupId) tellPhone(context, MANAGER_CHAT + groupId, `多Agent群「${teamOf(context, round).name}」：${text}`)
}
