/** Five scenarios from which a team is made in one step. They differ in their roles and in their contract. */
import type { PresetInput, TeamInput, TeamPresetView } from '../../../shared/teams'
import { asText, trimmed } from '../../../system/util'
import { GENERAL_PM_RULES } from './pm-rules'
import { TEAM_PRESETS, type TeamPreset } from './scenarios'

export { DEFAULT_CONTRACT_FILE_NAME } from './scenarios'

const GENERAL_POLICY = {
  maxParallel: 2,
  inspect: true,
  inspectOnStep: false,
  maxRevisions: 2,
  preReview: true,
  dependencyScheduling: true,
  autoConfirmPlan: false,
}

export const listPresets = (): TeamPresetView[] =>
  TEAM_PRESETS.map(({ defaultMemory, ...view }) => structuredClone(view))

const getPreset = (key: string): TeamPreset | undefined => TEAM_PRESETS.find(preset => preset.key === key)

export function buildTeamInput(key: string, { name, description, pm, roleAgentMap, policy }: PresetInput) {
  const preset = getPreset(key)
  if (!preset) throw new Error(`未知的团队场景模板：${key}`)
  if (!trimmed(pm?.name)) throw new Error('请填写项目经理 Agent 名称')
  if (!pm?.modelConfigId) throw new Error('请为项目经理 Agent 选择模型')
  const agentOf = (role: { key: string }) => asText(roleAgentMap?.[role.key])
  const unmapped = preset.roles.find(role => role.contract && !agentOf(role))
  if (unmapped) throw new Error(`请至少为「${unmapped.name}」映射一个已创建的 Agent（它是契约产出者，必填）`)

  const hint = `本团队按「${preset.name}」场景运行：契约产出Agent 产出锁定契约「${preset.contractFileName}」，其余业务Agent 严格照此执行。`
  return {
    name: trimmed(name) || preset.name,
    description: trimmed(description) || `${preset.name}（${preset.description}）`,
    pm: {
      name: trimmed(pm.name),
      modelConfigId: pm.modelConfigId,
      skillIds: pm.skillIds ?? [],
      roleRules: `${hint}\n${GENERAL_PM_RULES}`,
    },
    members: preset.roles.filter(agentOf).map(role => ({ agentId: agentOf(role), duty: role.duty, tasks: role.tasks })),
    policy: { ...GENERAL_POLICY, ...policy },
    memory: preset.defaultMemory,
  } satisfies TeamInput
}
