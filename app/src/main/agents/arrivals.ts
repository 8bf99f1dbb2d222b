/** Agents that come from another machine, and what they become here: the lists that result, for whoever stores them. */
import type { AgentInput, AgentRecord } from '../../shared/agents'
import { listOf } from '../../shared/json'
import { wasDeleted, withArrived } from '../../system/packaged-items'
import { asText, uuid } from '../../system/util'
import {
  findModel,
  modelLabel,
  type NamedModel,
  type PackedAgent,
  skillNamesOf,
  toolNamesOf,
  unmarked,
} from './migration'
import { CHOSEN_HERE, normaliseAgent } from './record'

export interface PackageArrivals {
  /** Skills are named in a package; their ids differ from machine to machine. */
  nameToId: ReadonlyMap<string, string>
  /** Whether a version that marked no arrivals has brought some. */
  hasOlderArrivals?: boolean
  /** What is gone of these stays so. */
  broughtBefore?: ReadonlySet<string>
}

/** What an agent's names lead to on this machine. */
export interface Surroundings {
  getModelById(id: string): Omit<NamedModel, 'id'> | null | undefined
  listModels(): NamedModel[]
  /** One that isn't here yet has the answered id when it comes. */
  idOfSkill(name: string): string
}

/**
 * Those of a package are system agents. Such agents that bear no mark of where they came from are the user's, or the
 * package's where an older version has brought some.
 */
export function withPackaged(
  present: readonly AgentRecord[],
  entries: readonly AgentInput[],
  { nameToId, hasOlderArrivals = false, broughtBefore }: PackageArrivals,
): AgentRecord[] {
  const marked = (agent: AgentRecord) =>
    agent.system && !agent.arrival && hasOlderArrivals ? { ...agent, arrival: { id: agent.id } } : agent
  let agents = present.map(marked)
  for (const entry of entries) {
    if (!entry?.name || !entry.modelConfigId) continue
    const { id, createdAt, packed } = unmarked(entry)
    const skillIds = listOf(packed.skillIds).map(name => nameToId.get(asText(name)) ?? asText(name))
    const fields = { ...packed, ...normaliseAgent({ ...packed, skillIds }) }
    const newcomer = { id: asText(id) || `name:${fields.name}`, fields }
    if (wasDeleted(agents, newcomer.id, broughtBefore)) continue
    agents = withArrived(agents, newcomer, {
      own: CHOSEN_HERE,
      complete: (merged, localId, stored) => ({
        ...merged,
        id: localId,
        system: true,
        createdAt: stored?.createdAt || createdAt || Date.now(),
        updatedAt: Date.now(),
      }),
    })
  }
  return agents
}

/** One of a file, which names no id: it is known by the name that it has there, and answered with the one it gets here. */
export function withMigrated(present: readonly AgentRecord[], packed: PackedAgent, here: Surroundings) {
  const id = `file:${packed.name.trim()}`
  const marked = present.map(agent =>
    agent.importedAt && !agent.arrival && agent.name === packed.name.trim() ? { ...agent, arrival: { id } } : agent,
  )
  const modelConfigId = localModelId(packed, here)
  const skillIds = skillNamesOf(packed).map(name => here.idOfSkill(name))
  const toolIds = toolNamesOf(packed)
  const fields = normaliseAgent({ ...packed, skillIds, toolIds, modelConfigId, modelKind: 'chat' })
  const now = Date.now()
  const agents = withArrived<AgentRecord, typeof fields>(
    marked,
    { id, fields },
    {
      own: CHOSEN_HERE,
      complete: (merged, _id, stored) => ({
        ...merged,
        id: stored?.id ?? uuid(),
        system: stored?.system ?? false,
        createdAt: stored?.createdAt ?? now,
        updatedAt: now,
        importedAt: now,
      }),
    },
  )
  return { agents, name: agents.find(({ arrival }) => arrival?.id === id)!.name }
}

function localModelId(packed: PackedAgent, { getModelById, listModels }: Surroundings): string {
  const { modelConfigId } = packed
  if (getModelById(modelConfigId)) return modelConfigId
  const model = findModel(packed, listModels())
  if (model) return model.id
  // Any model will do under that name.
  const needed = packed.modelName ? `添加一个名为「${packed.modelName}」的连接` : '配置相同模型'
  throw new Error(`模型「${modelLabel(packed)}」未在本机配置，请先在【大模型设置】中${needed}后重试`)
}
