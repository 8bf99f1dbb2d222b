/** Which references an agent's model takes. */
import type { AgentRecord } from '../../shared/agents'
import type { ReferenceLimits } from '../../shared/connections/media'
import { API } from '../common'

/** Nothing for an agent whose connection is gone: the submission says so. */
export async function limitsOf({ modelConfigId }: AgentRecord): Promise<ReferenceLimits | undefined> {
  const answer = await API.videoModelList()
  if (!answer.ok) return undefined
  const { configs, activeId } = answer.value
  return configs.find(({ id }) => id === (modelConfigId || activeId))?.takes
}
