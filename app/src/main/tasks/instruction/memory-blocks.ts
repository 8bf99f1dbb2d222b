/** What workflows and agents want remembered. */
import type { AgentRecord } from '../../../shared/agents'
import type { WorkflowMemory } from '../plans'

const fileText = (name: string, text: string): string => `【记忆文件：${name}】\n${text}`

/** The texts come from the user and may name folders that are long gone; `clean` marks those. */
export function workflowMemoryBlock(memory: WorkflowMemory | null, clean: (text: string) => string): string {
  const parts = [
    ...(memory?.text ? [clean(memory.text)] : []),
    ...(memory?.file ? [fileText(memory.file.name, clean(memory.file.content ?? ''))] : []),
  ]
  if (parts.length === 0) return ''
  return `【执行记忆（多Agent编排共享，本步骤及后续步骤必须严格遵循）】\n${parts.join('\n\n')}`
}

export function agentMemoryBlock(agent: Pick<AgentRecord, 'memoryRules' | 'memoryFiles'> | null): string {
  const files = (agent?.memoryFiles ?? []).filter(({ name, text }) => name && text)
  const parts = [agent?.memoryRules, ...files.map(({ name, text }) => fileText(name, text))].filter(Boolean)
  if (parts.length === 0) return ''
  return `【Agent 记忆规则（本 Agent 长期遵循，必须记住并遵守）】\n${parts.join('\n\n')}`
}
