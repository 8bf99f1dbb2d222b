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
import { listOf } from '../../../shared/json'
import type { Common } from '../../../system/common'
import { ScopedRecord } from '../../../system/scoped-record'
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
  private readonly _stored: ScopedRecord<VideoModelList>
  private readonly _unfinishedFiles: UnfinishedFiles

  constructor(common: Common) {
    this._stored = new ScopedRecord(common, 'videomodels', {
      open: ({ configs, activeId }: Partial<VideoModelList>) => ({
        configs: listOf(configs),
        activeId: activeId ?? null,
      }),
      stored: record => record,
    })
    this._unfinishedFiles = new UnfinishedFiles(common)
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
    return this._stored.takeOverFromGuest()
  }

  /** Only no id at all means the active one: nobody's prompt goes to a vendor that they haven't chosen. */
  private _chosen(id: string | undefined): VideoModelConfig {
    const config = this.get(id || this._record.activeId)
    if (!config) throw new Error('请先选择/连接一个视频模型')
    return config
  }

  private get _record(): VideoModelList {
    return this._stored.value
  }

  private _change(record: VideoModelList): VideoModelsView {
    this._stored.save(record)
    return this.list()
  }
}
