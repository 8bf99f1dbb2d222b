/**
 * What the modules beside `RunService` work with: the services, and the registries that all running tasks share.
 */
import type { ChildProcess } from 'node:child_process'
import type { StepEvent } from '../../shared/tasks'
import type { Log } from '../../system/common'
import type { RunDependencies } from './dependencies'
import { pushStepEvent } from './events'
import type { LiveStep, LiveTask } from './records'
import type { ArtifactClaims } from './round-artifacts'

export interface RunContext {
  deps: RunDependencies
  log: Log
  /** Records a process event on the step and sends it to whoever follows the task. */
  pushStepEvent(step: LiveStep | null, task: LiveTask | null, event: StepEvent): void
  /** Tasks whose loop runs in this process. */
  runningTaskIds: Set<string>
  /** Running scripts by the task that started them; '__unknown__' for those without one. */
  scriptChildren: Map<string, Set<ChildProcess>>
  /** Context windows in tokens that the agent backend or a provider has named, by connection. */
  ctxCache: Map<string, number>
  /** How often a path had to be corrected, by tool and folder. */
  pathFixStreak: Map<string, number>
  /** Whether a bound HTTP service answered when it was first needed, by its id. */
  httpProbeCache: Map<string, Promise<boolean>>
  dirClaims: ArtifactClaims
  /** A clean-up of windowless Word processes waits until no task runs. */
  wordCleanupDeferred: boolean
}

export function createRunContext(deps: RunDependencies): RunContext {
  return {
    deps,
    log: message => deps.log?.(message),
    pushStepEvent: (step, task, event) => pushStepEvent(deps.emit, step, task, event),
    runningTaskIds: new Set(),
    scriptChildren: new Map(),
    ctxCache: new Map(),
    pathFixStreak: new Map(),
    httpProbeCache: new Map(),
    dirClaims: new Map(),
    wordCleanupDeferred: false,
  }
}
