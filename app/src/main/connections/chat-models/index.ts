/**
 * Chat-model connections, and which of them is active. A standalone one is called by the platform itself. The others are
 * written into the agent backend, whose own models join the list; it calls them or, where it is ours, keeps them for us.
 *
 * `typed-connection.ts` tells which connection a form means, and which key is its own. `harness.ts` and `credentials.ts`
 * know the backend's side. Every direct call goes through `chat-request.ts`, which waits for a busy provider (`busy.ts`)
 * and leaves out what a model refuses (`refusals.ts`); `answer.ts` reads what comes back. What a failed one means is read
 * from the provider's words in `provider-words.ts`: `failure.ts` says whether to go on, to wait or to ask again, and
 * `hints.ts` and `error-messages.ts` tell the user. `connection-test.ts` makes a call for the dialog.
 *
 * The backend is told only what it hasn't heard yet, one thing at a time: whatever is told there may become its default
 * model, which must not be taken for a choice of the user's.
 *
 * A key goes to its own provider only: each has a credential to itself, and an address on another host wants its key
 * typed again.
 */

import { isDeepStrictEqual } from 'node:util'
import type { ModelConfig, ModelInput, ModelList, ModelTestResult } from '../../../shared/connections/chat-models'
import { MASKED_KEY } from '../../../shared/connections/providers'
import type { Common } from '../../../system/common'
import { freeName } from '../../../system/free-names'
import { type ScopedRecord, sharedRecord } from '../../../system/scoped-record'
import { errorText, put, uuid } from '../../../system/util'
import { type BackendClient, DshError } from '../backend/dsh-client'
import { testDirectly, testDiscovery, testRoutable } from './connection-test'
import { applyRequests, DEEPSEEK_PROVIDER } from './credentials'
import {
  configuredCredentials,
  defaultModel,
  isModel,
  type ModelGroup,
  type ModelName,
  missingInBackend,
  offeredModels,
  withKeyMarks,
  withOffered,
} from './harness'
import {
  type Connection,
  connectionOf,
  contextWindowOf,
  isSameAccount,
  isSameEndpoint,
  keyFor,
} from './typed-connection'

interface ModelsRecord extends ModelList {
  /** The backend's default model at the last sync. Only a new one takes the place of the active connection. */
  harnessDefault?: ModelName
  /** Models written into the backend since then. Where that has made one the default, nobody has chosen it there. */
  written?: ModelName[]
  /** The backend goes on offering models that the user has removed from the list. */
  removed?: ModelName[]
}

interface Dependencies extends Common {
  dsh: BackendClient
  getEdition(): string
}

export class ModelsService {
  private readonly _stored: ScopedRecord<ModelsRecord>
  private _exchange: Promise<unknown> = Promise.resolve()

  constructor(private readonly _deps: Dependencies) {
    this._stored = sharedRecord(_deps, 'models', {
      open: stored => ({ configs: [], activeId: null, ...stored }),
      stored: record => record,
    })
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
    const id = this.list().activeId ?? (this._isClient() && this._visible()[0]?.id)
    return id ? this.get(id) : null
  }

  async save(input: ModelInput): Promise<ModelList> {
    const connection = connectionOf(input)
    this._refuseUnusable(connection)
    const stored = input.id ? this._find(input.id) : this._record.configs.find(isSameAccount(connection))
    const saved = this._savedAs(input, connection, stored)
    const { id, standalone } = saved
    const { activeId } = this._record
    const isActive = activeId === null || activeId === id
    if (isActive && !standalone) await this._inTurn(() => this._write(saved))
    else saved.unsent = !standalone && !isDeepStrictEqual(applyRequests(saved), toldOf(stored))
    // The user may have chosen another one while the backend answered.
    this._save({ configs: put(this._record.configs, saved, this._find(id)), activeId: this._record.activeId ?? id })
    return this.list()
  }

  /**
   * The connection whose key stands against the typed one: a standalone one for the same model at the same address, or
   * one of the backend's, which has a single key for each provider.
   */
  otherKeyOf(input: ModelInput): Pick<ModelConfig, 'id' | 'name'> | null {
    const connection = connectionOf(input)
    const { apiKey, provider, standalone } = connection
    if (!apiKey || input.id) return null
    const other = this._visible().find(config =>
      standalone
        ? isSameEndpoint(connection)(config) && config.apiKey && config.apiKey !== apiKey
        : !config.standalone &&
          config.provider === provider &&
          (config.apiKey ? config.apiKey !== apiKey : config.keyConfigured),
    )
    return other ? { id: other.id, name: other.name } : null
  }

  async remove(id: string): Promise<ModelList> {
    const { standalone, provider, model } = this._require(id)
    const next = this._visible().find(config => config.id !== id)
    const wasActive = this._record.activeId === id
    const configs = this._record.configs.filter(config => config.id !== id)
    this._save({
      configs,
      ...(wasActive && { configs: withUnsent(configs, next?.id), activeId: next?.id ?? null }),
      ...(!standalone && { removed: [...(this._record.removed ?? []), { provider, model }] }),
    })
    if (wasActive && next && !this._isClient()) await this.apply(next.id)
    return this.list()
  }

  async setActive(id: string): Promise<ModelList> {
    this._require(id)
    this._save({ configs: withUnsent(this._record.configs, id), activeId: id })
    await this.apply(id)
    return this.list()
  }

  /** Makes the backend call this connection's model. */
  async apply(id: string): Promise<{ ok: true; skipped?: true }> {
    const config = this._require(id)
    if (config.standalone) return { ok: true, skipped: true }
    if (this._isClient()) throw new Error('当前为客户版软件：不支持「后台同步」模型')
    await this._inTurn(() => this._write(config))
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
    await this._inTurn(() => this._writeMissing())
    // This may take a minute, in which choices go on reaching the backend.
    const groups = await offeredModels(dsh)
    await this._inTurn(async () => {
      const [harnessDefault, held] = await Promise.all([
        defaultModel(dsh),
        configuredCredentials(dsh, withOffered(this._record, groups)),
      ])
      this._merge(groups, harnessDefault, held)
    })
    return this.list()
  }

  /** What the backend could call, for whoever wants to choose from that. */
  async availableModels() {
    try {
      const { groups = [], failures = [] } = await this._deps.dsh.rpc<{ groups?: ModelGroup[]; failures?: unknown[] }>(
        'llm.models',
      )
      const models = groups.flatMap(group =>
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

  private _refuseUnusable({ name, provider, model, standalone }: Connection): void {
    if (!name || !provider || !model) throw new Error('供应商、模型名称、配置名称不能为空')
    if (this._isClient() && !standalone) {
      throw new Error(
        '当前为客户版软件：仅支持「独立直连」大模型（接口地址与密钥直接保存在本机，由软件直连调用），不支持「后台同步」。',
      )
    }
  }

  private _savedAs(
    input: ModelInput,
    connection: Connection,
    stored: ModelConfig | undefined,
  ): ModelConfig & Required<Omit<ModelConfig, 'unsent'>> {
    const { name, standalone } = connection
    const isTaken = (other: string) =>
      this._record.configs.some(config => config.name === other && isModel(connection)(config))
    return {
      id: input.id || stored?.id || uuid(),
      ...connection,
      // Two accounts of one model are told apart by their names alone.
      name: stored || !standalone ? name : freeName(name, isTaken, ' '),
      apiKey: keyFor(connection, stored),
      contextWindow: contextWindowOf(input, stored),
      // Made standalone, a connection of the backend's becomes the user's own.
      fromHarness: !standalone && Boolean(stored?.fromHarness),
      keyConfigured: Boolean(stored?.keyConfigured),
      updatedAt: Date.now(),
    }
  }

  private _isClient(): boolean {
    return this._deps.getEdition() === 'client'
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

  /**
   * Writing into the backend may change its default model, and the key that was saved last must be the one that stays.
   * So whoever writes there, or looks at the default, waits for the others.
   */
  private _inTurn(work: () => Promise<void>): Promise<void> {
    const turn = this._exchange.then(work)
    this._exchange = turn.catch(() => {})
    return turn
  }

  /** Agents may use connections that were never active. */
  private async _writeMissing(): Promise<void> {
    if (this._record.configs.every(({ standalone, apiKey, unsent }) => standalone || !(apiKey || unsent))) return
    const held = await configuredCredentials(this._deps.dsh, this._record.configs)
    if (!held) return
    for (const config of missingInBackend(this._record, held)) {
      // One that the backend refuses is refused again when somebody uses it, and then with its reason.
      await this._write(config).catch(() => {})
    }
  }

  private async _write(config: ModelConfig): Promise<void> {
    const { provider, model } = config
    const others = this._record.written?.filter(written => !isModel(config)(written)) ?? []
    this._stored.load().value = { ...this._record, written: [...others, { provider, model }] }
    for (const [method, payload] of applyRequests(config)) await this._deps.dsh.rpc(method, payload)
    if (!config.unsent) return
    // What was saved meanwhile is another object, and still to be sent.
    this._save({ configs: this._record.configs.map(each => (each === config ? { ...each, unsent: false } : each)) })
  }

  /** Into the list as it is now: the user may have saved something while the backend answered. */
  private _merge(groups: ModelGroup[], harnessDefault: ModelName | undefined, held: Set<string> | undefined): void {
    const before = this._record
    const merged = withOffered(before, groups)
    const configs = held ? withKeyMarks(merged, held) : merged
    const activeId = activeAfterSync({ ...before, configs }, harnessDefault)
    const after = { ...before, configs, activeId, ...(harnessDefault && { harnessDefault, written: [] }) }
    if (!isDeepStrictEqual(after, before)) this._save(after)
  }

  private _save(changes: Partial<ModelsRecord>): void {
    this._stored.save({ ...this._record, ...changes })
  }

  private get _record(): ModelsRecord {
    return this._stored.value
  }
}

/** What the backend was told of a connection as it is stored; nothing when it wasn't. */
const toldOf = (stored: ModelConfig | undefined) =>
  stored && !stored.standalone && !stored.unsent ? applyRequests(stored) : undefined

/** Marks a connection that was chosen. While no backend runs, it can't be told. */
const withUnsent = (configs: readonly ModelConfig[], chosen: string | undefined): ModelConfig[] =>
  configs.map(config => (config.id === chosen ? { ...config, unsent: !config.standalone } : config))

/**
 * The backend's default becomes active where nothing is, and when somebody has changed it there. Otherwise a sync would
 * undo the choice that the user has just made here.
 */
function activeAfterSync(
  { configs, activeId, harnessDefault: last, written = [] }: ModelsRecord,
  now: ModelName | undefined,
): string | null {
  const isNews = now && last && ![last, ...written].some(isModel(now))
  const adopted = now && (activeId === null || isNews) ? configs.find(isModel(now))?.id : undefined
  return adopted ?? activeId ?? configs[0]?.id ?? null
}
