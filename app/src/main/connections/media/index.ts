/**
 * Connections to models that make pictures and videos. Every vendor works alike (create a task, ask after it, fetch the
 * result), so each is a template (`presets.ts`, read by `adapter.ts`). `generation.ts` and `download.ts` do one step at a
 * time, and whoever wants a result calls them in turn. Of a run nothing is kept here but what the bench has paid for.
 */

import {
  type AwaitedResult,
  awaitedIn,
  type KeptResult,
  TASK_GONE,
  type VideoModelConfig,
  type VideoModelInput,
  type VideoModelList,
  type VideoModelsView,
  type VideoSubmitInput,
  type VideoSubmitResult,
} from '../../../shared/connections/media'
import { MASKED_KEY } from '../../../shared/connections/providers'
import { listOf } from '../../../shared/json'
import type { Common } from '../../../system/common'
import { ScopedRecord } from '../../../system/scoped-record'
import { put, trimmed, uuid } from '../../../system/util'
import { AUTH_MODES, downloadHeaders, originOf } from './adapter'
import { download, writeResult } from './download'
import { submit } from './generation'
import { InlineResults, isInlineResult } from './inline-results'
import { KeptResults } from './kept-results'
import { referenceLimits, traitsOf } from './model-traits'
import { PRESETS, presetOfConfig } from './presets'
import { listRemoteModels, testConnection, wholeModelId } from './probes'
import { toConfig } from './records'
import { NO_SUCH_MODEL } from './refusals'
import { ARK_MODELS } from './suggested-models'
import { query } from './task-state'
import { UnfinishedFiles } from './unfinished-files'

export interface WantedFile {
  url?: string
  targetDir?: string
  modelConfigId?: string
  /** Whose result it is. */
  taskId?: string
}

export interface LocalFile {
  path: string
  name: string
  url: string
}

export class VideoModelsService {
  private readonly _stored: ScopedRecord<VideoModelList>
  private readonly _unfinishedFiles: UnfinishedFiles
  private readonly _inlineResults: InlineResults
  private readonly _keptResults: KeptResults
  private readonly _downloads = new Map<string, Promise<LocalFile>>()
  /** By order: what was submitted since the start. */
  private readonly _submissions = new Map<string, Promise<VideoSubmitResult>>()

  constructor(common: Common) {
    this._stored = new ScopedRecord(common, 'videomodels', {
      open: ({ configs, activeId }: Partial<VideoModelList>) => ({
        configs: listOf(configs),
        activeId: activeId ?? null,
      }),
      stored: record => record,
    })
    this._unfinishedFiles = new UnfinishedFiles(common)
    this._inlineResults = new InlineResults(common)
    this._keptResults = new KeptResults(common)
  }

  list(): VideoModelsView {
    const { configs, activeId } = this._record
    return structuredClone({
      configs: configs.map(config => {
        const { id: provider, label: providerLabel } = presetOfConfig(config)
        const apiKey = config.apiKey ? MASKED_KEY : ''
        const secretKey = config.secretKey ? MASKED_KEY : ''
        return { ...config, provider, providerLabel, apiKey, secretKey, takes: referenceLimits(config) }
      }),
      activeId,
      presets: ARK_MODELS,
      providers: PRESETS.map(({ testUrl, ...preset }) => ({
        ...preset,
        models: preset.models.map(model => ({ ...model, params: traitsOf(preset.id, model.id).params })),
      })),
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

  async submit({ order = uuid(), keepFor, ...input }: VideoSubmitInput): Promise<VideoSubmitResult> {
    const submission = this._submissions.get(order) ?? this._submit(this._chosen(input.modelConfigId), input)
    this._submissions.set(order, submission)
    const submitted = await submission
    if (keepFor !== undefined) this._keptResults.add({ awaited: awaitedIn(submitted), folder: keepFor })
    return submitted
  }

  /** For a new page, which has lost the answers to what is being submitted. Without its connection a result can't be had. */
  async keptResults(): Promise<KeptResult[]> {
    await Promise.allSettled(this._submissions.values())
    return this._keptResults.list.filter(({ awaited }) => this.get(awaited.modelConfigId))
  }

  forgetResult(awaited: AwaitedResult): void {
    this._keptResults.forget(awaited)
  }

  async query({ modelConfigId, taskId }: { modelConfigId?: string; taskId?: string }) {
    return this._withShortAddresses(await query(this._chosen(modelConfigId), trimmed(taskId)))
  }

  /** A new page joins the download that the one before it has begun, and may not have told of. */
  async downloadToLocal(wanted: WantedFile): Promise<LocalFile> {
    const { modelConfigId, taskId, targetDir } = wanted
    const address = trimmed(wanted.url)
    const result =
      taskId || isInlineResult(address) ? JSON.stringify([modelConfigId, taskId || address, targetDir]) : uuid()
    const download = this._downloads.get(result) ?? this._download(address, wanted)
    this._downloads.set(result, download)
    try {
      const file = await download
      if (isInlineResult(address)) this._inlineResults.remove(address)
      return file
    } catch (error) {
      this._downloads.delete(result)
      throw error
    }
  }

  /** A quit or a kill cuts every download, and none may leave its half in the user's folder. Never fails. */
  removeUnfinishedDownloads(): Promise<void> {
    return this._unfinishedFiles.removeAll()
  }

  /** Moves the guest's connections into a scope that has none. Answers whether it did. */
  mergeFromGuest(): boolean {
    return this._stored.takeOverFromGuest()
  }

  private async _download(address: string, { targetDir, modelConfigId }: WantedFile): Promise<LocalFile> {
    const inline = this._inlineResults.read(address)
    if (!inline && isInlineResult(address)) {
      throw Object.assign(new Error('这份结果已经取回过，请查看输出文件夹'), { code: TASK_GONE })
    }
    if (inline) {
      const file = await writeResult(inline.bytes, inline.type, trimmed(targetDir), this._unfinishedFiles)
      return { ...file, url: address }
    }
    const config = this.get(modelConfigId || this._record.activeId)
    // An agent that names no connection works with the active one, whose key then goes to its own vendor only.
    const isItsResult = config && (modelConfigId || originOf(config.baseURL) === originOf(address))
    return download(
      address,
      trimmed(targetDir),
      isItsResult ? downloadHeaders(config, address) : {},
      this._unfinishedFiles,
    )
  }

  private async _submit(config: VideoModelConfig, input: VideoSubmitInput): Promise<VideoSubmitResult> {
    const submission = submit(config, input).catch(async error => {
      const model = error.code === NO_SUCH_MODEL && (await wholeModelId(config))
      if (!model) throw error
      return submit({ ...config, model }, input)
    })
    return this._withShortAddresses(await submission)
  }

  private async _withShortAddresses<Answer extends object>(answer: Answer): Promise<Answer> {
    const short = async (member: 'imageUrl' | 'videoUrl') => {
      const address = (answer as Record<string, unknown>)[member]
      return typeof address === 'string' && { [member]: await this._inlineResults.shortAddress(address) }
    }
    return { ...answer, ...(await short('imageUrl')), ...(await short('videoUrl')) }
  }

  /** Only no id at all means the active one: nobody's prompt goes to a vendor that they haven't chosen. */
  private _chosen(id: string | undefined): VideoModelConfig {
    const config = this.get(id || this._record.activeId)
    // Without its connection nobody can ask after a task either.
    if (!config) throw Object.assign(new Error('请先选择/连接一个视频模型'), { code: TASK_GONE })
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
