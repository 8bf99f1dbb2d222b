/**
 * The file by which an agent travels to another machine.
 */
import { withoutEndSlash } from '../../shared/addresses'
import type { AgentInput, AgentRecord } from '../../shared/agents'
import type { ModelConfig } from '../../shared/connections/chat-models'
import { listOf } from '../../shared/json'
import type { SkillRecord } from '../../shared/skills'
import { decodeText } from '../../system/encodings'
import { asText } from '../../system/util'
import { maskAddress } from '../connections/external/masking'

const AGENT_PACKAGE_TYPE = 'quorvane-agent'
const MAX_FILE_NAME_CHARS = 40

/** An agent on its way: ids differ between machines, so the names of its model and skills go along. */
export type PackedAgent = AgentInput & {
  name: string
  modelConfigId: string
  modelName?: string
  /** What it is, whatever somebody calls it. */
  modelSource?: ModelSource
  /** In the order of `skillIds`. */
  skillNames?: string[]
  /** In the order of `toolIds`. */
  toolNames?: string[]
}

type ModelSource = Pick<ModelConfig, 'provider' | 'model' | 'baseURL'>

export type NamedModel = Pick<ModelConfig, 'id' | 'name'> & ModelSource

type Named = Pick<SkillRecord, 'id' | 'name'>

interface AgentMigrationPackage {
  type: typeof AGENT_PACKAGE_TYPE
  version: 1
  agent: PackedAgent
}

/** What says where and when an agent was made stays with its machine. */
export function unmarked<Agent extends AgentInput>(agent: Agent) {
  const { id, createdAt, updatedAt: _updatedAt, arrival: _arrival, ...packed } = structuredClone(agent)
  return { id, createdAt, packed }
}

export function packAgent(
  agent: AgentRecord,
  model: Omit<NamedModel, 'id'> | null | undefined,
  { skills, tools }: { skills: readonly Named[]; tools: readonly Named[] },
): string {
  const namesIn = (known: readonly Named[], ids: readonly string[]) =>
    ids.map(id => known.find(each => each.id === id)?.name ?? id)
  const content: AgentMigrationPackage = {
    type: AGENT_PACKAGE_TYPE,
    version: 1,
    agent: {
      ...unmarked(agent).packed,
      modelName: model?.name,
      skillNames: namesIn(skills, agent.skillIds),
      ...(agent.toolIds.length > 0 && { toolNames: namesIn(tools, agent.toolIds) }),
      modelSource: model ? sourceOf(model) : undefined,
    },
  }
  return JSON.stringify(content, null, 2)
}

/** An address may hold a password. */
const sourceOf = ({ provider, model, baseURL }: ModelSource): ModelSource => ({
  provider,
  model,
  baseURL: maskAddress(asText(baseURL)),
})

/** Some write the version of the interface, or a slash at the end, and some don't. */
const placeOf = ({ baseURL }: ModelSource): string =>
  withoutEndSlash(maskAddress(asText(baseURL)).toLowerCase()).replace(/\/v1$/, '')

/** A packed agent's model, as it is configured here: under the same name, or else under another. */
export function findModel(
  { modelName, modelSource }: PackedAgent,
  models: readonly NamedModel[],
): NamedModel | undefined {
  const namesake = modelName ? models.find(({ name }) => name === modelName) : undefined
  if (namesake || !modelSource) return namesake
  const same = models.filter(other => other.model === modelSource.model && placeOf(other) === placeOf(modelSource))
  const ofProvider = same.find(({ provider }) => provider === modelSource.provider)
  // Where there is no address, only the provider says where the model is.
  return ofProvider ?? (placeOf(modelSource) ? same[0] : undefined)
}

/** How the user knows the model that is looked for. */
export function modelLabel({ modelConfigId, modelName, modelSource }: PackedAgent): string {
  const { model, provider, baseURL } = modelSource ?? {}
  const source = [model, baseURL || provider].filter(Boolean).join('，')
  return (modelName || modelConfigId) + (source && `（${source}）`)
}

const named = (ids: readonly string[] | undefined, names: readonly string[] | undefined): string[] =>
  listOf(ids).map((id, index) => asText(listOf(names)[index] ?? id))

export const skillNamesOf = ({ skillIds, skillNames }: PackedAgent): string[] => named(skillIds, skillNames)

/** They never travel, and one of the same name may do something else. So its user reads what is missing, and chooses. */
export const toolNamesOf = ({ toolIds, toolNames }: PackedAgent): string[] => named(toolIds, toolNames)

export const packageFileName = (name: string): string =>
  `${name.replace(/[\\/:*?"<>|]/g, '_').slice(0, MAX_FILE_NAME_CHARS)}.agent.json`

function contentOf(text: string): Partial<AgentMigrationPackage> | null {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error('文件不完整或已损坏，请重新导出', { cause })
  }
}

export function unpackAgent(bytes: Buffer): PackedAgent {
  // An editor may have saved it in another encoding.
  const content = contentOf(decodeText(bytes))
  const agent = content?.agent
  if (content?.type !== AGENT_PACKAGE_TYPE || !agent || typeof agent !== 'object') {
    throw new Error('不是有效的 Agent 迁移包（缺少 type=quorvane-agent）')
  }
  if (typeof agent.name !== 'string' || !agent.name.trim() || !agent.modelConfigId) {
    throw new Error('迁移包缺少 Agent 名称或模型配置')
  }
  return agent
}
