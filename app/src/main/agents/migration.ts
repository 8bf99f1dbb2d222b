/**
 * The file by which an agent travels to another machine.
 */
import type { AgentInput, AgentRecord } from '../../shared/agents'
import { decodeText } from '../../system/util'

const AGENT_PACKAGE_TYPE = 'quorvane-agent'
const MAX_FILE_NAME_CHARS = 40

/** An agent on its way: ids of models differ between machines, so its model's name goes along. */
export type PackedAgent = AgentInput & { name: string; modelConfigId: string; modelName?: string }

interface AgentMigrationPackage {
  type: typeof AGENT_PACKAGE_TYPE
  version: 1
  agent: PackedAgent
}

export function packAgent(agent: AgentRecord, modelName: string | undefined): string {
  const { id: _id, createdAt: _createdAt, updatedAt: _updatedAt, ...fields } = agent
  const content: AgentMigrationPackage = { type: AGENT_PACKAGE_TYPE, version: 1, agent: { ...fields, modelName } }
  return JSON.stringify(content, null, 2)
}

export const packageFileName = (name: string): string =>
  `${name.replace(/[\\/:*?"<>|]/g, '_').slice(0, MAX_FILE_NAME_CHARS)}.agent.json`

export function unpackAgent(bytes: Buffer): PackedAgent {
  // An editor may have saved it in another encoding.
  const content: Partial<AgentMigrationPackage> | null = JSON.parse(decodeText(bytes))
  const agent = content?.agent
  if (content?.type !== AGENT_PACKAGE_TYPE || !agent || typeof agent !== 'object') {
    throw new Error('不是有效的 Agent 迁移包（缺少 type=quorvane-agent）')
  }
  if (typeof agent.name !== 'string' || !agent.name.trim() || !agent.modelConfigId) {
    throw new Error('迁移包缺少 Agent 名称或模型配置')
  }
  return agent
}
