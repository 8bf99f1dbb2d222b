/** What the toolbar says about how the next task runs. */
import type { AgentRecord } from '../../../shared/agents'
import type { MainDocumentRef, StartTaskParams, TaskStep } from '../../../shared/tasks'
import { $, API, callPage, state, toast } from '../../common'
import { basesOf } from '../searched-bases'

type Choice = Omit<StartTaskParams, 'message' | 'continueTaskId'>

const value = (select: string) => $<HTMLSelectElement>(select).value
const chosenAgent = () => state.agents.find(({ id }) => id === value('#tb-agent'))

const isMedia = (agent?: AgentRecord): boolean => ['image', 'video'].includes(agent?.modelKind ?? '')

/** An agent that makes pictures or videos works without a chat model, on a road of its own. */
export function mediaAgent(): AgentRecord | undefined {
  const agent = state.mode === 'single' ? chosenAgent() : undefined
  return isMedia(agent) ? agent : undefined
}

export const mediaAgentIn = (choice: Choice): AgentRecord | undefined =>
  choice.mode === 'single' ? doersOf(choice).find(isMedia) : undefined

/** Nothing when something is missing, which the user has then been told. */
export async function chosenParams(): Promise<Choice | null> {
  const attachments = [...state.attachments]
  const choice = await chosenDoers()
  return choice && { ...choice, ...knowledgeFor(choice), attachments }
}

async function chosenDoers(): Promise<Choice | null> {
  const own = state.contTaskId ? await ownDoers(state.contTaskId) : undefined
  const doers = state.isDoerChosen ? (shownDoers() ?? own) : (own ?? shownDoers())
  if (!doers) return refuse(NOBODY[state.mode] ?? NOBODY.single!)
  if (doers.mode === 'manual') return modelByHand()
  return doers.mode === 'single' ? doers : onMainFile(doers)
}

function shownDoers(): Choice | undefined {
  if (state.mode === 'manual') return { mode: 'manual' }
  return state.mode === 'single' ? oneAgent() : state.mode === 'multi' ? severalAgents() : chosenWorkflow()
}

/** Who has worked on a task, and so goes on with it. Nothing when one of them is gone. */
export async function ownDoers(taskId: string): Promise<Choice | undefined> {
  const task = await API.taskGet(taskId)
  if (!task.ok) return undefined
  const { mode, workflowName, steps } = task.value
  const workflow = mode === 'workflow' && state.workflows.find(({ name }) => name === workflowName)
  if (workflow) return { mode: 'workflow', workflowId: workflow.id }
  const last = steps.filter(({ round }) => round === steps.at(-1)!.round)
  // A round that went on where another one had stopped lacks the first of them.
  const before = Array.from({ length: last[0]?.position ?? 0 }, (_, place) =>
    steps.findLast(({ position }) => position === place),
  )
  const agents = [...before, ...last].map(step => state.agents.find(agent => isOf(agent, step)))
  const agentIds = agents.flatMap(agent => agent?.id ?? [])
  if (agentIds.length === 0 && mode === 'manual') return { mode }
  if (agentIds.length === 0 || agentIds.length < agents.length) return undefined
  return { mode: agentIds.length === 1 ? 'single' : 'multi', agentIds }
}

/** Pictures and videos are noted under the name of their agent. */
const isOf = (agent: AgentRecord, step?: TaskStep): boolean =>
  step?.kind ? isMedia(agent) && agent.name === step.agentName : agent.id === step?.agentId

async function modelByHand(): Promise<Choice | null> {
  const modelConfigId = value('#tb-model') || (await reloadedModel())
  if (modelConfigId) return { mode: 'manual', modelConfigId, skillIds: [...state.manualSkillIds] }
  const backend = state.edition === 'client' ? '' : '，或确认平台后台已连接模型后重试'
  return refuse(`没有可用模型：请先在【大模型设置】保存/激活模型${backend}`, 6000)
}

/** Steps that follow each other work on one document. */
async function onMainFile(steps: Choice): Promise<Choice | null> {
  const document = state.mainFile ?? (await continuedDocument())
  if (!document) {
    return refuse(
      '多Agent 任务必须先设置【主载体文件】：请点击工具栏「主载体文件」按钮选择（由第一步生成新文件 或 选择已有文件）',
      6000,
    )
  }
  const { mode, name, path } = document
  return { ...steps, mainFile: mode === 'generate' ? { mode, name } : { mode, name, path } }
}

/** After a start none is chosen, but a task that goes on has one. */
async function continuedDocument(): Promise<MainDocumentRef | undefined> {
  const task = state.contTaskId ? await API.taskGet(state.contTaskId) : undefined
  return task?.ok && task.value.mainFile ? { ...task.value.mainFile, mode: 'existing' } : undefined
}

/** Who works on a task, step by step. Nobody stands for a step without an agent. */
function doersOf({ mode, agentIds = [], workflowId }: Choice): (AgentRecord | undefined)[] {
  if (mode === 'manual') return [undefined]
  const steps = state.workflows.find(({ id }) => id === workflowId)?.steps
  const ids = mode === 'workflow' ? (steps ?? []).map(({ agentId }) => agentId) : agentIds
  return ids.map(agentId => state.agents.find(({ id }) => id === agentId))
}

export const doerNames = (choice: Choice): string =>
  choice.workflowId
    ? (state.workflows.find(({ id }) => id === choice.workflowId)?.name ?? '')
    : doersOf(choice)
        .flatMap(agent => agent?.name ?? [])
        .join(' → ')

/** The ids of all bases that a task's steps search, also of those that are gone. */
export const searchedIds = (choice: Choice): string[] => [...new Set(doersOf(choice).flatMap(basesOf))]

/** What is sent counts for steps whose agents have no bases of their own. */
function knowledgeFor(choice: Choice): Pick<Choice, 'kbEnabled' | 'kbIds'> {
  const searched = searchedIds(choice)
  return { kbEnabled: searched.length > 0, kbIds: choice.mode === 'single' ? searched : basesOf() }
}

const NOBODY: Record<string, string> = {
  single: '请选择 Agent（单Agent模式）',
  multi: '请至少选择一个 Agent（多Agent模式）',
  workflow: '请选择多Agent编排（编排模式）',
}

function oneAgent(): Choice | undefined {
  const agent = chosenAgent()
  return agent && { mode: 'single', agentIds: [agent.id] }
}

function severalAgents(): Choice | undefined {
  const agentIds = [...$<HTMLSelectElement>('#tb-agent-multi').selectedOptions].map(option => option.value)
  return agentIds.length > 0 ? { mode: 'multi', agentIds } : undefined
}

function chosenWorkflow(): Choice | undefined {
  const workflowId = value('#tb-workflow')
  return workflowId ? { mode: 'workflow', workflowId } : undefined
}

/** The backend may have brought connections since the list was read. */
async function reloadedModel(): Promise<string> {
  await callPage('loadModels')
  return value('#tb-model')
}

function refuse(reason: string, duration?: number): null {
  toast(reason, 'error', duration)
  return null
}
