/**
 * Chat-model connections, and which of them is active. A standalone one is called by the platform itself; the others
 * are written into the agent backend, which calls them, and whose own models join the list.
 */
import type { ModelConfig, ModelInput, ModelList, ModelTestResult } from '../../shared/models'
import { MASKED_KEY, MAX_CONTEXT_WINDOW } from '../../shared/providers'
import type { Common } from '../common'
import { type BackendClient, DshError } from '../dsh-client'
import { errorText, uuid } from '../util'
import { testDirectly, testDiscovery, testRoutable } from './connection-test'
import { applyRequests, DEEPSEEK_PROVIDER } from './credentials'
import {
  configuredCredentials,
  defaultModel,
  isModel,
  type ModelName,
  missingInBackend,
  offeredModels,
  withKeyMarks,
  withOffered,
} from './harness'
import { hostOf } from './hints'

export { ZHIPU_API_CODING, ZHIPU_API_PAAS } from '../../shared/providers'
export { zhipuErrorHint } from './hints'

const RECORD = 'models'

interface ModelsRecord extends ModelList {
  /** The backend's default model at the last sync. Only a new one takes the place of the active connection. */
  harnessDefault?: ModelName
  /** The model written into the backend last. Where that makes it the default, nobody has chosen a new one. */
  applied?: ModelName
  /** The backend goes on offering models that the user has removed from the list. */
  removed?: ModelName[]
}

interface Dependencies extends Pick<Common, 'storeRead' | 'storeWrite' | 'secretProtector'> {
  dsh: BackendClient
  getEdition?: () => string
}

type Connection = Required<Omit<ModelInput, 'id' | 'contextWindow'>>

export class ModelsService {
  private _record: ModelsRecord

  constructor(private readonly _deps: Dependencies) {
    this._record = _deps.storeRead<ModelsRecord>(_deps.secretProtector(), RECORD, { configs: [], activeId: null })
  }

  /** For the page: without keys. */
  list(): ModelList {
    const configs = this._visible().map(config => ({
      ...config,
      apiKey: config.apiKey ? MASKED_KEY : '',
      contextWindow: config.contextWindow || 0,
    }))
    const { activeId } = this._record
    const hidden = activeId !== null && !configs.some(({ id }) => id === activeId)
    return { configs, activeId: hidden ? (configs[0]?.id ?? null) : activeId }
  }

  get(id: string): ModelConfig | null {
    return structuredClone(this._find(id)) ?? null
  }

  getActive(): ModelConfig | null {
    const { activeId } = this.list()
    return activeId === null ? null : this.get(activeId)
  }

  async save(input: ModelInput): Promise<ModelList> {
    const connection = connectionOf(input)
    const { name, provider, model, standalone } = connection
    if (!name || !provider || !model) throw new Error('供应商、模型名称、配置名称不能为空')
    if (this._isClient() && !standalone) {
      throw new Error(
        '当前为客户版软件：仅支持「独立直连」大模型（接口地址与密钥直接保存在本机，由软件直连调用），不支持「后台同步」。',
      )
    }
    const stored = input.id
      ? this._find(input.id)
      : this._record.configs.find(
          config => isModel({ provider, model })(config) && Boolean(config.standalone) === standalone,
        )
    const id = input.id || stored?.id || uuid()
    const { activeId } = this._record
    const active = activeId === null || activeId === id
    const apiKey = keyFor(connection, stored)
    const saved: ModelConfig = {
      id,
      ...connection,
      apiKey,
      contextWindow: contextWindowOf(input, stored),
      // Made standalone, a connection of the backend's becomes the user's own.
      fromHarness: !standalone && Boolean(stored?.fromHarness),
      // The backend learns of a connection that isn't active with the next sync.
      keyConfigured: standalone || !apiKey ? Boolean(stored?.keyConfigured) : active,
      updatedAt: Date.now(),
    }
    if (active && !standalone) await this._applyToBackend(saved)
    this._save({ configs: replaced(this._record.configs, saved), ...(active && { activeId: id }) })
    return this.list()
  }

  async remove(id: string): Promise<ModelList> {
    const { standalone, provider, model } = this._require(id)
    const next = this._visible().find(config => config.id !== id)
    const wasActive = this._record.activeId === id
    this._save({
      configs: this._record.configs.filter(config => config.id !== id),
      ...(wasActive && { activeId: next?.id ?? null }),
      ...(!standalone && { removed: [...(this._record.removed ?? []), { provider, model }] }),
    })
    if (wasActive && next && !this._isClient()) await this._applyUnlessStandalone(next)
    return this.list()
  }

  async setActive(id: string): Promise<ModelList> {
    const config = this._require(id)
    this._save({ activeId: id })
    await this._applyUnlessStandalone(config)
    return this.list()
  }

  /** Makes the backend call this connection's model. */
  async apply(id: string): Promise<{ ok: true; skipped?: true }> {
    const config = this._require(id)
    if (config.standalone) return { ok: true, skipped: true }
    if (this._isClient()) throw new Error('当前为客户版软件：不支持「后台同步」模型')
    await this._applyToBackend(config)
    const configs = this._record.configs.map(each =>
      each.id === id && each.apiKey ? { ...each, keyConfigured: true } : each,
    )
    this._save({ configs })
    return { ok: true }
  }

  async test(input: ModelInput): Promise<ModelTestResult> {
    try {
      const connection = connectionOf(input)
      if (this._isClient() && !connection.standalone) {
        return {
          ok: false,
          error: '当前为客户版软件：仅支持「独立直连」模型（请填写接口地址与密钥后测试）',
        }
      }
      const tested = { ...connection, apiKey: keyFor(connection, input.id ? this._find(input.id) : undefined) }
      if (tested.standalone) return await testDirectly(tested)
      const test = tested.provider === DEEPSEEK_PROVIDER ? testRoutable : testDiscovery
      return await test(this._deps.dsh, tested)
    } catch (error) {
      return { ok: false, error: errorText(error), ...(error instanceof DshError && { code: error.code }) }
    }
  }

  /** Brings the list in step with the backend. One that doesn't answer changes nothing. */
  async syncFromHarness(): Promise<ModelList> {
    if (this._isClient()) return this.list()
    const { dsh } = this._deps
    const written = await this._applyMissing()
    const [groups, harnessDefault] = await Promise.all([offeredModels(dsh), defaultModel(dsh)])
    const held = await configuredCredentials(dsh, withOffered(this._record, groups))

    // Merged into the list as it is now: the user may have saved something while the backend answered.
    const before = this._record
    const merged = withOffered(before, groups)
    const configs = held ? withKeyMarks(merged, held) : merged
    const activeId = activeAfterSync({ ...before, configs }, harnessDefault)
    const after = { configs, activeId, harnessDefault: harnessDefault ?? before.harnessDefault }
    const changed =
      written ||
      configs.length !== before.configs.length ||
      activeId !== before.activeId ||
      JSON.stringify(after.harnessDefault) !== JSON.stringify(before.harnessDefault)
    if (changed || configs.length === 0) this._save(after)
    else this._record = { ...before, ...after }
    return this.list()
  }

  /** What the backend could call, for whoever wants to choose from that. */
  async availableModels() {
    try {
      const { groups = [], failures = [] } = await this._deps.dsh.rpc('llm.models')
      const models = (groups as Awaited<ReturnType<typeof offeredModels>>).flatMap(group =>
        (group.models ?? []).map(({ id, name }) => ({
          provider: group.id,
          model: id,
          label: `${group.name || group.id} / ${name || id}`,
        })),
      )
      return { ok: true, models, failures }
    } catch (error) {
      return { ok: false, error: errorText(error), models: [] }
    }
  }

  private _isClient(): boolean {
    try {
      return this._deps.getEdition?.() === 'client'
    } catch {
      return false
    }
  }

  private _visible(): ModelConfig[] {
    const { configs } = this._record
    return this._isClient() ? configs.filter(({ fromHarness }) => !fromHarness) : configs
  }

  private _find(id: string): ModelConfig | undefined {
    return this._record.configs.find(config => config.id === id)
  }

  private _require(id: string): ModelConfig {
    const config = this._find(id)
    if (!config) throw new Error('配置不存在')
    return config
  }

  private async _applyUnlessStandalone({ id, standalone }: ModelConfig): Promise<void> {
    if (!standalone) await this.apply(id)
  }

  /** Agents may use connections that were never active. Answers whether the backend lacked any. */
  private async _applyMissing(): Promise<boolean> {
    const { configs } = this._record
    if (!configs.some(({ standalone, apiKey }) => !standalone && apiKey)) return false
    const held = await configuredCredentials(this._deps.dsh, configs)
    const missing = held ? missingInBackend(this._record, held) : []
    // One that the backend refuses is refused again when somebody uses it, and then with its reason.
    for (const config of missing) await this._applyToBackend(config).catch(() => {})
    return missing.length > 0
  }

  private async _applyToBackend(config: ModelConfig): Promise<void> {
    for (const [method, payload] of applyRequests(config)) await this._deps.dsh.rpc(method, payload)
    const { provider, model } = config
    // Stored with whatever the caller writes next.
    this._record = { ...this._record, applied: { provider, model } }
  }

  private _save(changes: Partial<ModelsRecord>): void {
    const record = { ...this._record, ...changes }
    // Written first: when the disk refuses, the list in memory stays as it was.
    this._deps.storeWrite(this._deps.secretProtector(), RECORD, record)
    this._record = record
  }
}

const trimmed = (text: unknown): string => String(text ?? '').trim()

function connectionOf({ name, provider, model, apiKey, baseURL, api, standalone }: ModelInput): Connection {
  const key = trimmed(apiKey)
  return {
    name: trimmed(name),
    provider: trimmed(provider),
    model: trimmed(model),
    apiKey: key === MASKED_KEY ? '' : key,
    baseURL: trimmed(baseURL),
    api: trimmed(api),
    standalone: standalone === true,
  }
}

/** The typed key, or the stored one as long as it still goes to the provider that it was given for. */
function keyFor({ apiKey, baseURL, provider, standalone }: Connection, stored: ModelConfig | undefined): string {
  if (apiKey || !stored?.apiKey) return apiKey
  // Without an address, or for another provider, the backend goes on with what it has.
  if (!standalone && (!baseURL !== !stored.baseURL || provider !== stored.provider)) return ''
  if (hostOf(baseURL) !== hostOf(stored.baseURL)) throw new Error('接口地址换了主机，请重新填写 API 密钥')
  return stored.apiKey
}

function contextWindowOf({ contextWindow }: ModelInput, stored: ModelConfig | undefined): number {
  if (contextWindow === undefined) return stored?.contextWindow || 0
  const tokens = Math.round(Number(contextWindow))
  return tokens > 0 ? Math.min(tokens, MAX_CONTEXT_WINDOW) : 0
}

const replaced = (configs: readonly ModelConfig[], saved: ModelConfig): ModelConfig[] =>
  configs.some(({ id }) => id === saved.id)
    ? configs.map(config => (config.id === saved.id ? saved : config))
    : [...configs, saved]

/**
 * The backend's default becomes active where nothing is, and when somebody has changed it there. Otherwise a sync would
 * undo the choice that the user has just made here.
 */
function activeAfterSync(
  { configs, activeId, harnessDefault: last, applied }: ModelsRecord,
  now: ModelName | undefined,
): string | null {
  const isNews = now && last && !isModel(now)(last) && !(applied && isModel(now)(applied))
  const adopted = now && (activeId === null || isNews) ? configs.find(isModel(now))?.id : undefined
  return adopted ?? activeId ?? configs[0]?.id ?? null
}
