/**
 * The agent backend's models in the platform's list: what it offers, which of them it names as its default, and for
 * which providers it holds a key.
 */
import type { ModelConfig, ModelList } from '../../../shared/connections/chat-models'
import { uuid } from '../../../system/util'
import type { BackendClient } from '../backend/dsh-client'
import { credentialOf, DEEPSEEK_PROVIDER, SHARED_CREDENTIAL } from './credentials'

/** Short, because choices wait for these answers. */
const DESCRIBE_TIMEOUT_MS = 10_000

export interface ModelGroup {
  id: string
  name?: string
  models?: { id: string; name?: string; contextWindow?: number }[]
}

export interface ModelName {
  provider: string
  model: string
}

export const isModel =
  ({ provider, model }: ModelName) =>
  (config: ModelName): boolean =>
    config.provider === provider && config.model === model

/** A backend that can't be asked offers nothing. */
export async function offeredModels(dsh: BackendClient): Promise<ModelGroup[]> {
  const { groups = [] } = await dsh.rpc<{ groups?: ModelGroup[] }>('llm.models').catch(() => ({ groups: [] }))
  return groups
}

export async function defaultModel(dsh: BackendClient): Promise<ModelName | undefined> {
  const { namespaces = [] } = await dsh
    .rpc<{ namespaces?: { ns: string; value?: Partial<ModelName> }[] }>('settings.describe', {}, DESCRIBE_TIMEOUT_MS)
    .catch(() => ({ namespaces: [] }))
  const { provider, model } = namespaces.find(({ ns }) => ns === 'agent-default-model')?.value ?? {}
  return provider ? { provider, model: model ?? '' } : undefined
}

/** Adds what the backend offers to the list, and takes over its context windows. The user's own connections stay. */
export function withOffered(
  { configs, removed = [] }: { configs: readonly ModelConfig[]; removed?: readonly ModelName[] },
  groups: readonly ModelGroup[],
): ModelConfig[] {
  const merged = [...configs]
  for (const group of groups) {
    for (const { id: model, contextWindow } of group.models ?? []) {
      const isThis = isModel({ provider: group.id, model })
      const index = merged.findIndex(isThis)
      const known = merged[index]
      if (!known) {
        if (!removed.some(isThis)) merged.push(listed(group, model, contextWindow))
      } else if (!known.standalone && !known.unsent) {
        merged[index] = { ...known, contextWindow: contextWindow || known.contextWindow || 0, fromHarness: true }
      }
    }
  }
  return merged
}

const listed = ({ id, name }: ModelGroup, model: string, contextWindow = 0): ModelConfig => ({
  id: uuid(),
  name: `${name || id}（${model}）`,
  provider: id,
  model,
  apiKey: '',
  baseURL: '',
  api: '',
  contextWindow,
  fromHarness: true,
  keyConfigured: false,
  updatedAt: Date.now(),
})

/** Which credentials the backend holds, or undefined when it can't be asked. */
export async function configuredCredentials(
  dsh: BackendClient,
  configs: readonly ModelConfig[],
): Promise<Set<string> | undefined> {
  const refs = [...new Set(configs.flatMap(({ provider }) => credentialsOf(provider)))]
  try {
    const { credentials = {} } = await dsh.rpc<{ credentials?: Record<string, { configured?: boolean }> }>(
      'credentials.describe',
      { refs },
      DESCRIBE_TIMEOUT_MS,
    )
    return new Set(refs.filter(ref => credentials[ref]?.configured))
  } catch {
    return undefined
  }
}

/**
 * Connections that the backend doesn't know as the user has saved them, and those whose keys another backend held. It
 * keeps one key and one address for each provider, so those that would change the active connection's have to wait
 * until they are chosen themselves.
 */
export function missingInBackend({ configs, activeId }: ModelList, held: ReadonlySet<string>): ModelConfig[] {
  const active = configs.find(({ id, standalone }) => id === activeId && !standalone)
  return configs.filter(({ provider, standalone, apiKey, baseURL, unsent }) => {
    if (standalone || !(unsent || (apiKey && !held.has(credentialOf(provider))))) return false
    if (provider !== active?.provider) return true
    return (!apiKey || apiKey === active.apiKey) && (!baseURL || baseURL === active.baseURL)
  })
}

export const withKeyMarks = (configs: readonly ModelConfig[], held: ReadonlySet<string>): ModelConfig[] =>
  configs.map(config => ({ ...config, keyConfigured: credentialsOf(config.provider).some(ref => held.has(ref)) }))

const credentialsOf = (provider: string): string[] =>
  provider === DEEPSEEK_PROVIDER ? [credentialOf(provider)] : [credentialOf(provider), SHARED_CREDENTIAL]
