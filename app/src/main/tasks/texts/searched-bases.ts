/** Which knowledge bases a step searches. */
import type { AgentRecord } from '../../../shared/agents'
import type { KnowledgeBases } from '../dependencies'
import type { LiveTask } from '../records'

/** An agent searches its own, and never others in their place. What was chosen for the task is for all other steps. */
export function searchedBases(
  kb: Pick<KnowledgeBases, 'isClosed'>,
  { kbEnabled, kbIds = [] }: Pick<LiveTask, 'kbEnabled' | 'kbIds'>,
  agent: Pick<AgentRecord, 'kbIds'> | null,
): { kbEnabled: boolean; kbIds: string[] } {
  if (!agent?.kbIds?.length) return { kbEnabled, kbIds }
  const open = agent.kbIds.filter(id => !kb.isClosed(id))
  return { kbEnabled: kbEnabled && open.length > 0, kbIds: open }
}
