/** Five scenarios from which a team is made in one step. They differ in their roles and in their contract. */
import type { PresetInput, TeamInput, TeamPresetView } from '../../../shared/teams'
import { bilingual } from '../../../system/user-language'
import { asText, trimmed } from '../../../system/util'
import { CHINESE_PRESETS } from './chinese-scenarios'
import { ENGLISH_PRESETS } from './english-scenarios'
import { generalPmRules } from './pm-rules'

/** Whatever a team is given from its scenario is in the language in which the wizard describes it. */
const teamPresets = () => bilingual(CHINESE_PRESETS, ENGLISH_PRESETS)

/** That of the general scenario. */
export const defaultContractFileName = (): string => teamPresets().at(-1)!.contractFileName

/**
 * A caller's `policy` is spread over these values one by one: `{ maxParallel: 4 }` changes that
 * alone and leaves `maxRevisions` at 2.
 */
const GENERAL_POLICY = {
  maxParallel: 2,
  inspect: true,
  inspectOnStep: false,
  maxRevisions: 2,
  preReview: true,
  dependencyScheduling: true,
  autoConfirmPlan: false,
}

/**
 * The copy keeps the shared constants from being changed by whoever gets the list. The first
 * memory is held back here and reaches a team only through `buildTeamInput`.
 */
export const listPresets = (): TeamPresetView[] =>
  teamPresets().map(({ defaultMemory, ...view }) => structuredClone(view))

export function buildTeamInput(key: string, { name, description, pm, roleAgentMap, policy }: PresetInput) {
  const preset = teamPresets().find(each => each.key === key)
  if (!preset) throw new Error(`未知的团队场景模板：${key}`)
  if (!trimmed(pm?.name)) throw new Error('请填写项目经理 Agent 名称')
  if (!pm?.modelConfigId) throw new Error('请为项目经理 Agent 选择模型')
  const agentOf = (role: { key: string }) => asText(roleAgentMap?.[role.key])
  // Only the role that writes the contract must have an agent, because all others work by it.
  // Roles without one are left out of `members` below: map just `copywriter` in the video scenario
  // and the team has one member.
  const unmapped = preset.roles.find(role => role.contract && !agentOf(role))
  if (unmapped) throw new Error(`请至少为「${unmapped.name}」映射一个已创建的 Agent（它是契约产出者，必填）`)

  // Goes in front of the general rules, which speak of the scenario's contract file without naming
  // it.
  const hint = bilingual(
    `本团队按「${preset.name}」场景运行：契约产出Agent 产出锁定契约「${preset.contractFileName}」，其余业务Agent 严格照此执行。`,
    `This team works by the scenario "${preset.name}": one agent writes the locked contract "${preset.contractFileName}", and all others strictly follow it.`,
  )
  return {
    name: trimmed(name) || preset.name,
    description:
      trimmed(description) ||
      bilingual(`${preset.name}（${preset.description}）`, `${preset.name} (${preset.description})`),
    pm: {
      name: trimmed(pm.name),
      modelConfigId: pm.modelConfigId,
      skillIds: pm.skillIds ?? [],
      roleRules: `${hint}\n${generalPmRules()}`,
    },
    members: preset.roles.filter(agentOf).map(role => ({ agentId: agentOf(role), duty: role.duty, tasks: role.tasks })),
    policy: { ...GENERAL_POLICY, ...policy },
    memory: preset.defaultMemory,
  } satisfies TeamInput
}
