/**
 * A workflow keeps its ordered steps, which refer to agents, models, skills, plug-ins and tools by
 * id, together with memory of its own as text and file.
 */
export interface WorkflowStep {
  type: 'agent' | 'manual'
  agentId?: string
  stepName?: string
  modelConfigId?: string
  skillIds?: string[]
  pluginId?: string
  pluginIds?: string[]
  pluginPath?: string
  toolIds?: string[]
}

export interface WorkflowMemoryFile {
  name: string
  content: string
}

export interface WorkflowRecord {
  id: string
  name: string
  icon: string
  description: string
  steps: WorkflowStep[]
  memoryText: string
  memoryFile: WorkflowMemoryFile | null
  createdAt: number
  updatedAt: number
}
