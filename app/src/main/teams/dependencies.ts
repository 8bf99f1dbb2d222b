/** What the teams ask of the other services. */
import type { AgentRecord } from '../../shared/agents'
import type { ModelConfig } from '../../shared/models'
import type { Common, Emit, Log } from '../../system/common'
import type { NotifyService } from './notify'

export interface TeamDependencies extends Common {
  agents: { get(id: string): AgentRecord | null }
  models: { get(id: string): ModelConfig | null }
  notify: Pick<NotifyService, 'send'>
  emit: Emit
  log: Log
}
