/** How far a team is, in words and without asking a model. */

import { isActive, type RoundStatus, type TeamHistoryEntry, type TeamRecord } from '../../../shared/teams'
import { truncate } from '../../../system/util'
import type { TeamContext } from '../context'
import { lines } from '../prompts/lines'
import { type Goal, memberName, type TeamRound, titleOf, workedMs } from '../round'
import { teamOf } from '../round-home'

/**
 * A status without an entry, such as running, adds no sentence to the member list.
 */
const STAGES: Partial<Record<RoundStatus, string>> = {
  planning: '正在制定执行计划。',
  awaiting_confirm: '正在等你确认：回复「确认执行」即继续，要调整请直接回复意见。',
  reviewing: '成员都已收工，正在检查并交付成果。',
}

const ENDS: Partial<Record<RoundStatus, string>> = { done: '已完成', failed: '未成功', stopped: '已停止' }

/**
 * The order of the checks sets what is told: an active round, a review under way, a held goal, an
 * interrupted round, and finally the last finished one.
 */
export function progressOf(context: TeamContext, team: TeamRecord, last: TeamHistoryEntry | undefined): string {
  const round = context.rounds.get(team.id)
  if (round && isActive(round)) {
    const seconds = Math.round(workedMs(round) / 1000)
    // 125 seconds read "2分5秒", 60 read "1分0秒" and 45 just "45秒".
    const elapsed = `${seconds >= 60 ? `${Math.floor(seconds / 60)}分` : ''}${seconds % 60}秒`
    return `当前进展（实时，未调模型）：\n${whereItIs(context, round)}\n已用 ${elapsed}。`
  }
  if (context.reviews.has(team.id)) return '任务正在预审，还没有开始执行。'
  // An interrupted round hides a held goal, so the user is offered to resume.
  const held = round?.status === 'interrupted' ? undefined : context.heldGoals.get(team.id)
  if (held) {
    // Held without a known problem, the goal needs nothing but the word to begin.
    if (!held.problem) return notBegun(held)
    return '任务预审发现问题，还没有开始执行。请修改要求后重新发送；若确认无误，请回复「按原要求执行」。'
  }
  if (round?.status === 'interrupted') {
    return lines(
      `上次任务「${titleOf(round)}」因中断未完成：`,
      roundStatusText(context, round),
      '回复「继续执行」从中断处继续，回复「新建」则重新开始。',
    )
  }
  if (!last) return '本群当前没有正在执行的任务。请直接发送要做的事。'
  // A last status that ENDS doesn't list is simply called ended.
  return lines(
    `本群当前没有正在执行的任务。上一轮「${titleOf(last)}」${ENDS[last.status] ?? '已结束'}。`,
    last.finalFile && `📄 交付文件：${last.finalFile}`,
  )
}

export const notBegun = ({ text }: Goal): string =>
  `「${titleOf({ userText: text })}」还没有开始执行。回复「按原要求执行」就开始；要调整请直接回复意见。`

export const whereItIs = (context: TeamContext, round: TeamRound): string =>
  lines(roundStatusText(context, round), STAGES[round.status])

/**
 * One line for each assignment in the plan's order, with its task cut to about 60 characters, or
 * left off when empty. Before a plan exists the list is empty and a fixed sentence takes its
 * place.
 */
export function roundStatusText(context: TeamContext, round: TeamRound): string {
  const team = teamOf(context, round)
  const statusLines = round.assignments.map(
    ({ memberId, status, task }) =>
      `· ${memberName(team, memberId)}：${status}${task && `｜任务：${truncate(task, 60)}`}`,
  )
  return statusLines.join('\n') || '（尚无已派发的子任务）'
}
