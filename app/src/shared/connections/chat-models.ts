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
  /** The backend has yet to be told of it as it is now, which the next sync does. */
  unsent?: boolean
  updatedAt: number
}

export interface ModelList {
  configs: ModelConfig[]
  activeId: string | null
}

/** What a form knows of a connection. An update whose key is empty or masked keeps the stored one. */
export interface ModelInput {
  id?: string | null
  name?: string
  provider?: string
  model?: string
  apiKey?: string
  baseURL?: string
  api?: string
  standalone?: boolean
  contextWindow?: number
}

export type ModelTestResult = { ok: true; models: string[] } | { ok: false; error: string; code?: string }

/** Stands in the place of an answer when a model has said nothing at all. */
export const NO_MODEL_TEXT = '（模型未输出文本）'
