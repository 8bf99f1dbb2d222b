/**
 * Which knowledge bases the next task searches. One that agents are bound to is theirs, unless the user chooses it for
 * everybody; all others are for everybody, also a new one, unless the user closes them.
 */
import type { AgentRecord } from '../../shared/agents'
import type { KbStatus } from '../../shared/knowledge/documents'
import { state } from '../common'

export const allBases = () => state.kb?.kbs ?? []
export const boundAgents = ({ id }: KbStatus) => state.agents.filter(({ kbIds }) => kbIds?.includes(id))

export const isClosed = ({ closedTo }: KbStatus) => closedTo === 'everybody'

/** Unless the user chooses it for this time. */
export const isOpenToAll = (base: KbStatus) =>
  !base.closedTo && state.settings?.kbEnabled !== false && boundAgents(base).length === 0

export const basesForEverybody = (): KbStatus[] =>
  allBases().filter(base => state.kbShared.includes(base.id) || isOpenToAll(base))

/** The ids of the bases that an agent's step searches, also of those that are gone. Nobody is a step without an agent. */
export function basesOf(agent?: AgentRecord): string[] {
  if (!agent?.kbIds?.length) return basesForEverybody().map(({ id }) => id)
  const closed = new Set(allBases().flatMap(base => (isClosed(base) ? base.id : [])))
  return agent.kbIds.filter(id => !closed.has(id))
}
