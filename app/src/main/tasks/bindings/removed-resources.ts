/**
 * What steps are bound to and somebody has deleted since. A step works without it, and nothing else in its place: an
 * order for one shop is no order for another.
 */
import { nameOfAbsentTool } from '../../../shared/agents'
import type { RemovedResource } from '../../../shared/connections/external'
import type { TaskStep } from '../../../shared/tasks'
import type { RunDependencies } from '../dependencies'
import type { StepPlan } from '../plans'

/** Of what was deleted by an earlier version, or never came along from another computer, nothing is known. */
export interface Removed {
  kind?: RemovedResource['kind'] | 'tool'
  name?: string
}

type Deps = Pick<RunDependencies, 'external' | 'tools'>
type Bound = Pick<TaskStep, 'pluginIds' | 'pluginId' | 'toolIds'>

/** Older records name a single resource. */
export const boundResources = ({ pluginIds, pluginId }: Omit<Bound, 'toolIds'>): string[] => [
  ...new Set((pluginIds.length > 0 ? pluginIds : [pluginId]).filter(Boolean)),
]

export const removedFrom = ({ external, tools }: Deps, bound: Bound): Removed[] => [
  ...boundResources(bound).flatMap(id => (external.resolveRef(id) ? [] : (external.removedResource(id) ?? {}))),
  ...bound.toolIds.flatMap((id): Removed[] => (tools.get(id) ? [] : [{ kind: 'tool', name: nameOfAbsentTool(id) }])),
]

export const namesOf = (removed: readonly Removed[]): string => removed.flatMap(({ name }) => name || []).join('、')

/** For the model. */
export function removedBlock(removed: readonly Removed[]): string {
  if (removed.length === 0) return ''
  const names = namesOf(removed)
  return (
    `【已不存在的接口和工具（最高优先级）】本 Agent 绑定的外部接口或工具有 ${removed.length} 个已不存在${names && `：${names}`}。` +
    '任务中要靠它们完成的操作一律不要做，也不得改用其它服务、软件、插件、工具或脚本代替（例如把发给某个系统的订单发给另一个系统）；' +
    '请如实告诉用户缺少什么、哪些操作因此没有做，不得说成已完成。'
  )
}

/** Before a task begins. Empty when all are there. */
export function missingResourcesNote(deps: Deps, plans: readonly StepPlan[]): string {
  const notes = plans
    .map(plan => ({ plan, removed: removedFrom(deps, plan) }))
    .filter(({ removed }) => removed.length > 0)
  const names = namesOf(notes.flatMap(({ removed }) => removed))
  const agents = [...new Set(notes.map(({ plan }) => plan.agentName))]
  return agents.length > 0
    ? `「${agents.join('、')}」绑定的外部接口或工具有的已不存在，本次任务没有它们，也不会用别的代替${names && `：${names}`}`
    : ''
}
