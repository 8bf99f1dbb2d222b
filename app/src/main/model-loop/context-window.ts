/**
 * How much a model takes in at once. That is often not configured, and providers tell it only when they refuse a request;
 * what was learned that way holds for all later tasks.
 */
import type { ModelConfig } from '../../shared/connections/chat-models'
import { DEFAULT_CONTEXT_WINDOW, MAX_CONTEXT_WINDOW } from '../../shared/connections/providers'
import type { BackendClient } from '../connections/backend/dsh-client'
import { says } from '../connections/chat-models/provider-words'

const MIN_WINDOW = 1_000

type Connection = Pick<ModelConfig, 'provider' | 'model' | 'contextWindow' | 'standalone'>

interface Windows {
  ctxCache: Map<string, number>
}

/** The configured window is part of the key: who corrects it after a refusal is heard at once. */
const windowKey = ({ provider, model, contextWindow }: Connection): string =>
  [provider, model, contextWindow || 0].join('::')

/** The model's context window in tokens, as far as it is known without asking anybody. */
export const knownWindow = ({ ctxCache }: Windows, modelConfig: Connection): number =>
  ctxCache.get(windowKey(modelConfig)) || modelConfig.contextWindow || DEFAULT_CONTEXT_WINDOW

/** The same, for a connection whose window the agent backend may know. */
export async function getContextWindow(
  { ctxCache, deps }: Windows & { deps: { dsh: Pick<BackendClient, 'rpc'> } },
  modelConfig: Connection | null | undefined,
): Promise<number> {
  if (!modelConfig) return DEFAULT_CONTEXT_WINDOW
  const known = ctxCache.get(windowKey(modelConfig)) || modelConfig.contextWindow
  if (known) return known
  const listed = modelConfig.standalone ? 0 : await listedWindow(deps.dsh, modelConfig)
  if (listed) ctxCache.set(windowKey(modelConfig), listed)
  return listed || DEFAULT_CONTEXT_WINDOW
}

async function listedWindow(dsh: Pick<BackendClient, 'rpc'>, { provider, model }: Connection): Promise<number> {
  try {
    const { groups } = (await dsh.rpc('llm.models', {})) as {
      groups: { id: string; models: { id: string; contextWindow?: number }[] }[]
    }
    const models = groups.find(group => group.id === provider)?.models
    return models?.find(({ id }) => id === model)?.contextWindow || 0
  } catch {
    return 0
  }
}

/** Remembers a window that a provider has named; answers 0 when it makes no sense. */
export function learnContextWindow({ ctxCache }: Windows, modelConfig: Connection | null, limit: number): number {
  if (!modelConfig || !Number.isFinite(limit) || limit < MIN_WINDOW) return 0
  const window = Math.round(limit)
  ctxCache.set(windowKey(modelConfig), window)
  return window
}

const NAMED_WINDOWS = [
  /max(?:imum)?\s+context\s+length\s*(?:(?:is|of|:)\s*)?(\d{3,7})/i,
  /context\s+(?:length|window)\s*(?:(?:is|of|:)\s*)?(\d{3,7})/i,
  /(?:at most|limit\s*(?:is|of|:))\s*(\d{3,7})\s*tokens/i,
  /range of input length should be \[\d+,\s*(\d{3,7})\]/i,
  /model token limit:?\s*(\d{3,7})/i,
  /"n_ctx"\s*:\s*(\d{3,7})/,
]

/** The window that a provider names when it refuses a request as too long, or 0. */
export function ctxLimitFromErrorText(errorText: string): number {
  if (!says(errorText, 'window full')) return 0
  const named = NAMED_WINDOWS.map(pattern => Number(pattern.exec(errorText)?.[1]))
  return named.find(window => window >= MIN_WINDOW && window <= MAX_CONTEXT_WINDOW) ?? 0
}
