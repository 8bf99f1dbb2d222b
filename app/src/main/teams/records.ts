/** From what a page sends, or an older version stored, to the records of a team. Nothing here changes anything. */

import type { AgentRecord } from '../../shared/agents'
import { isRecord, listOf } from '../../shared/json'
import {
  DEFAULT_POLICY,
  type MemberInput,
  type PmInput,
  type PolicyInput,
  type TeamInput,
  type TeamMember,
  type TeamPmConfig,
  type TeamPolicy,
  type TeamRecord,
} from '../../shared/teams'
import type { ManagerGroupRecord } from '../../shared/teams/managers'
import { asText, pastedPath, randomHex, trimmed, uuid } from '../../system/util'
import { MAX_ROLE_RULES_CHARS, readRulesFile } from './attachments'
import type { TeamDependencies } from './dependencies'

/**
 * Longer texts are cut to these lengths without an error.
 */
const MAX_DUTY_CHARS = 2000
const MAX_MEMBER_TASKS_CHARS = 4000
/**
 * Two places keep to this limit from opposite ends: memoryOf keeps the first 50 items of what is
 * sent, appendMemory in round-home.ts the last 50 of what has grown.
 */
export const MAX_MEMORY_ITEMS = 50
export const MEMORY_ITEM_CHARS = 400
export const MAX_HISTORY = 30

type Lookups = Pick<TeamDependencies, 'agents' | 'models'>
type TeamFields = Pick<TeamRecord, 'name' | 'pm' | 'members' | 'policy'>

/** All that a full save replaces. The first check that fails is the one that the user reads. */
export function checkTeam(lookups: Lookups, input: TeamInput): TeamFields {
  const name = trimmed(input.name)
  if (!name) throw new Error('请填写多Agent群团队名称')
  // The null means that a full save without a rules file forgets the name of an earlier one. The
  // manager is checked before the members, so its error is the one shown when both are wrong.
  const pm = checkPm(lookups, input.pm ?? {}, null)
  return { name, pm, members: checkMembers(lookups, listOf(input.members)), policy: normalisePolicy(input.policy) }
}

/**
 * Expects fields that have passed checkTeam and checks nothing itself; only the memory is limited
 * here.
 */
export function newTeam(fields: TeamFields, input: TeamInput): TeamRecord {
  const now = Date.now()
  return {
    id: uuid(),
    ...fields,
    description: trimmed(input.description),
    system: false,
    origin: asText(input.origin) || 'custom',
    status: 'active',
    memory: memoryOf(listOf(input.memory).map(asText)),
    history: [],
    createdAt: now,
    updatedAt: now,
    lastRound: null,
  }
}

/**
 * A rules file with a path wins over typed rules: its text becomes roleRules, and of the file only
 * the name is kept. Without a path the typed rules stay and `label` decides which file name is
 * shown, so a caller can pass on the present one or null.
 */
export function checkPm({ models }: Lookups, input: PmInput, label: TeamPmConfig['roleRulesFile']): TeamPmConfig {
  const pm = pmOf(input)
  if (!pm.name) throw new Error('请填写项目经理 Agent 名称')
  if (!pm.modelConfigId) throw new Error('请为项目经理 Agent 选择模型')
  if (!models.get(pm.modelConfigId)) throw new Error('项目经理 Agent 所选模型不存在或已删除，请重新选择')
  if (!input.roleRulesFile?.path) return { ...pm, roleRulesFile: label }
  const { name, text } = readRulesFile(input.roleRulesFile.path)
  return { ...pm, roleRules: text, roleRulesFile: { name } }
}

/**
 * Throws nothing for missing fields, because completeTeam also uses it on stored records; required
 * fields are checkPm's concern. An array of plugin ids is taken even when it is empty. Only
 * without one does the single pluginId become a list: 'a' gives ['a'], a blank one gives []. Role
 * rules are cut here, which is why completeTeam puts the stored ones back over the result.
 */
export function pmOf(input: PmInput): Omit<TeamPmConfig, 'roleRulesFile'> {
  const pluginId = trimmed(input.pluginId)
  return {
    name: trimmed(input.name),
    modelConfigId: asText(input.modelConfigId),
    skillIds: listOf(input.skillIds),
    roleRules: trimmed(input.roleRules).slice(0, MAX_ROLE_RULES_CHARS),
    pluginId,
    pluginIds: Array.isArray(input.pluginIds) ? input.pluginIds.map(asText) : [pluginId].filter(Boolean),
    pluginPath: pastedPath(input.pluginPath) || '无',
  }
}

function checkMembers({ agents }: Lookups, inputs: MemberInput[]): TeamMember[] {
  if (inputs.length === 0) {
    throw new Error('请至少添加一个主业务 Agent（在【Agent 项】里创建好主业务角色 Agent 后再选择）')
  }
  // The first faulty row throws, so a team is never saved with only some of its members.
  return inputs.map((input, index) => {
    // The `?.` lets a null row end in this message and not in a TypeError.
    if (!input?.agentId) throw new Error('存在未选择 Agent 的主业务 Agent 行，请补全或删除该行')
    const agent = agents.get(input.agentId)
    if (!agent) throw new Error(`所选主业务 Agent「${input.agentId}」不存在或已被删除，请重新选择`)
    // Only earlier rows are compared, so a row doesn't match itself. With agents a, b, a the third
    // row fails, as the first is in its slice.
    if (inputs.slice(0, index).some(({ agentId }) => agentId === agent.id)) {
      throw new Error(`同一个 Agent「${agent.name}」不能重复加入本群（每个主业务 Agent 身份唯一）`)
    }
    // The texts are tested after memberOf has trimmed them, so one of nothing but spaces counts as
    // empty.
    const member = memberOf(agent, input)
    if (!member.duty) throw new Error(`主业务 Agent「${agent.name}」的角色职责不能为空`)
    if (!member.tasks) throw new Error(`主业务 Agent「${agent.name}」的主要任务不能为空`)
    return member
  })
}

/**
 * Adds one member to a saved team, so duplicates are looked for among its members and not among
 * rows of input.
 */
export function checkNewMember(
  { agents }: Lookups,
  team: TeamRecord,
  { agentId, duty, tasks }: MemberInput,
): TeamMember {
  if (!agentId) throw new Error('请选择要加入的主业务 Agent')
  const agent = agents.get(agentId)
  if (!agent) throw new Error('所选主业务 Agent 不存在或已被删除，请重新选择')
  if (team.members.some(member => member.agentId === agent.id)) throw new Error(`Agent「${agent.name}」已在本群中`)
  // No id is passed on, so the member always gets a new one, whatever the caller has sent.
  const member = memberOf(agent, { duty, tasks })
  if (!member.duty) throw new Error('请填写该主业务 Agent 的角色职责')
  if (!member.tasks) throw new Error('请填写该主业务 Agent 的主要任务')
  return member
}

const newMemberId = (): string => `u_${randomHex(10)}`

/**
 * Both ways of adding a member pass through here, so the ban on image and video models holds for
 * both. Name, model and skills are taken from the agent as it is now, not from the input.
 */
function memberOf(agent: AgentRecord, input: MemberInput): TeamMember {
  if (agent.modelKind === 'image' || agent.modelKind === 'video') {
    throw new Error(`Agent「${agent.name}」使用生图/生视频模型，只能单独执行，不能加入多Agent团队`)
  }
  // An id that comes with the input is kept: assignments find their member by it, and a new one at
  // every save would cut that tie.
  return {
    id: input.id || newMemberId(),
    agentId: agent.id,
    agentName: agent.name,
    name: agent.name,
    modelConfigId: agent.modelConfigId,
    skillIds: listOf(agent.skillIds),
    duty: trimmed(input.duty).slice(0, MAX_DUTY_CHARS),
    tasks: trimmed(input.tasks).slice(0, MAX_MEMBER_TASKS_CHARS),
  }
}

/**
 * Brings a policy into its permitted ranges without refusing anything: for maxParallel, 9 becomes
 * 4, -3 becomes 1, and 'x' becomes the default.
 */
function normalisePolicy(input: PolicyInput | undefined): TeamPolicy {
  const policy = { ...DEFAULT_POLICY, ...input } as TeamPolicy
  const within = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))
  // The `||` sends 0 as well as NaN to the default. Zero revisions is a real choice, though, so
  // maxRevisions tests for it first. It does so with parseFloat, for which null and '' are NaN and
  // so lead to the default; Number would turn both into 0.
  const numberOf = (key: keyof TeamPolicy) => Number(policy[key]) || Number(DEFAULT_POLICY[key])
  // The spread comes first so that the corrected values replace the raw ones. Inspection is on
  // unless it is exactly false; the other switches are off unless exactly true.
  return {
    ...policy,
    maxParallel: within(numberOf('maxParallel'), 1, 4),
    inspect: policy.inspect !== false,
    inspectOnStep: policy.inspectOnStep === true,
    inspectIntervalMs: within(numberOf('inspectIntervalMs'), 30_000, 3_600_000),
    minInspectGapMs: within(numberOf('minInspectGapMs'), 5000, 120_000),
    maxRevisions: Number.parseFloat(String(policy.maxRevisions)) === 0 ? 0 : within(numberOf('maxRevisions'), 0, 5),
    kbEnabled: policy.kbEnabled === true,
    taskTimeoutMs: within(numberOf('taskTimeoutMs'), 300_000, 14_400_000),
  }
}

const memoryOf = (items: string[]): string[] =>
  items.slice(0, MAX_MEMORY_ITEMS).map(item => item.slice(0, MEMORY_ITEM_CHARS))

/**
 * Blank lines are dropped before the limit applies, so they use up none of the 50 places: 'a\n\n b
 * ' gives ['a', 'b'].
 */
export const memoryFromLines = (text: unknown): string[] =>
  memoryOf(asText(text).split('\n').map(trimmed).filter(Boolean))

/** A stored or imported team, with everything that it lacks. Nothing is checked or limited. */
export const completeTeam = (team: TeamRecord): TeamRecord => ({
  ...team,
  description: team.description ?? '',
  system: Boolean(team.system),
  origin: team.origin || 'custom',
  status: team.status || 'active',
  pm: { ...pmOf(team.pm ?? {}), roleRules: asText(team.pm?.roleRules), roleRulesFile: team.pm?.roleRulesFile ?? null },
  members: listOf(team.members)
    .filter(member => isRecord(member))
    .map(member => ({
      ...member,
      // Without one it could neither be given work nor be removed.
      id: asText(member.id) || newMemberId(),
      name: member.name || member.agentName || '主业务Agent',
      skillIds: listOf(member.skillIds),
      duty: member.duty ?? '',
      tasks: member.tasks ?? '',
    })),
  policy: { ...DEFAULT_POLICY, ...team.policy },
  memory: listOf(team.memory).filter(item => typeof item === 'string'),
  history: listOf(team.history),
  notify: team.notify || null,
  lastRound: team.lastRound ?? null,
})

/**
 * Only the lists and `notify` are filled in; every other field passes through as it is stored.
 */
export const completeManager = (group: ManagerGroupRecord): ManagerGroupRecord => ({
  ...group,
  pmTeams: listOf(group.pmTeams),
  memory: listOf(group.memory),
  history: listOf(group.history),
  notify: group.notify || null,
})
