/** A round from its start, or from where it was interrupted, to its end. */
import type { TeamPolicy } from '../../../shared/teams'
import { errorText } from '../../../system/util'
import { nameUnable } from '../able-members'
import type { TeamContext } from '../context'
import { roundStats } from '../delivery/statistics'
import { detMergeFinal } from '../delivery/unreviewed-merge'
import type { TeamRound } from '../round'
import { pmSays, setStatus, showState, systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { saveRoundNow } from './checkpoint'
import { endRound } from './ending'
import { followUp } from './follow-up'
import { agreeOnPlan } from './planning'
import { endStopped, executePlan } from './stages'

/** Speaks of many pages or of drawings. In doubt the team's own time-out holds. */
const LONG_GOAL = /不少于\s*\d+\s*页|\d\d\s*页|图文表|横道图|双代号图|A3|长篇|篇幅大/
/**
 * Two hours, which the chat message in carryOut spells out as 120 minutes, so both have to change
 * together.
 */
const LONG_TIMEOUT_MS = 7_200_000

/** Never fails: a failure ends the round, and is told in its chat. */
export async function runRound(context: TeamContext, round: TeamRound, { isResumed = false } = {}): Promise<void> {
  try {
    await carryOut(context, round, isResumed)
    roundStats(context, round)
  } catch (error) {
    // Awaited, so that the status, the outcome and the fallback file are set before endRound gets
    // the round.
    await roundFail(context, round, errorText(error), isResumed)
  }
  endRound(context, round)
}

async function carryOut(context: TeamContext, round: TeamRound, isResumed: boolean): Promise<void> {
  const { policy } = teamOf(context, round)
  // A limit that the round already carries is kept, so a resumed round isn't told of it twice. A
  // goal with `50 页` matches and lifts a policy of 30 minutes to 120; `5 页` alone doesn't match,
  // and a policy of 120 minutes or more stays as it is.
  if (!round._taskTimeoutMs && policy.taskTimeoutMs < LONG_TIMEOUT_MS && LONG_GOAL.test(round.userText)) {
    round._taskTimeoutMs = LONG_TIMEOUT_MS
    systemSays(context, round, '⏱️ 检测到长任务（大篇幅/图文表/图件），已自动把单个成员超时放宽到 120 分钟。')
  }
  showState(context, round)
  // A locked plan decides where a resumed round goes on. With one it skips announcement, follow-up
  // and planning and goes straight to executePlan; without one it falls through to the path of a
  // new round.
  if (isResumed) {
    setStatus(context, round, round._plan ? 'running' : 'planning')
    if (round._plan) {
      saveRoundNow(context, round)
      systemSays(context, round, '🔄 正按上次锁定的契约从中断处继续执行剩余步骤（已完成部分不重做）…')
      return executePlan(context, round, round._plan, policy)
    }
    systemSays(context, round, '🔄 上次任务中断于计划阶段，重新分析拆解…')
  }
  saveRoundNow(context, round)
  announce(context, round, policy)
  // A truthy answer ends carryOut here, before any plan is made; otherwise the round is planned
  // like a new task.
  if (round.prevHistory && (await followUp(context, round, round.prevHistory))) return
  const plan = await agreeOnPlan(context, round, policy)
  if (plan) await executePlan(context, round, plan, policy)
  else endStopped(context, round, '本轮已停止（未进入执行）。')
}

function announce(context: TeamContext, round: TeamRound, { maxParallel }: TeamPolicy): void {
  systemSays(
    context,
    round,
    `本轮启动｜并发 ${maxParallel} 个主业务Agent｜本群模型调用：项目经理 1 次拆解 + 若干次巡检/复核/汇总；` +
      '主业务 Agent 执行按其自身配置计费（命中「本地直呼」的步骤仍为 0 token）。',
  )
  nameUnable(context, round)
  pmSays(context, round, 'ack', receiptOf(round), { zeroToken: true })
}

/**
 * With both forceNew and prevHistory set, forceNew decides the wording.
 */
function receiptOf({ forceNew, prevHistory }: TeamRound): string {
  if (forceNew) return '收到。这是「新建任务」，我直接做任务分析拆解（不再判断上一轮）。'
  if (!prevHistory) return '收到。我先分析任务，再制定执行计划。'
  return '收到。我先看这是不是对上一轮成果的修改或跟进；要做全新的任务，请以「新建任务：」开头发送。'
}

/** A stop makes the call fail that it has ended. That is no news to the user. */
async function roundFail(context: TeamContext, round: TeamRound, reason: string, isResumed: boolean): Promise<void> {
  context.log(`群「${teamOf(context, round).name}」编排异常: ${reason}`)
  if (!round._finalFile && !round.stopped) {
    round._finalFile = (await detMergeFinal(context, round, `本轮执行异常中止：${reason}`)).finalFile
  }
  // Set before the early return, so a stopped round still gets its status, but no outcome text and
  // no error message.
  round.status = round.stopped ? 'stopped' : 'failed'
  if (round.stopped) return
  round._outcome = `本轮编排失败：${reason}`
  if (isResumed) {
    context.log(`恢复中断轮异常: ${reason}`)
    systemSays(context, round, `恢复执行失败：${reason}（回复「新建」可重新开始）`, {}, 'error')
  } else systemSays(context, round, round._outcome, {}, 'error')
}

/** The round is active again when this returns. */
export function resumeInterrupted(context: TeamContext, round: TeamRound): Promise<void> {
  round._openQuestions = []
  round._resumedAt = Date.now()
  // runMemberTask ends an assignment at once as stopped while this flag is set, so it has to be
  // cleared before the round runs again.
  for (const assignment of round.assignments) assignment.aborted = false
  const receipt = '收到「继续执行」。我已识别上次中断的任务，将按之前锁定的契约从中断处继续（已完成的部分不重做）。'
  pmSays(context, round, 'ack', receipt, { zeroToken: true })
  // runRound works synchronously up to its first await, and carryOut sets the status before that.
  // So the round already counts as active when the promise is handed back.
  return runRound(context, round, { isResumed: true })
}
