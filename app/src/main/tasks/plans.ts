/** Who does what: a request for a task, turned into the steps of one round. */
import { existsSync } from 'node:fs'
import type { AgentRecord } from '../../shared/agents'
import type { WorkflowMemoryFile, WorkflowRecord, WorkflowStep } from '../../shared/agents/workflows'
import type { StartTaskParams } from '../../shared/tasks'
import type { RunDependencies } from './dependencies'

/** What all steps of a workflow are told. */
export interface WorkflowMemory {
  text: string
  file: WorkflowMemoryFile | null
}

export interface StepPlan {
  agentId: string | null
  agentName: string
  /** Empty for the connection that is active when the step begins. */
  modelConfigId: string
  skillIds: string[]
  pluginPath: string
  pluginId: string
  pluginIds: string[]
  toolIds: string[]
  memory: WorkflowMemory | null
}

type Registries = Pick<RunDependencies, 'agents' | 'workflows'>

export function resolvePlans(deps: Registries, params: StartTaskParams): StepPlan[] {
  if (params.mode === 'manual') return [manualPlan(params)]
  if (params.mode === 'workflow') return workflowPlans(deps, params.workflowId)
  const agentIds = params.agentIds ?? []
  const plans = (params.mode === 'single' ? [agentIds[0] ?? ''] : agentIds).map(id => {
    const agent = deps.agents.get(id)
    if (!agent) throw new Error('所选 Agent 不存在或已被删除')
    return agentPlan(agent)
  })
  if (plans.length === 0) throw new Error('请选择至少一个 Agent')
  return plans
}

function workflowPlans(deps: Registries, workflowId = ''): StepPlan[] {
  const workflow = deps.workflows.get(workflowId)
  if (!workflow) throw new Error('多Agent编排不存在或已被删除，请重新创建')
  const memory = { text: workflow.memoryText || '', file: workflow.memoryFile ?? null }
  const plans = workflow.steps.map(step => ({ ...workflowStepPlan(deps, workflow, step), memory }))
  if (plans.length === 0) throw new Error('编排未包含任何执行步骤')
  return plans
}

function workflowStepPlan({ agents }: Registries, { name }: WorkflowRecord, step: WorkflowStep): StepPlan {
  if (step.type !== 'agent') return { ...bindings(step), agentId: null, agentName: step.stepName || '手动组合' }
  const agent = step.agentId ? agents.get(step.agentId) : null
  if (!agent) throw new Error(`编排「${name}」中的步骤 Agent 不存在或已被删除，请编辑编排`)
  return agentPlan(agent)
}

export const agentPlan = (agent: AgentRecord): StepPlan => ({
  ...bindings(agent),
  agentId: agent.id,
  agentName: agent.name,
})

const manualPlan = ({ pluginIds, ...params }: StartTaskParams): StepPlan => ({
  ...bindings({ ...params, pluginIds: pluginIds ?? (params.pluginId ? [params.pluginId] : []) }),
  agentId: null,
  agentName: '手动模式',
  toolIds: [],
})

const bindings = (source: Partial<Omit<StepPlan, 'memory' | 'agentId'>>): Omit<StepPlan, 'agentId' | 'agentName'> => ({
  modelConfigId: source.modelConfigId || '',
  skillIds: source.skillIds ?? [],
  pluginPath: source.pluginPath || '',
  pluginId: source.pluginId || '',
  pluginIds: source.pluginIds ?? [],
  toolIds: source.toolIds ?? [],
  memory: null,
})

/** The connection of a step. Null without one: the agent backend then answers with its own default model. */
export const connectionOf = (
  { models }: Pick<RunDependencies, 'models'>,
  { modelConfigId }: Pick<StepPlan, 'modelConfigId'>,
) => (modelConfigId ? models.get(modelConfigId) : models.getActive())

/** Whether a step can only run on the agent backend. */
export const needsBackend = (deps: Pick<RunDependencies, 'models'>, plan: StepPlan): boolean =>
  !connectionOf(deps, plan)?.standalone

/**
 * Whose model isn't there, and the dialog in which another is chosen. It was deleted, or never came along from another
 * computer; starting the backend wouldn't help.
 */
export function missingModelText(
  { agentId, agentName, memory }: Pick<StepPlan, 'agentId' | 'agentName' | 'memory'>,
  managerName = '',
): string {
  const [whose, where] = managerName
    ? [`项目经理「${managerName}」：`, '在「多Agent团队」中为本群的项目经理重新选择模型']
    : agentId
      ? [`「${agentName}」：`, `在【Agent项】中为「${agentName}」重新选择模型`]
      : memory
        ? [`「${agentName}」：`, '编辑这个多Agent编排，为该步骤重新选择模型']
        : ['', '重新选择模型']
  return `${whose}所选模型在本机不存在（已被删除，或来自其它电脑）。请${where}；还没有连接大模型的，先在【大模型设置】中添加`
}

/** Says it before anything else is looked at: a step whose model is unknown seems to need the backend. */
export function refuseMissingModels(
  deps: Pick<RunDependencies, 'models'>,
  plans: readonly StepPlan[],
  managerName: string | undefined,
): void {
  const lacking = plans.find(plan => plan.modelConfigId && !connectionOf(deps, plan))
  if (lacking && (lacking.agentId || lacking.memory || managerName))
    throw new Error(missingModelText(lacking, managerName))
}

/** A later step that can't work would fail when the earlier ones have been paid for. */
export function refuseUnableSteps(deps: Pick<RunDependencies, 'models'>, plans: readonly StepPlan[]): void {
  for (const plan of plans) {
    const reason = whyUnable(deps, plan, plans.length > 1 ? `「${plan.agentName}」：` : '')
    if (reason) throw new Error(reason)
  }
}

/** Why a step's model can't answer, whatever it is asked. Empty where nothing is known against it. */
export function whyUnable(
  deps: Pick<RunDependencies, 'models'>,
  plan: Pick<StepPlan, 'modelConfigId' | 'agentId' | 'agentName' | 'memory'>,
  place: string,
  managerName?: string,
): string {
  const connection = connectionOf(deps, plan)
  if (plan.modelConfigId && !connection) return missingModelText(plan, managerName)
  if (!connection?.standalone) return ''
  if (!connection.baseURL) return `${place}独立直连模型缺少接口地址（baseURL），请在大模型设置中填写`
  return connection.apiKey ? '' : `${place}独立直连模型缺少 API 密钥，请在大模型设置中填写`
}

/** Of those that the user has just attached. The task works with the others. */
export function missingAttachmentsNote({ attachments = [] }: StartTaskParams): string {
  const names = attachments.filter(({ path }) => path && !existsSync(path)).map(({ name }) => name)
  return names.length > 0 ? `找不到这些附件，本次任务会在没有它们的情况下执行：${names.join('、')}` : ''
}
