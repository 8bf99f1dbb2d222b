/** What the teams ask of the other services. */
import type { AgentRecord } from '../../shared/agents'
import type { BackendState } from '../../shared/connections/backend'
import type { ModelConfig } from '../../shared/connections/chat-models'
import type { Common, Emit, Log } from '../../system/common'
import type { RunService } from '../tasks'
import type { RunDependencies } from '../tasks/dependencies'
import type { NotifyService } from './notify'

/**
 * The teams get their services handed in. Several are narrowed to the calls named here, so whoever
 * builds this object needs to supply no more than those.
 */
export interface TeamDependencies extends Common {
  agents: { get(id: string): AgentRecord | null }
  /**
   * Both calls may answer null, so a caller has to cope with having no model.
   */
  models: { get(id: string): ModelConfig | null; getActive(): ModelConfig | null }
  run: Pick<RunService, 'startTask' | 'stopTask' | 'getTask' | 'deleteTask' | 'outsideCalls'>
  backendManager: BackendState
  projects: RunDependencies['projects']
  skills: { dshSkillsDir(): string }
  notify: Pick<NotifyService, 'post'>
  emit: Emit
  log: Log
}
