/**
 * How the agent backend names providers' settings and keys. Its own DeepSeek provider has names of its own; every other
 * provider gets a credential to itself, so that no provider is sent another's key.
 */
import { createHash } from 'node:crypto'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { DEFAULT_CONTEXT_WINDOW } from '../../../shared/connections/providers'

export const DEEPSEEK_PROVIDER = 'deepseek-official'
export const PI_AI_NAMESPACE = 'llm-pi-ai'
const DEEPSEEK_NAMESPACE = 'llm-deepseek'

/** Once shared by all other providers. It still serves those for which no key was applied since. */
export const SHARED_CREDENTIAL = 'QUORVANE_MODEL_KEY'

export function credentialOf(provider: string): string {
  if (provider === DEEPSEEK_PROVIDER) return 'DEEPSEEK_API_KEY'
  const name = provider.toUpperCase().replace(/[^A-Z0-9]/g, '_')
  // Names that lose more than their case and hyphens could meet; a few digits keep them apart.
  const plain = /^[a-z0-9-]+$/.test(provider)
  const digits = plain ? '' : `_${createHash('sha256').update(provider).digest('hex').slice(0, 12).toUpperCase()}`
  return `${SHARED_CREDENTIAL}_${name}${digits}`
}

type BackendRequest = [method: string, payload: Record<string, unknown>]

/** The requests that make the backend call this connection's model, in their order. */
export function applyRequests({ provider, model, baseURL, apiKey, contextWindow }: ModelConfig): BackendRequest[] {
  const ref = credentialOf(provider)
  const settings = {
    ...(baseURL && { baseURL }),
    models: [{ id: model, name: model, contextWindow: contextWindow || DEFAULT_CONTEXT_WINDOW }],
  }
  const update =
    provider === DEEPSEEK_PROVIDER
      ? { ns: DEEPSEEK_NAMESPACE, patch: settings }
      : {
          ns: PI_AI_NAMESPACE,
          patch: { providers: { [provider]: { ...settings, ...(apiKey && { apiKeyEnv: ref }) } } },
        }
  const requests: BackendRequest[] = [['settings.update', update]]
  if (apiKey) requests.push(['credentials.set', { ref, value: apiKey }])
  return requests
}
