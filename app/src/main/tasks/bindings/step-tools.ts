/**
 * What a step can act with. Worked out once for each step, so that its instruction describes exactly what is offered to
 * the model.
 */
import type { TaskStep } from '../../../shared/tasks'
import type { ToolView } from '../../../shared/tools'
import { errorText } from '../../../system/util'
import { filterSkillIds } from '../../guard/skill-gate'
import type { RunContext } from '../context'
import type { AppRef, HttpServiceRef, McpPluginRef } from '../dependencies'
import { boundResources, type Removed, removedFrom } from './removed-resources'

export interface StepTools {
  services: HttpServiceRef[]
  apps: AppRef[]
  mcpPlugins: McpPluginRef[]
  /** Custom tools that are bound to the step itself. */
  boundTools: ToolView[]
  /** What was bound to it and is gone. */
  removed: Removed[]
  /** Custom tools that come with the step's skills. */
  skillTools: ToolView[]
  /** The step's skills, without those that need a request of their own and didn't get it. */
  skillIds: string[]
  /** Triple knowledge bases that its agent may use. */
  tvKbIds: string[]
  /** Whether the step can save files and run scripts. */
  files: boolean
  /** It can because its model stands in a backend, not for what is bound to it. Most such steps only answer. */
  filesAside?: boolean
  /** The names of what is bound to it and can't be used where its model stands. */
  outOfReach?: readonly string[]
}

type Bindings = Pick<TaskStep, 'pluginIds' | 'pluginId' | 'toolIds' | 'skillIds'> & Pick<StepTools, 'tvKbIds'>
type Services = Pick<RunContext, 'deps' | 'log'>

export const hasTools = ({ files, mcpPlugins }: StepTools): boolean => files || mcpPlugins.length > 0

/** Takes the requests of the whole task, because they decide which skills may be offered. */
export function resolveStepTools(context: Services, step: Bindings, requests: string): StepTools {
  const { external, tools, skills, tavrin } = context.deps
  const refs = boundResources(step).flatMap(id => external.resolveRef(id) ?? [])
  const services = refs.filter(ref => ref.kind === 'http')
  const apps = refs.filter(ref => ref.kind === 'app')
  const skillIds = filterSkillIds(step.skillIds, { text: requests, skills }).ids
  const boundTools = tools.resolveBound(step.toolIds)
  const bound = new Set(boundTools.map(({ id }) => id))
  const skillTools = skillNodeTools(context, skillIds).filter(({ id }) => !bound.has(id))
  // Its bases are reached through a script.
  const bases = step.tvKbIds.length > 0 ? tavrin.boundKbs(step.tvKbIds) : []
  return {
    services,
    apps,
    mcpPlugins: refs.filter(ref => ref.kind === 'mcp'),
    boundTools,
    removed: removedFrom(context.deps, step),
    skillTools,
    skillIds,
    tvKbIds: step.tvKbIds,
    files: Boolean(
      step.skillIds.length || services.length || apps.length || boundTools.length || skillTools.length || bases.length,
    ),
  }
}

/** The tools that are steps of the skills' own procedures. */
function skillNodeTools({ deps, log }: Services, skillIds: readonly string[]): ToolView[] {
  const { skills, skillTools, flows, tools } = deps
  if (skillIds.length === 0) return []
  const found = new Map<string, ToolView>()
  try {
    const names = new Map(skills.list().map(({ id, name }) => [id, name]))
    for (const name of skillIds.flatMap(id => names.get(id) ?? [])) {
      for (const { toolId } of skillTools.read(name).nodes) {
        const tool = tools.get(toolId)
        if (tool?.enabled && !tool.needsImpl) found.set(tool.id, tool)
      }
      for (const tool of flows.toolsOfSkill(name)) found.set(tool.id, tool)
    }
  } catch (error) {
    log(`[skill-tools] 读取技能工具节点失败：${errorText(error)}`)
  }
  return [...found.values()]
}
