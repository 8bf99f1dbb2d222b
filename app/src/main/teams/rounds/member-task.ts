/** One run of a member's agent. A redo continues the same task, so its steps, files and tokens add up. */
import type { TeamMember, TeamPolicy } from '../../../shared/teams'
import { truncate } from '../../../system/util'
import { notesIn } from '../../tasks/result-notes'
import { ownWords, safeGetTask, startTeamTask, stopTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import { deliveredFiles } from '../delivery/file-names'
import { labelled, lines } from '../prompts/lines'
import { memberRequest } from '../prompts/member'
import {
  memberName,
  memberTimeoutMs,
  noTokens,
  type TaskEnd,
  type TeamAssignment,
  type TeamFile,
  type TeamRound,
  userWordsOf,
} from '../round'
import { memberSays, showState, systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { predecessorsOf } from './scheduler'

const NAMED_FILES = 8

/** Sets the assignment's status, and reports a result or a failure. A task that runs out of time is stopped. */
export async function runMemberTask(
  context: TeamContext,
  round: TeamRound,
  member: TeamMember,
  assignment: TeamAssignment,
  policy: TeamPolicy,
): Promise<TaskEnd> {
  if (round.stopped || assignment.aborted) {
    assignment.status = 'stopped'
    return { status: 'stopped', error: '' }
  }
  Object.assign(assignment, { status: 'running', startedAt: Date.now(), attempts: assignment.attempts + 1 })
  showState(context, round)
  const { id, ended } = startMemberTask(context, round, member, assignment, policy)
  const end = await ended
  if (end.status === 'done') await reportResult(context, round, assignment, id)
  if (end.status === 'failed') reportFailure(context, round, assignment, end.error || '未知错误')
  if (end.status === 'timeout') void stopTeamTask(context, id)
  assignment.status = end.status === 'timeout' ? 'failed' : end.status
  return end
}

function startMemberTask(
  context: TeamContext,
  round: TeamRound,
  member: TeamMember,
  assignment: TeamAssignment,
  policy: TeamPolicy,
) {
  const team = teamOf(context, round)
  const predecessors = predecessorsOf(round.assignments, assignment).flat()
  const dependencyFiles = [...new Set(predecessors.flatMap(({ artifacts }) => artifacts.map(({ path }) => path)))]
  const started = startTeamTask(context, {
    params: {
      mode: 'single',
      agentIds: [member.agentId],
      message: memberRequest({ team, round, member, assignment, dependencyFiles }),
      kbEnabled: team.policy.kbEnabled === true,
      kbIds: context.deps.agents.get(member.agentId)?.kbIds,
      outDir: round.outDir,
      attachments: [...round.attachments],
      continueTaskId: assignment.taskId,
    },
    timeoutMs: memberTimeoutMs(round, policy),
    userWords: userWordsOf(round),
    localCommandText: assignment.task,
    purpose: assignment.task,
    by: { teamId: team.id, round, memberId: member.id, role: 'member' },
    owner: { round, assignment },
  })
  assignment.taskId = started.id
  if (!round.memberTasks.includes(started.id)) round.memberTasks.push(started.id)
  registerAgentUse(context, round, member, started.id)
  return started
}

/** An agent may work in several teams at once. The team that comes later is told, and nothing else follows. */
function registerAgentUse(context: TeamContext, round: TeamRound, { id, agentId }: TeamMember, taskId: string): void {
  const team = teamOf(context, round)
  const name = memberName(team, id)
  const elsewhere = [...context.agentUsage.values()]
    .filter(use => use.agentId === agentId && use.teamId !== team.id)
    .map(use => `${use.teamName}（${use.memberName}）`)
  context.agentUsage.set(taskId, { agentId, teamId: team.id, teamName: team.name, memberName: name })
  if (elsewhere.length === 0) return
  const notice =
    `⚠️ 主业务Agent「${name}」同时在其它群执行任务（${elsewhere.join('、')}），可能影响效率；` +
    '我会据此协调本群后续派发，并把冲突反馈给相关项目经理。'
  systemSays(context, round, notice, { conflict: true, agentId })
}

async function reportResult(context: TeamContext, round: TeamRound, assignment: TeamAssignment, taskId: string) {
  const task = safeGetTask(context, taskId)
  const { input, output, total } = task?.totalTokens ?? noTokens()
  const tokens = { input, output, total }
  const said = task?.finalText || task?.steps.at(-1)?.output || ''
  const resultText = ownWords(said)
  const files = await deliveredFiles(round, assignment, task?.artifacts ?? [])
  const zeroToken = task?.steps.some(({ localExec }) => localExec) ?? false
  Object.assign(assignment, { resultText, artifacts: files, tokens })
  const meta = { taskId, files, tokens, zeroToken, generated: 'model' } as const
  memberSays(
    context,
    round,
    assignment,
    'deliver',
    lines(deliverText(resultText, files, zeroToken), notesIn(said) || null),
    meta,
  )
}

function deliverText(result: string, files: readonly TeamFile[], zeroToken: boolean): string {
  const names = files.slice(0, NAMED_FILES).map(({ name }) => name)
  return lines(
    `成果汇报${zeroToken ? '（本地直呼 · 0 token）' : ''}：${truncate(result.trim(), 600) || '（无文字说明，见产出文件）'}`,
    labelled('📎 产出文件：', names.join('、') + (files.length > NAMED_FILES ? ' 等' : '')),
  )
}

export const reportFailure = (context: TeamContext, round: TeamRound, assignment: TeamAssignment, reason: string) =>
  memberSays(context, round, assignment, 'error', `执行失败：${reason}`, { taskId: assignment.taskId ?? undefined })
