/**
 * Whether a round's steps can be carried out. What nothing would come of is refused before it begins; of what will only be
 * missing, the user is warned.
 */
import { existsSync } from 'node:fs'
import { takesWork } from '../../shared/connections/backend'
import type { StartTaskParams } from '../../shared/tasks'
import { getEdition } from '../../system/edition'
import { missingSkillsNotes } from './bindings/missing-skills'
import { missingResourcesNote } from './bindings/removed-resources'
import type { RunDependencies } from './dependencies'
import { movedProjectNote } from './files/moved-work'
import { connectionOf, type StepPlan } from './plans'

export function refuseUnfit(deps: RunDependencies, plans: readonly StepPlan[], managerName: string | undefined): void {
  refuseMissingModels(deps, plans, managerName)
  if (!takesWork(deps.backendManager) && plans.some(plan => needsBackend(deps, plan))) {
    throw new Error(
      getEdition() === 'client'
        ? '客户版不使用平台后台，只能调用「独立直连」模型。请在【大模型设置】中添加一个，或把所用的模型改为独立直连'
        : '平台后台未运行，无法执行任务',
    )
  }
  refuseUnableSteps(deps, plans)
}

export const warningsOn = (deps: RunDependencies, plans: readonly StepPlan[], params: StartTaskParams): string[] =>
  [
    ...missingSkillsNotes(deps, plans),
    missingResourcesNote(deps, plans),
    missingAttachmentsNote(params),
    params.outDir ? '' : movedProjectNote(deps),
  ].filter(warning => warning !== '')

/** Whether a step can only run on the agent backend. */
const needsBackend = (deps: Pick<RunDependencies, 'models'>, plan: StepPlan): boolean =>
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
function refuseMissingModels(
  deps: Pick<RunDependencies, 'models'>,
  plans: readonly StepPlan[],
  managerName: string | undefined,
): void {
  const lacking = plans.find(plan => plan.modelConfigId && !connectionOf(deps, plan))
  if (lacking && (lacking.agentId || lacking.memory || managerName))
    throw new Error(missingModelText(lacking, managerName))
}

/** A later step that can't work would fail when the earlier ones have been paid for. */
function refuseUnableSteps(deps: Pick<RunDependencies, 'models'>, plans: readonly StepPlan[]): void {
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
function missingAttachmentsNote({ attachments = [] }: StartTaskParams): string {
  const names = attachments.filter(({ path }) => path && !existsSync(path)).map(({ name }) => name)
  return names.length > 0 ? `找不到这些附件，本次任务会在没有它们的情况下执行：${names.join('、')}` : ''
}
