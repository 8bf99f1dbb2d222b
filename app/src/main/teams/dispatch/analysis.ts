/** The manager's one model call: which team is to do what. */

import { isRecord } from '../../../shared/json'
import { MANAGER_CHAT, type TeamRecord } from '../../../shared/teams'
import type { ManagerGroupRecord } from '../../../shared/teams/managers'
import { inWords, readObject, UNFINISHED_REPLY } from '../../../system/model-replies'
import { truncate } from '../../../system/util'
import { replyOf, startTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import type { ManagerPendingPlan, UndonePart } from '../manager-state'
import { presentTeams } from '../managers/records'
import { numberedLines } from '../prompts/lines'
import { previousRound } from '../rounds/follow-up'
import { historyOf } from '../rounds/opening'
import { findTeam } from '../team-store'
import { isPlainlyFollowUp } from './follow-up-goals'

const MANAGER_TASK_TIMEOUT_MS = 600_000
const TIMEOUT_HINT = '｜提示：多为后台/模型接口无响应或输入过大，请检查大模型连接、拆小任务或换更快的模型后重试'

interface ManagerAnalysis {
  /** Direct where the user has said who does what. */
  mode: 'direct' | 'decompose'
  plan: string
  dispatches: unknown[]
}

type GivenGoal = Pick<ManagerPendingPlan, 'text' | 'projectDir'>

/** Nothing when the user has stopped it. */
export async function managerAnalyze(
  context: TeamContext,
  group: ManagerGroupRecord,
  goal: GivenGoal,
  feedback: string,
): Promise<ManagerAnalysis | null> {
  const { modelConfigId, skillIds, pluginId, pluginIds } = group.manager
  const analysis = { taskId: null as string | null, isStopped: false }
  context.managerAnalyses.set(group.id, analysis)
  const { id, ended } = startTeamTask(context, {
    params: {
      mode: 'manual',
      modelConfigId,
      skillIds,
      pluginId,
      pluginIds,
      message: analysisRequest(context, group, goal, feedback),
    },
    timeoutMs: MANAGER_TASK_TIMEOUT_MS,
    userWords: `${goal.text}\n${feedback}`,
    purpose: '目标拆解',
    by: { teamId: MANAGER_CHAT + group.id, role: 'pm' },
  })
  analysis.taskId = id
  const { status, error } = await ended
  if (context.managerAnalyses.get(group.id) === analysis) context.managerAnalyses.delete(group.id)
  if (analysis.isStopped) return null
  if (status !== 'done') {
    throw new Error(`管理者分析未完成（${status}${error && `：${error}`}）${status === 'timeout' ? TIMEOUT_HINT : ''}`)
  }
  const text = replyOf(context.deps.run.getTask(id))
  const { object: reply, cut } = readObject(text, 'last')
  if (cut) throw new Error(UNFINISHED_REPLY)
  if (!reply?.dispatches) throw new Error(`管理者拆解结果无法解析。原始输出：${truncate(text, 600)}`)
  return {
    mode: reply.mode === 'direct' ? 'direct' : 'decompose',
    plan: inWords(reply.plan),
    dispatches: [reply.dispatches].flat(),
  }
}

function analysisRequest(
  context: TeamContext,
  group: ManagerGroupRecord,
  { text: goal, projectDir }: GivenGoal,
  feedback: string,
): string {
  const { name, manager } = group
  const isFollowUp = isPlainlyFollowUp(goal)
  const roster = presentTeams(context, group)
    .filter(({ teamId }) => findTeam(context, teamId)?.status === 'active')
    .map(
      ({ teamId, teamName, pmName }, index) =>
        `${index + 1}. 多Agent群「${teamName}」的项目经理「${pmName}」${isFollowUp ? lastTaskOf(context, teamId, goal, projectDir) : ''}| teamId=${teamId}`,
    )
  return [
    `你是项目经理Agent管理群「${name}」的管理者 Agent。用户给你一个总体目标或任务，你负责分析、拆解并派发给下属各多Agent群的项目经理，并监督到结果汇总为止。`,
    manager.roleRules && `【你的角色与职能】\n${manager.roleRules}`,
    '【你的总体执行准则（必须遵循）】用最短的时间、最少的 token 达成目标：任务能对应到具体多Agent群的，直接派发，不做多余拆解；只有目标笼统且没有指定群时才拆解，并按总用时最短、token 最少来安排（能并行就并行，不重复调用模型）。',
    `【下属多Agent群项目经理（名册）】\n${roster.join('\n')}`,
    `【用户任务/总目标】${goal}`,
    isFollowUp && '要修改或追问已有成果时，只派发给做出该成果的群（见名册中的上一项任务）。',
    feedback && `【用户对上一版拆解方案的意见（必须据此调整后重新给出）】\n${feedback}`,
    '只输出一个 JSON 对象：{"mode":"direct 或 decompose","plan":"总体安排","dispatches":[{"teamId":"名册中 teamId= 后面的值","task":"交给该群项目经理的具体子目标"}]}',
    '判定规则：',
    '1. 用户已说明哪个群做哪项任务（或任务与群一一对应）时，mode 为 direct，按用户所说派发，plan 简要写明对应关系。',
    '2. 用户只给了总体目标时，mode 为 decompose，plan 写明拆解理由，以及哪个子目标交给哪位项目经理。',
    '3. teamId 必须原样照抄名册中的值，不得编造，也不得写成群名称。',
    '4. 只派发给合适的群；每个 task 都要具体、可执行、自成一体，并逐字带上总目标里的路径和对文件的要求。',
  ]
    .filter(Boolean)
    .join('\n')
}

/** Without it the manager would have to guess whose result is to be changed. */
function lastTaskOf(context: TeamContext, teamId: string, goal: string, projectDir: string): string {
  const last = previousRound(historyOf(context, teamId), goal, projectDir)
  return last ? `| 上一项任务：${last.userText.replace(/\s+/g, ' ')} ` : ''
}

/** Models write names in the place of ids. Only the roster's teams can be reached, each once and with all its parts. */
export function normalizeManagerDispatches(
  teams: readonly TeamRecord[],
  { pmTeams }: ManagerGroupRecord,
  items: unknown[],
): Pick<ManagerPendingPlan, 'dispatches' | 'undone'> {
  const candidates = teams.filter(({ id }) => pmTeams.some(({ teamId }) => teamId === id))
  const parts = new Map<TeamRecord, Set<string>>()
  const undone: UndonePart[] = []
  for (const item of items.filter(isRecord)) {
    const task = inWords(item.task)
    const named = inWords(item.teamId) || inWords(item.teamName)
    if (!task) continue
    const team =
      candidates.find(({ id }) => id === named) ??
      candidates.find(({ name }) => name === named) ??
      candidates.find(({ pm }) => pm.name === named) ??
      (named ? candidates.find(({ name }) => name.includes(named)) : undefined) ??
      (named ? candidates.find(({ pm }) => pm.name.includes(named)) : undefined)
    if (team) parts.set(team, (parts.get(team) ?? new Set()).add(task))
    else {
      const gone = pmTeams.find(({ teamId }) => teamId === named) ?? teams.find(({ id }) => id === named)
      undone.push({ teamName: gone ? ('name' in gone ? gone.name : gone.teamName) : named || '（未指明）', task })
    }
  }
  const dispatches = [...parts].map(([{ id, name }, tasks]) => ({
    teamId: id,
    teamName: name,
    task: tasks.size > 1 ? numberedLines([...tasks]) : [...tasks].join(),
  }))
  return { dispatches, undone }
}
