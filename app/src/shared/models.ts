/** One chat-model connection. The page receives it with its key masked. */
export interface ModelConfig {
  id: string
  name: string
  provider: string
  model: string
  apiKey: string
  baseURL: string
  api: string
  /** True: the platform calls the provider itself. Otherwise the agent backend does. */
  standalone?: boolean
  contextWindow: number
  fromHarness?: boolean
  keyConfigured?: boolean
  updatedAt: number
}

export interface ModelList {
  configs: ModelConfig[]
  activeId: string | null
}
