/** What a round has cost, and whether a team was the right means for it. */
import { safeGetTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import { lines } from '../prompts/lines'
import { addTokens, noTokens, type TeamRound } from '../round'
import { systemSays } from '../round-chat'

/**
 * Sums the tokens of the member tasks, stores the sums on the round and posts the summary in the
 * chat. The sums are built anew from the tasks on each call, so calling it twice doesn't count
 * them double; the manager's tokens are only read.
 */
export function roundStats(context: TeamContext, round: TeamRound): void {
  const { assignments, pmCalls, pmTokens } = round
  // A task that can't be found is left out, and its tokens and steps with it.
  const tasks = round.memberTasks.flatMap(id => safeGetTask(context, id) ?? [])
  const members = noTokens()
  for (const { totalTokens } of tasks) addTokens(members, totalTokens)
  round.memberTokens = members
  round.totalTokens = pmTokens.total + members.total

  const count = (wanted: string) => assignments.filter(({ status }) => status === wanted).length
  const redos = assignments.reduce((sum, { revisionRound }) => sum + revisionRound, 0)
  const localSteps = tasks.flatMap(({ steps }) => steps).filter(({ localExec }) => localExec).length
  const text = lines(
    `本轮结束｜主业务Agent：完成 ${count('done')} / 失败 ${count('failed')} / 共 ${assignments.length}｜纠偏重做 ${redos} 次` +
      `｜项目经理模型调用 ${pmCalls} 次（${pmTokens.total} token）｜主业务Agent 模型 ${members.total} token` +
      `｜本地直呼 0-token 步骤 ${localSteps} 个。`,
    hintFor(assignments.length, pmTokens.total, members.total),
    '（注：token 统计为任务级累计估算，实际以各模型计费为准。）',
  )
  systemSays(context, round, text)
}

/**
 * Equal costs give no hint, nor do members at 0 tokens. With two assignments, 5000 against 3000
 * tokens gives the second hint.
 */
function hintFor(assignments: number, pm: number, members: number): string | undefined {
  if (assignments === 1) {
    return '💡 本轮只有 1 个主业务Agent：这类任务建议直接用「单Agent」执行，省去项目经理编排的多余调用与 token。'
  }
  if (pm <= members || members === 0) return undefined
  return (
    `💡 本轮项目经理管理开销（${pm} token）高于主业务执行（${members} token）：` +
    '若子任务之间不需要项目经理协调/汇总成一份，建议改用「单Agent多次执行」，时间与 token 都更低。'
  )
}
