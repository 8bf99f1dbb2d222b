/** What the task runner asks of the other services. */

import type { AgentRecord } from '../../shared/agents'
import type { WorkflowRecord } from '../../shared/agents/workflows'
import type { BackendState } from '../../shared/connections/backend'
import type { ModelConfig } from '../../shared/connections/chat-models'
import type { RemovedResource } from '../../shared/connections/external'
import type { KbAnswer } from '../../shared/knowledge/documents'
import type { Settings } from '../../shared/settings'
import type { ProjectRecord } from '../../shared/settings/projects'
import type { SkillRecord } from '../../shared/skills'
import type { ToolView } from '../../shared/tools'
import type { Common, Emit, Log } from '../../system/common'
import type { BackendClient } from '../connections/backend/dsh-client'
import type { McpSettings } from '../connections/external/mcp/channel'
import type { ToolRegistry } from '../model-loop/functions'
import type { McpInvoke } from '../tools/mcp-call'

/**
 * `createRunContext` hands this whole object on as the context's `deps`. Helpers ask for a narrow
 * `Pick` of it, such as `external` and `tools` for finding what was removed.
 */
export interface RunDependencies extends Common {
  dsh: BackendClient
  backendManager: BackendState
  kb: KnowledgeBases
  tavrin: TripleKnowledgeBases
  projects: { current(): ProjectRecord | null }
  skills: Skills
  models: { get(id: string): ModelConfig | null; getActive(): ModelConfig | null }
  agents: { get(id: string): AgentRecord | null }
  external: ExternalResources
  workflows: { get(id: string): WorkflowRecord | null }
  tools: Tools
  /**
   * Taken as they come: `skillNodeTools` checks `enabled` and `needsImpl` only on tools found
   * through `skillTools`, not on these. A tool found both ways counts once, by its id.
   */
  flows: { toolsOfSkill(skillName: string): ToolView[] }
  skillTools: SkillTools
  getSettings(): Partial<Settings>
  getUserDataDir(): string
  /** For tests: their user may open every file. */
  isFileLocked?(path: string): Promise<boolean>
  emit: Emit
  log: Log
}

export interface Skills {
  /**
   * Steps hold skill ids, while `skillTools.read` and `flows.toolsOfSkill` go by name. This list
   * translates between them, and an id that isn't in it yields no tools.
   */
  list(): SkillRecord[]
  /** Those that somebody is bound to although they aren't here. */
  awaited(): SkillRecord[]
  readSkillContent(name: string): string | null
  dshSkillsDir(): string
  /** Also of those that are switched off. */
  getSkillDirsForNames(names: readonly string[]): { dir: string }[]
}

export interface KnowledgeBases {
  rootsFor(ids: string[]): { id: string; name: string; root: string }[]
  isClosed(id: string): boolean
  /** `before` is what the query goes on from, the last request first. */
  search(query: string, ids: string[], count?: number, before?: readonly string[]): Promise<KbAnswer>
}

export interface TripleKnowledgeBases {
  rootDir(): string
  /**
   * One base in the answer is enough to switch on `files` for a step that has no skills, services
   * or tools.
   */
  boundKbs(ids: string[]): { id: string; name: string; desc: string; entities: number; triples: number }[]
  cliPath(): string
}

export interface HttpServiceRef {
  kind: 'http'
  id: string
  name: string
  baseUrl: string
  /**
   * A single entry makes `needsKey` true, so `withinReach` drops the service and reports its name
   * instead. An empty object counts as no headers.
   */
  headers?: Record<string, string>
  endpoints?: string
  startCommand?: string
}

export interface AppRef {
  kind: 'app'
  id: string
  name: string
  path: string
  description?: string
}

export interface McpPluginRef extends McpSettings {
  kind: 'mcp'
  id: string
  name: string
}

/**
 * `kind` tells the three apart: `resolveStepTools` sorts a step's resources into services, apps
 * and plugins by it.
 */
export type ExternalRef = HttpServiceRef | AppRef | McpPluginRef

export interface ExternalResources {
  /**
   * Null is how a deleted resource shows: `removedFrom` then reports it, and `resolveStepTools`
   * leaves it out of the step's tools.
   */
  resolveRef(id: string): ExternalRef | null
  /**
   * Undefined still counts as a loss. `removedFrom` puts an empty record in its place, so two lost
   * resources of which one is known give a count of 2 and one name.
   */
  removedResource(id: string): Pick<RemovedResource, 'kind' | 'name'> | undefined
  withoutKeys<Value>(answer: Value): Value
  startHttpService(id: string): Promise<{ reachable: boolean; started: boolean; message: string }>
}

export interface Tools extends ToolRegistry<ToolView> {
  get(id: string): ToolView | null
  resolveBound(ids: string[]): ToolView[]
  describeForAgent(tools: ToolView[]): string
  /** Filled by the runner, so that imported tools share the connections that steps use. */
  mcpInvoke?: McpInvoke
}

interface SkillTools {
  describe(skillName: string): string
  /**
   * May throw: `skillNodeTools` logs the error and keeps the tools gathered until then, but the
   * remaining skills are no longer read.
   */
  read(skillName: string): { nodes: { toolId: string }[] }
}
