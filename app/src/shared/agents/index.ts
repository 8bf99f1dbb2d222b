/** Agents: a model connection with its skills, knowledge, tools and memory under one name. */
import type { Arrival } from '../packaged-items'

export interface AgentMemoryFile {
  name: string
  text: string
}

/** A tool that has stayed on another machine is bound by its name. Empty for the id of one that was here. */
export const nameOfAbsentTool = (bound: string): string => (/^tol_\w{12}$/.test(bound) ? '' : bound)

/** Stands in `pluginPath` of agents without a program of their own. */
export const NO_PROGRAM = '无'

export interface AgentRecord {
  id: string
  name: string
  icon: string
  description: string
  modelConfigId: string
  modelKind: 'chat' | 'image' | 'video'
  skillIds: string[]
  kbIds: string[]
  tvKbIds: string[]
  pluginId: string
  pluginIds: string[]
  pluginPath: string
  toolIds: string[]
  memoryRules: string
  memoryFiles: AgentMemoryFile[]
  system: boolean
  createdAt: number
  updatedAt: number
  importedAt?: number
  /** Of one that came in a package or a migration file. */
  arrival?: Arrival
}

/** Sent without an id for a new agent. */
export type AgentInput = Partial<AgentRecord>

export interface AgentImportReport {
  imported: number
  importedNames: string[]
  failed: { file: string; error: string }[]
  dir: string
}
