/** Who does what: a request for a task, turned into the steps of one round. */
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

/**
 * A manual request yields one step from its own fields, a workflow one step for each of its
 * entries, and other modes one step for each agent id, in the order given. Whatever is missing
 * throws here, so a caller gets either a non-empty list or an error.
 */
export function resolvePlans(deps: Registries, params: StartTaskParams): StepPlan[] {
  if (params.mode === 'manual') return [manualPlan(params)]
  if (params.mode === 'workflow') return workflowPlans(deps, params.workflowId)
  const agentIds = params.agentIds ?? []
  // Single mode takes just the first id: ['a', 'b'] gives one step for 'a', where another mode
  // gives two. Without ids it looks up '', so the list is never empty there, and the check for an
  // empty one below concerns the other modes.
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
  // The memory is spread in last because `bindings` has already set it to null. All steps share
  // the same object.
  const plans = workflow.steps.map(step => ({ ...workflowStepPlan(deps, workflow, step), memory }))
  if (plans.length === 0) throw new Error('编排未包含任何执行步骤')
  return plans
}

function workflowStepPlan({ agents }: Registries, { name }: WorkflowRecord, step: WorkflowStep): StepPlan {
  if (step.type !== 'agent') return { ...bindings(step), agentId: null, agentName: step.stepName || '手动组合' }
  const agent = step.agentId ? agents.get(step.agentId) : null
  // One missing agent refuses the whole workflow, not just its own step.
  if (!agent) throw new Error(`编排「${name}」中的步骤 Agent 不存在或已被删除，请编辑编排`)
  return agentPlan(agent)
}

export const agentPlan = (agent: AgentRecord): StepPlan => ({
  ...bindings(agent),
  agentId: agent.id,
  agentName: agent.name,
})

/**
 * A single `pluginId` becomes a list of one only where `pluginIds` is absent; an empty list is
 * kept as it is. `toolIds` comes after the spread, so tools named in the request are dropped.
 */
const manualPlan = ({ pluginIds, ...params }: StartTaskParams): StepPlan => ({
  ...bindings({ ...params, pluginIds: pluginIds ?? (params.pluginId ? [params.pluginId] : []) }),
  agentId: null,
  agentName: '手动模式',
  toolIds: [],
})

/**
 * Picks its fields by name, so nothing else of an agent's or a request's record gets into the
 * plan. The lists are handed on without a copy: changing one in a plan would change the record it
 * came from.
 */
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
