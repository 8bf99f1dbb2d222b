/** Who can work. What would fail for want of a model or a key is told before anything is paid for. */
import type { TeamRecord } from '../../shared/teams'
import { whyUnable } from '../tasks/plan-checks'
import { agentPlan } from '../tasks/plans'
import type { TeamContext } from './context'
import { memberName, type TeamRound } from './round'
import { systemSays } from './round-chat'
import { teamOf } from './round-home'

type Members = TeamRecord['members']

/** Refuses a start without anybody to lead it, or to work in it. */
export function requireAbleTeam(context: TeamContext, { pm, members }: TeamRecord): void {
  const { deps } = context
  const missing = members.filter(({ agentId }) => !deps.agents.get(agentId)).map(({ agentName }) => agentName)
  if (missing.length > 0) throw new Error(`有主业务 Agent 已失效（${missing.join('、')}），请先编辑本群重新选择 Agent`)
  const manager = { modelConfigId: pm.modelConfigId, agentId: null, agentName: pm.name, memory: null }
  const reason = whyUnable(deps, manager, `项目经理「${pm.name}」：`, pm.name)
  if (reason) throw new Error(reason)
  const reasons = members.map(member => whyMemberUnable(context, member))
  if (reasons.length > 0 && reasons.every(Boolean)) throw new Error(reasons[0])
}

/** An interrupted round is kept for as long as one of its members would fail. */
export function requireAbleMembers(context: TeamContext, members: Members): void {
  const reason = members.map(member => whyMemberUnable(context, member)).find(Boolean)
  if (reason) throw new Error(`${reason}。中断的任务仍保留，处理好后请再发送「继续执行」`)
}

/** The team as its project manager gets to know it: nobody is given work that he can't do. */
export function ableTeam(context: TeamContext, team: TeamRecord): TeamRecord {
  return { ...team, members: team.members.filter(member => !whyMemberUnable(context, member)) }
}

/** Whether knowledge bases are searched for it: its agent has some, and its team wants that. */
export const readsKnowledge = ({ deps }: TeamContext, { policy }: TeamRecord, { agentId }: Members[number]): boolean =>
  policy.kbEnabled === true && (deps.agents.get(agentId)?.kbIds?.length ?? 0) > 0

/** By name: whoever plans the work must know whom "按知识库里的…" can be given to. */
export const readersIn = (context: TeamContext, team: TeamRecord): string[] =>
  team.members.filter(member => readsKnowledge(context, team, member)).map(({ id }) => memberName(team, id))

export function nameUnable(context: TeamContext, round: TeamRound): void {
  const team = teamOf(context, round)
  for (const member of team.members) {
    const reason = whyMemberUnable(context, member)
    const notice = `⚠️ 「${memberName(team, member.id)}」现在不能工作，本轮不给它派任务。${reason}`
    if (reason) systemSays(context, round, notice)
  }
}

function whyMemberUnable({ deps }: TeamContext, { agentId, name, agentName }: Members[number]): string {
  const agent = deps.agents.get(agentId)
  return agent ? whyUnable(deps, agentPlan(agent), `「${name || agentName}」：`) : ''
}
