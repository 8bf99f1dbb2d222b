/**
 * What an agent's record holds, whatever came in: from the page, from another machine, from an older version.
 */
import { type AgentInput, type AgentMemoryFile, type AgentRecord, NO_PROGRAM } from '../../shared/agents'
import { listOf } from '../../shared/json'
import { asText, iconOf, pastedPath, trimmed } from '../../system/util'

export const MAX_MEMORY_CHARS = 50_000
const MAX_MEMORY_FILES = 20

export type AgentFields = Omit<AgentRecord, 'id' | 'system' | 'createdAt' | 'updatedAt' | 'importedAt' | 'arrival'>

/** Ids and paths of one machine. Where an agent has come from another, they are what its user has chosen here. */
export const CHOSEN_HERE: readonly (keyof AgentFields)[] = [
  'modelConfigId',
  'modelKind',
  'kbIds',
  'tvKbIds',
  'pluginId',
  'pluginIds',
  'pluginPath',
  'toolIds',
]

export function normaliseAgent(input: AgentInput): AgentFields {
  const pluginId = trimmed(input.pluginId)
  return {
    name: trimmed(input.name),
    icon: iconOf(asText(input.icon)),
    description: trimmed(input.description),
    modelConfigId: asText(input.modelConfigId),
    modelKind: input.modelKind === 'image' || input.modelKind === 'video' ? input.modelKind : 'chat',
    skillIds: listOf(input.skillIds),
    kbIds: listOf(input.kbIds).map(asText),
    tvKbIds: listOf(input.tvKbIds).map(asText),
    pluginId,
    pluginIds: boundIds(input.pluginIds, pluginId),
    pluginPath: pastedPath(input.pluginPath) || NO_PROGRAM,
    toolIds: listOf(input.toolIds).map(trimmed).filter(Boolean),
    memoryRules: trimmed(input.memoryRules).slice(0, MAX_MEMORY_CHARS),
    memoryFiles: listOf(input.memoryFiles).slice(0, MAX_MEMORY_FILES).map(normaliseMemoryFile),
  }
}

/** Older records name a single resource. */
const boundIds = (ids: readonly string[] | undefined, single: string): string[] =>
  Array.isArray(ids) ? ids.map(trimmed).filter(Boolean) : [single].filter(Boolean)

const normaliseMemoryFile = (file: AgentMemoryFile | null): AgentMemoryFile => ({
  name: asText(file?.name),
  text: asText(file?.text).slice(0, MAX_MEMORY_CHARS),
})

/** A record as it was stored or packed. Each field that we know is there, and of its kind; others go along. */
export function completeAgent(record: AgentInput & { id: string }): AgentRecord {
  const { id, system = false, createdAt = 0, updatedAt = 0 } = record
  const known = { id, ...normaliseAgent(record), system, createdAt, updatedAt }
  // Twice: first for the order of the fields, which a migration file shows.
  return { ...known, ...record, ...known }
}
