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

/** What the page sees of a workflow: all but the text of its memory file. */
export interface WorkflowSummary extends Omit<WorkflowRecord, 'memoryFile'> {
  memoryFile: { name: string } | null
}

export interface WorkflowInput extends Partial<Omit<WorkflowRecord, 'memoryFile'>> {
  /** With the text itself, with the path of a file to read, or with the name alone to keep the stored text. */
  memoryFile?: { name?: string; content?: string; path?: string } | null
}
