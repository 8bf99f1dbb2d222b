/** One member's work in a round, with the redos that the user's adjustments cause. */
import type { TeamMember, TeamPolicy } from '../../../shared/teams'
import { errorText, truncate } from '../../../system/util'
import type { TeamContext } from '../context'
import { labelled } from '../prompts/lines'
import { missingWorkLine } from '../prompts/member'
import { memberName, memberOf, memberTimeoutMs, type TeamAssignment, type TeamRound } from '../round'
import { memberSays, pmTells, showState, systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import type { TaskEnd } from '../round-state'
import { type MemberEnd, reportFailure, runMemberTask } from './member-task'
import { predecessorsOf } from './scheduler'
import { memberAck } from './understanding'

/** Leaves the outcome in the assignment. Never fails. */
export async function runAssignment(
  context: TeamContext,
  round: TeamRound,
  assignment: TeamAssignment,
  policy: TeamPolicy,
): Promise<void> {
  const { memberId } = assignment
  const team = teamOf(context, round)
  const member = memberOf(team, memberId)
  // Looked up at each call, because the assignment may have passed to another member while the run
  // was going on.
  const name = () => memberName(teamOf(context, round), assignment.memberId)
  // The notice is both the stored reason and the chat message, so the two can't differ.
  const fail = (notice: string) => {
    Object.assign(assignment, { status: 'failed', failedReason: notice })
    systemSays(context, round, notice, { taskId: assignment.taskId ?? undefined })
  }
  try {
    // Returning inside the try still passes through the finally, so a removed member's assignment
    // gets its end time as well.
    if (!member) return fail(`无法执行：主业务Agent（${memberId}）已从本群移除。`)
    if (!assignment.aborted) {
      memberSays(context, round, assignment, 'ack', '收到，开始执行。过程节点我会实时上报到群里。', { zeroToken: true })
    }
    // A redo has a revision number above zero and skips this step.
    if (assignment.revisionRound === 0) await memberAck(context, round, member, assignment)
    // The round may have been stopped while the acknowledgement was awaited; nothing is started
    // then.
    if (round.stopped) return
    const { status } = await runWithRedos(context, round, member, assignment, policy)
    // Other endings were already reported on the way by runMemberTask or endWithout. A time-out is
    // left to this place, which knows the limit: 7,200,000 ms are told as 120 minutes.
    if (status !== 'timeout') return
    fail(
      `@${name()} 的任务超过 ${Math.round(memberTimeoutMs(round, policy) / 60_000)} 分钟仍未结束，已停止其执行程序。` +
        '（如需更长执行时间，可在「多Agent团队」编辑里调大「单个成员超时」；视频渲染/批量转换/大篇幅施组类长任务建议设 ≥ 90 分钟。）',
    )
  } catch (error) {
    fail(`@${name()} 执行过程中发生异常：${errorText(error)}`)
    context.log(`主业务Agent执行异常: ${errorText(error)}`)
  } finally {
    assignment.finishedAt = Date.now()
    showState(context, round)
  }
}

/** Answers how the last run has ended. Fails when the runner refuses the task. */
export async function runWithRedos(
  context: TeamContext,
  round: TeamRound,
  member: TeamMember,
  assignment: TeamAssignment,
  policy: TeamPolicy,
): Promise<TaskEnd> {
  for (;;) {
    // Another may have taken over its work.
    const worker = memberOf(teamOf(context, round), assignment.memberId) ?? member
    const end = await runMemberTask(context, round, worker, assignment, policy)
    // After a stop, an abort or a time-out no redo starts, whatever correction is waiting or work
    // is missing.
    const isOver = round.stopped || assignment.aborted || end.status === 'timeout'
    if (assignment.pendingCorrection && !isOver) {
      // What it builds on is to be changed first.
      if (isToWait(round, assignment, policy)) return end
      // beginRedo clears the correction even when it refuses, so the limit is told once and the
      // loop ends with what was made.
      if (beginRedo(context, round, assignment)) continue
      return end
    }
    // Reached without a correction, or with one that comes too late; the latter is dropped so that
    // it doesn't reopen the work afterwards.
    assignment.pendingCorrection = ''
    if (isOver || !end.missing) return end
    if (assignment._isAskedAgain) return endWithout(context, round, assignment, end)
    askAgain(context, round, assignment, end.missing)
  }
}

/**
 * Asking for missing work doesn't raise revisionRound, so it uses up none of the user's redos. The
 * flag set here lets runWithRedos ask once and then settle with endWithout.
 */
function askAgain(context: TeamContext, round: TeamRound, assignment: TeamAssignment, missing: string): void {
  const { id, memberId } = assignment
  assignment._isAskedAgain = true
  assignment._correctionPrefix = missingWorkLine(missing)
  const text = `@${memberName(teamOf(context, round), memberId)} 没有找到你的成果：${missing}。请现在交出完整内容。`
  pmTells(context, round, memberId, 'revise', text, { assignmentId: id })
}

/** What it has made counts, and the rest is told at the end. Who has made nothing has failed. */
function endWithout(context: TeamContext, round: TeamRound, assignment: TeamAssignment, end: MemberEnd): TaskEnd {
  if (assignment.artifacts.length > 0) return end
  assignment.status = 'failed'
  const answer = labelled('，只回复了：', truncate(assignment.resultText.trim(), 200)) ?? ''
  reportFailure(context, round, assignment, `要求补交后仍没有交出：${end.missing}${answer}`)
  return { status: 'failed', error: '' }
}

function isToWait(round: TeamRound, assignment: TeamAssignment, { dependencyScheduling }: TeamPolicy): boolean {
  // Just an explicit false switches waiting off; an unset policy counts as on. When the member
  // waits, its correction stays in place, and reopenCorrected can pick it up later.
  if (dependencyScheduling === false) return false
  const others = predecessorsOf(round.assignments, assignment).flat()
  return others.some(
    ({ status, pendingCorrection }) => pendingCorrection || status === 'pending' || status === 'running',
  )
}

/** Whoever may not is named, and keeps what it does. */
export function mayRedo(context: TeamContext, round: TeamRound, { memberId, revisionRound }: TeamAssignment): boolean {
  const team = teamOf(context, round)
  const { maxRevisions } = team.policy
  // With a limit of 2, revisions 0 and 1 may begin another redo, and an assignment at 2 is
  // refused.
  if (revisionRound < maxRevisions) return true
  const notice = `@${memberName(team, memberId)} 已达本轮纠偏上限（${maxRevisions} 次），不再重启其进程；项目经理将在最终复核中如实说明该项。`
  systemSays(context, round, notice)
  return false
}

/** Answers whether the assignment is done again, with the correction that waits for it. */
function beginRedo(context: TeamContext, round: TeamRound, assignment: TeamAssignment): boolean {
  const { memberId, pendingCorrection: correction } = assignment
  const name = memberName(teamOf(context, round), memberId)
  assignment.pendingCorrection = ''
  if (!mayRedo(context, round, assignment)) return false
  const revision = ++assignment.revisionRound
  assignment._revisionNote = correction
  // Has to come before the next run, which overwrites the result text and the artifacts.
  keepForRedo(assignment)
  const text = `@${name} 用户提出了新的要求，请在已有成果上落实：\n${correction}`
  pmTells(context, round, memberId, 'revise', text, { assignmentId: assignment.id, revision, generated: 'model' })
  return true
}

export const changedBefore = (name: string): string =>
  `「${name}」已按用户要求修改其成果，请把修改后的内容更新到你的成果里。`

/** Of the work that is over, what the user wants otherwise waits again, with all that builds on it. */
export function reopenCorrected(
  context: TeamContext,
  round: TeamRound,
  over: readonly TeamAssignment[],
): TeamAssignment[] {
  // Contract work and aborted assignments are left out, also as dependants, so a correction
  // doesn't spread through them.
  const able = round.stopped ? [] : over.filter(({ contract, aborted }) => !contract && !aborted)
  const corrected = able.filter(({ pendingCorrection }) => pendingCorrection)
  const reopened: TeamAssignment[] = []
  // The list grows while it is walked, which carries a change down the chain. If B builds on A and
  // C on B, a correction for A adds B, and B's turn adds C. The check against `corrected` keeps an
  // assignment from entering twice, so a circle ends too. A refused redo adds nobody.
  for (const assignment of corrected) {
    // Who was passed over has done nothing that could be done again.
    if (assignment.status !== 'skipped' && !beginRedo(context, round, assignment)) continue
    assignment.status = 'pending'
    reopened.push(assignment)
    const dependants = able.filter(other => other.dependsOn.includes(assignment.memberId) && !corrected.includes(other))
    for (const other of dependants) {
      // The correction is set before the dependant's own turn, where beginRedo takes it up. A
      // skipped one gets none, as it simply starts for the first time.
      if (other.status !== 'skipped')
        other.pendingCorrection = changedBefore(memberName(teamOf(context, round), assignment.memberId))
      corrected.push(other)
    }
  }
  return reopened
}

export function keepForRedo(assignment: TeamAssignment): void {
  assignment.prevResultText = assignment.resultText
  // Copies the paths, so the list stays as it was when the next run replaces the artifacts.
  assignment.prevArtifacts = assignment.artifacts.map(({ path }) => path)
}
