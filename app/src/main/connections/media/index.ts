/**
 * Connections to models that make pictures and videos. Every vendor works alike (create a task, ask after it, fetch the
 * result), so each is a template (`presets.ts`, read by `adapter.ts`). `generation.ts` and `download.ts` do one step at a
 * time; whoever wants a result calls them in turn, and nothing of a run is kept here.
 */

import type {
  VideoModelConfig,
  VideoModelInput,
  VideoModelList,
  VideoModelsView,
  VideoSubmitInput,
} from '../../../shared/connections/media'
import { MASKED_KEY } from '../../../shared/connections/providers'
import { type Common, GUEST_SCOPE } from '../../../system/common'
import { put, trimmed } from '../../../system/util'
import { AUTH_MODES, downloadHeaders } from './adapter'
import { download } from './download'
import { originOf, query, submit } from './generation'
import { PRESETS, presetOfConfig } from './presets'
import { listRemoteModels, testConnection } from './probes'
import { toConfig } from './records'
import { ARK_MODELS } from './suggested-models'
import { UnfinishedFiles } from './unfinished-files'

export class VideoModelsService {
  private _loaded: { scope: string; record: VideoModelList } | undefined
  private readonly _unfinishedFiles: UnfinishedFiles

  constructor(private readonly _deps: Common) {
    this._unfinishedFiles = new UnfinishedFiles(_deps)
  }

  list(): VideoModelsView {
    const { configs, activeId } = this._record
    return structuredClone({
      configs: configs.map(config => {
        const { id: provider, label: providerLabel } = presetOfConfig(config)
        const apiKey = config.apiKey ? MASKED_KEY : ''
        const secretKey = config.secretKey ? MASKED_KEY : ''
        return { ...config, provider, providerLabel, apiKey, secretKey }
      }),
      activeId,
      presets: ARK_MODELS,
      providers: PRESETS.map(({ testUrl, ...preset }) => preset),
      authModes: AUTH_MODES.map(({ id, label }) => ({ id, label })),
    })
  }

  get(id: string | null | undefined): VideoModelConfig | null {
    return this._record.configs.find(config => config.id === id) ?? null
  }

  save(input: VideoModelInput): VideoModelsView {
    const { configs, activeId } = this._record
    const previous = this.get(input.id) ?? undefined
    const config = toConfig(input, previous)
    return this._change({ configs: put(configs, config, previous), activeId: activeId || config.id })
  }

  remove(id: string): VideoModelsView {
    const { activeId } = this._record
    const configs = this._record.configs.filter(config => config.id !== id)
    return this._change({ configs, activeId: activeId === id ? (configs[0]?.id ?? null) : activeId })
  }

  setActive(id = ''): VideoModelsView {
    if (id && !this.get(id)) throw new Error('该视频模型不存在')
    return this._change({ ...this._record, activeId: id || null })
  }

  test(input: VideoModelInput) {
    return testConnection(input)
  }

  listRemoteModels(input: VideoModelInput) {
    return listRemoteModels(input)
  }

  async submit(input: VideoSubmitInput) {
    return submit(this._chosen(input.modelConfigId), input)
  }

  async query({ modelConfigId, taskId }: { modelConfigId?: string; taskId?: string }) {
    return query(this._chosen(modelConfigId), trimmed(taskId))
  }

  async downloadToLocal({
    url,
    targetDir,
    modelConfigId,
  }: {
    url?: string
    targetDir?: string
    modelConfigId?: string
  }) {
    const address = trimmed(url)
    const config = this.get(modelConfigId || this._record.activeId)
    // An agent that names no connection works with the active one, whose key then goes to its own vendor only.
    const isItsResult = config && (modelConfigId || originOf(config.baseURL) === originOf(address))
    return download(address, trimmed(targetDir), isItsResult ? downloadHeaders(config) : {}, this._unfinishedFiles)
  }

  /** A quit or a kill cuts every download, and none may leave its half in the user's folder. Never fails. */
  removeUnfinishedDownloads(): Promise<void> {
    return this._unfinishedFiles.removeAll()
  }

  /** Moves the guest's connections into a scope that has none. Answers whether it did. */
  mergeFromGuest(): boolean {
    if (this._deps.getScope() === GUEST_SCOPE || this._record.configs.length > 0) return false
    const guest = this._read(GUEST_SCOPE)
    if (guest.configs.length === 0) return false
    this._change(guest)
    this._write(GUEST_SCOPE, { configs: [], activeId: null })
    return true
  }

  /** Only no id at all means the active one: nobody's prompt goes to a vendor that they haven't chosen. */
  private _chosen(id: string | undefined): VideoModelConfig {
    const config = this.get(id || this._record.activeId)
    if (!config) throw new Error('请先选择/连接一个视频模型')
    return config
  }

  private get _record(): VideoModelList {
    const scope = this._deps.getScope()
    if (this._loaded?.scope !== scope) this._loaded = { scope, record: this._read(scope) }
    return this._loaded.record
  }

  private _change(record: VideoModelList): VideoModelsView {
    const scope = this._deps.getScope()
    this._write(scope, record)
    this._loaded = { scope, record }
    return this.list()
  }

  private _read(scope: string): VideoModelList {
    const { storeRead, secretProtector } = this._deps
    const { configs, activeId } = storeRead<Partial<VideoModelList>>(secretProtector(), `videomodels:${scope}`, {})
    return { configs: Array.isArray(configs) ? configs : [], activeId: activeId ?? null }
  }

  private _write(scope: string, record: VideoModelList): void {
    this._deps.storeWrite(this._deps.secretProtector(), `videomodels:${scope}`, record)
  }
}
