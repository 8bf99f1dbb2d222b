/**
 * What the modules beside `RunService` work with: the services, and the registries that all running tasks share.
 */

import type { StepEvent } from '../../shared/tasks'
import { McpSessions } from '../connections/external/mcp/sessions'
import { isFileLocked } from '../documents/file-kinds'
import { WordMarks } from '../documents/word-marks'
import { createToolContext, type ToolContext } from '../model-loop/built-in'
import type { RunDependencies } from './dependencies'
import { pushStepEvent } from './events'
import type { ArtifactClaims } from './files/round-artifacts'
import { Confirmations } from './main-document/confirmations'
import type { LiveStep, LiveTask } from './records'

export interface RunContext extends ToolContext<RunDependencies> {
  /** Records a process event on the step and sends it to whoever follows the task. */
  pushStepEvent(step: LiveStep | null, task: LiveTask | null, event: StepEvent): void
  /** Context windows in tokens that the agent backend or a provider has named, by connection. */
  ctxCache: Map<string, number>
  /** Whether a bound HTTP service answered when it was last looked at, by its id. */
  httpProbeCache: Map<string, Promise<boolean>>
  /** Steps, imported tools and the import dialog share these connections. */
  mcpClients: McpSessions
  dirClaims: ArtifactClaims
  wordMarks: WordMarks
  confirmations: Confirmations
  isFileLocked(path: string): Promise<boolean>
  /** The application ends. What steps leave now is looked after at the next start, which can tell of it. */
  isEnding: boolean
}

export function createRunContext(deps: RunDependencies): RunContext {
  const { log } = deps
  const pluginOf = (id: string) => {
    const resource = deps.external.resolveRef(id)
    return resource?.kind === 'mcp' ? resource : null
  }
  return {
    ...createToolContext(deps, log),
    pushStepEvent: (step, task, event) => pushStepEvent(deps.emit, step, task, event),
    ctxCache: new Map(),
    httpProbeCache: new Map(),
    mcpClients: new McpSessions(pluginOf, log),
    dirClaims: new Map(),
    wordMarks: new WordMarks(),
    confirmations: new Confirmations(),
    isFileLocked: deps.isFileLocked ?? isFileLocked,
    isEnding: false,
  }
}
