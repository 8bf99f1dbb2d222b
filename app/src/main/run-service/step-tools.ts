/**
 * What a step can act with. Worked out once for each step, so that its instruction describes exactly what is offered to
 * the model.
 */
import type { TaskStep } from '../../shared/tasks'
import type { RunContext } from './context'
import type { AppRef, HttpServiceRef, McpPluginRef, ToolRecord } from './dependencies'

export interface StepTools {
  /** Only one HTTP service can be called. */
  http: HttpServiceRef | null
  apps: AppRef[]
  mcpPlugins: McpPluginRef[]
  /** Custom tools that are bound to the step itself. */
  boundTools: ToolRecord[]
  /** Custom tools that come with the step's skills. */
  skillTools: ToolRecord[]
  /** The step's skills, without those that need a request of their own and didn't get it. */
  skillIds: string[]
  /** Whether the step can save files and run scripts. */
  files: boolean
}

type Bindings = Pick<TaskStep, 'pluginIds' | 'pluginId' | 'toolIds' | 'skillIds'>
type Services = Pick<RunContext, 'deps' | 'log'>

export const hasTools = ({ files, mcpPlugins }: StepTools): boolean => files || mcpPlugins.length > 0

/** Takes the requests of the whole task, because they decide which skills may be offered. */
export function resolveStepTools(_context: Services, _step: Bindings, _gateText: string): StepTools {
  throw new Error('being written')
}
