/**
 * What the backend was told about providers, models and keys. Its files lie in a folder of their own; keys are sealed
 * for the user, and each goes to its own provider only.
 */

import { join } from 'node:path'
import { credentialOf, DEEPSEEK_PROVIDER, SHARED_CREDENTIAL } from '../main/connections/chat-models/credentials'
import type { ModelGroup, ModelName } from '../main/connections/chat-models/harness'
import { hostOf } from '../main/connections/chat-models/hints'
import { withoutEndSlash } from '../shared/addresses'
import type { ModelConfig } from '../shared/connections/chat-models'
import { PROVIDER_ADDRESSES } from '../shared/connections/providers'
import { isRecord, recordIn } from '../shared/json'
import type { SecretProtector } from '../system/common'
import { textToChange } from '../system/patient-reading'
import { ensureDir } from '../system/util'
import { replaceFile } from '../system/whole-files'
import { Refusal } from './refusal'

interface Provider {
  baseURL?: string
  models?: { id: string; name?: string; contextWindow?: number }[]
  /** The name of the provider's credential. */
  apiKeyEnv?: string
}

export interface Access {
  baseURL: string
  apiKey: string
}

type Values = Record<string, unknown> & {
  'llm-deepseek'?: Provider
  'llm-pi-ai'?: { providers?: Record<string, Provider> }
  'agent-default-model'?: ModelName
}

/** Where providers answer that were applied without an address. */
const USUAL_ADDRESSES: Record<string, string> = {
  [DEEPSEEK_PROVIDER]: PROVIDER_ADDRESSES.deepseek,
  deepseek: PROVIDER_ADDRESSES.deepseek,
  'zai-coding-cn': PROVIDER_ADDRESSES.zhipuCoding,
  glm: PROVIDER_ADDRESSES.zhipuPaas,
  openai: PROVIDER_ADDRESSES.openai,
  qwen: PROVIDER_ADDRESSES.qwen,
  kimi: PROVIDER_ADDRESSES.kimi,
  ollama: PROVIDER_ADDRESSES.ollama,
}

export class BackendSettings {
  private _values: Values
  private _credentials: Record<string, string>

  constructor(
    private readonly _folder: string,
    private readonly _protector: SecretProtector,
  ) {
    this._values = this._read('settings.json')
    this._credentials = this._read('credentials.json')
  }

  describe(): { ns: string; value: unknown }[] {
    return Object.entries(this._values).map(([ns, value]) => ({ ns, value }))
  }

  update(ns: string, patch: Record<string, unknown>): void {
    const values: Values = { ...this._values, [ns]: merged(this._values[ns], patch) }
    // The model applied last is the one for whoever names none.
    const applied = modelIn({ [ns]: patch })
    if (applied) values['agent-default-model'] = applied
    // A provider that moves to another host leaves its key behind, and does so first.
    const moved = providersIn(values)
    for (const [id, known] of providersIn(this._values)) {
      if (hostOf(addressOf(id, known)) !== hostOf(addressOf(id, moved.get(id) ?? {}))) this._forget(refOf(id, known))
    }
    this._write('settings.json', values)
    this._values = values
  }

  isConfigured(ref: string): boolean {
    return this._credential(ref) !== ''
  }

  setCredential(ref: string, value: string): void {
    const credentials = { ...this._credentials, [ref]: this._protector.seal(value).toString('base64') }
    this._write('credentials.json', credentials)
    this._credentials = credentials
  }

  groups(): ModelGroup[] {
    return [...providersIn(this._values)].map(([id, { models = [] }]) => ({ id, name: id, models }))
  }

  /** How to call a model, or the default one. Refuses one whose provider has no key, neither here nor in what is asked. */
  connectionTo(wanted: Partial<ModelConfig>): ModelConfig {
    const { provider, model } = wanted.provider ? wanted : (this._values['agent-default-model'] ?? {})
    if (!provider || !model) {
      throw new Refusal('no-model', '后台还没有可用的模型，请在【大模型设置】中添加并激活一个')
    }
    const { baseURL = '', apiKey = '' } = wanted
    const known = this._provider(provider).models?.find(({ id }) => id === model)
    return {
      id: `${provider}/${model}`,
      name: model,
      provider,
      model,
      ...this.accessTo(provider, { baseURL, apiKey }),
      api: '',
      standalone: true,
      contextWindow: wanted.contextWindow || (known?.contextWindow ?? 0),
      updatedAt: 0,
    }
  }

  /** Address and key of a provider. What was just typed counts, but no stored key goes to another host than its own. */
  accessTo(id: string, typed: Access = { baseURL: '', apiKey: '' }): Access {
    const provider = this._provider(id)
    const known = addressOf(id, provider)
    const baseURL = withoutEndSlash(typed.baseURL || known)
    if (!baseURL) throw new Refusal('unknown-provider', `后台不认识供应商 ${id}，请填写接口地址并激活该模型`)
    const isKnownHost = hostOf(baseURL) === hostOf(known)
    const apiKey = typed.apiKey || (isKnownHost ? this._credential(refOf(id, provider)) : '')
    if (!apiKey) throw new Refusal('no-credential', `后台没有供应商 ${id} 的密钥，请在【大模型设置】中填写并激活该模型`)
    return { baseURL, apiKey }
  }

  private _provider(id: string): Provider {
    return providersIn(this._values).get(id) ?? {}
  }

  /** One that doesn't open, as in a folder from another machine, is none: the platform then tells it anew. */
  private _credential(ref: string): string {
    try {
      return this._protector.unseal(Buffer.from(this._credentials[ref] ?? '', 'base64'))
    } catch {
      return ''
    }
  }

  private _forget(ref: string): void {
    const { [ref]: _, ...credentials } = this._credentials
    this._write('credentials.json', credentials)
    this._credentials = credentials
  }

  private _read(name: string): Record<string, never> {
    // One that can't be read now ends the start: whatever is told next would be written over it.
    return recordIn(textToChange(join(this._folder, name)) ?? '') as Record<string, never>
  }

  private _write(name: string, value: object): void {
    replaceFile(join(ensureDir(this._folder), name), JSON.stringify(value))
  }
}

function providersIn({ 'llm-deepseek': deepseek, 'llm-pi-ai': others }: Values): Map<string, Provider> {
  const own = deepseek ? [[DEEPSEEK_PROVIDER, deepseek] as const] : []
  return new Map([...own, ...Object.entries(others?.providers ?? {})])
}

const addressOf = (id: string, { baseURL }: Provider): string => baseURL || (USUAL_ADDRESSES[id] ?? '')

const refOf = (id: string, { apiKeyEnv }: Provider): string =>
  id === DEEPSEEK_PROVIDER ? credentialOf(id) : apiKeyEnv || SHARED_CREDENTIAL

/** Records are merged member by member, a list of models takes new ones in, and everything else is replaced. */
function merged(value: unknown, patch: unknown): unknown {
  if (isRecord(value) && isRecord(patch)) {
    const members = Object.entries(patch).map(([name, member]) => [name, merged(value[name], member)])
    return { ...value, ...Object.fromEntries(members) }
  }
  if (!Array.isArray(value) || !Array.isArray(patch) || !patch.every(entry => isRecord(entry) && 'id' in entry))
    return patch
  return [...value.filter(({ id }) => !patch.some(entry => entry.id === id)), ...patch]
}

/** The last model that a change of the settings applies. */
const modelIn = (changes: Values): ModelName | undefined =>
  [...providersIn(changes)]
    .flatMap(([provider, { models = [] }]) => models.map(({ id }) => ({ provider, model: id })))
    .at(-1)
