/** A connection as a form has sent it: which stored one it means, and whether that one's key is its own. */
import { withoutEndSlash } from '../../../shared/addresses'
import type { ModelConfig, ModelInput } from '../../../shared/connections/chat-models'
import { MASKED_KEY, MAX_CONTEXT_WINDOW } from '../../../shared/connections/providers'
import { trimmed } from '../../../system/util'
import { isModel } from './harness'
import { hostOf } from './hints'

export type Connection = Required<Omit<ModelInput, 'id' | 'contextWindow'>>

export function connectionOf({ name, provider, model, apiKey, baseURL, api, standalone }: ModelInput): Connection {
  const key = trimmed(apiKey)
  return {
    name: trimmed(name),
    provider: trimmed(provider),
    model: trimmed(model),
    apiKey: key === MASKED_KEY ? '' : key,
    // Providers show the whole address of a request, and users copy that.
    baseURL: trimmed(baseURL).replace(/\/chat\/completions\/*$/, ''),
    api: trimmed(api),
    standalone: standalone === true,
  }
}

const plainAddress = (address: string): string => {
  const url = URL.parse(address.trim())
  return withoutEndSlash(url ? url.origin + url.pathname : address.trim())
}

export const isSameEndpoint = (connection: Connection) => (config: ModelConfig) =>
  isModel(connection)(config) &&
  Boolean(config.standalone) === connection.standalone &&
  (!connection.standalone || plainAddress(config.baseURL) === plainAddress(connection.baseURL))

/** Whether a new input means this connection. Another address or key is another account; the backend knows one only. */
export const isSameAccount = (connection: Connection) => (config: ModelConfig) =>
  isSameEndpoint(connection)(config) &&
  (!connection.standalone || !connection.apiKey || !config.apiKey || config.apiKey === connection.apiKey)

/** The typed key, or the stored one as long as it still goes to the provider that it was given for. */
export function keyFor({ apiKey, baseURL, provider, standalone }: Connection, stored: ModelConfig | undefined): string {
  if (apiKey || !stored?.apiKey) return apiKey
  // Without an address, or for another provider, the backend goes on with what it has.
  if (!standalone && (!baseURL !== !stored.baseURL || provider !== stored.provider)) return ''
  if (hostOf(baseURL) !== hostOf(stored.baseURL)) throw new Error('接口地址换了主机，请重新填写 API 密钥')
  return stored.apiKey
}

export function contextWindowOf({ contextWindow }: ModelInput, stored: ModelConfig | undefined): number {
  if (contextWindow === undefined) return stored?.contextWindow || 0
  const tokens = Math.round(Number(contextWindow))
  return tokens > 0 ? Math.min(tokens, MAX_CONTEXT_WINDOW) : 0
}
