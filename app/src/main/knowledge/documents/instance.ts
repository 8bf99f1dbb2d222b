/** One base in memory: its index, its vectors, and the one build and the one vector pass that may be under way. */
import type { KbCacheInfo, KbHit, KbStatus, KbVectorState } from '../../../shared/knowledge/documents'
import type { Log } from '../../../system/common'
import { namesIn } from '../../../system/lenient-files'
import { errorText } from '../../../system/util'
import type { KbConfig } from './configs'
import { DEFAULT_DIM, type EmbedClient } from './embedding'
import type { BuiltIndex } from './indexing/building'
import type { KbIndex, KbVectors } from './indexing/index-data'
import { indexFolder, saveVectors } from './indexing/jobs'
import { sizeOf } from './indexing/text-table'
import { chunkCountOf, searchIndex } from './search'
import { makeVectors } from './vector-pass'

const SERVICE_WAIT_MS = 180_000
const NO_SERVICE = '向量服务未就绪（需本机 Python 3.9+ 与 numpy/torch/sentence-transformers）'
const NO_HEADINGS = { sections: {}, totalSections: 0, minLevel: 0, topTitles: [] }

interface InstanceDeps {
  cacheDir: string
  embed: EmbedClient
  log: Log
  maxVectorChunks: number
  isVectorEnabled(): boolean
}

interface Build {
  indexed: Promise<void>
  /** With its record saved. */
  ended: Promise<void>
  /** A restore is none, until it finds that the cache won't do. */
  isBuilding: boolean
  isSaving: boolean
}

export class KbInstance {
  private _index: KbIndex | undefined
  private _cache: KbCacheInfo = { hit: false, reused: 0, read: 0, ms: 0 }
  private _lastError: string | null = null
  private _build: Build | undefined

  /** Those of an earlier index stay until a pass has taken from them what still holds. */
  private _vectors: KbVectors | undefined
  /** The ones that the cache is known to hold. */
  private _savedVectors: KbVectors | undefined
  private _vectorState: KbVectorState = 'idle'
  private _vectorError: string | null = null
  private _encoding: Pick<KbVectors, 'model' | 'dim'> | undefined
  private _encodedChunks = 0
  private _pass: Promise<void> | undefined

  constructor(
    /** May be replaced by one with the same folder. */
    public config: KbConfig,
    private readonly _deps: InstanceDeps,
  ) {}

  getConfig(): KbStatus {
    const { id, name, root, topK, parentExpand } = this.config
    const { embed, isVectorEnabled } = this._deps
    const state = isVectorEnabled() ? this._vectorState : 'off'
    const chunkCount = chunkCountOf(this._index)
    return {
      id,
      name,
      root,
      topK,
      parentExpand,
      indexedAt: this._index?.indexedAt ?? null,
      chunkCount,
      lastError: this._lastError,
      indexing: this._build?.isBuilding ?? false,
      cache: { ...this._cache },
      hierarchy: structuredClone(this._index?.sections.hierarchy ?? NO_HEADINGS),
      vector: {
        state,
        ready: state === 'ready',
        dim: this._encoding?.dim ?? 0,
        model: this._encoding?.model ?? embed.model,
        backend: embed.backend,
        error: this._vectorError,
        progress: { done: this._encodedChunks, total: chunkCount },
      },
    }
  }

  async restoreOrBuild(): Promise<void> {
    await this._restore()?.ended
  }

  async buildIndex(): Promise<void> {
    // One that is only saving has looked at the folder before whatever this call is about.
    if (this._build?.isSaving) await this._build.ended
    await this._joinBuild(false)?.ended
  }

  /** Doesn't wait for the record to be saved. A folder without chunks is looked at again. */
  async ensureIndexed(): Promise<void> {
    if (this._build) await this._build.indexed
    else if (chunkCountOf(this._index) === 0 && !(await this._isStillEmpty())) await this._restore()?.indexed
  }

  /** The default folder often is, and that is no reason to start a thread for every search. */
  private async _isStillEmpty(): Promise<boolean> {
    return this._index !== undefined && (await namesIn(this.config.root)).length === 0
  }

  private _restore() {
    const build = this._joinBuild(true)
    void build?.ended.then(() => this.ensureVectors())
    return build
  }

  private _joinBuild(isRestore: boolean) {
    const { root } = this.config
    if (this._build || !root) return this._build
    const { cacheDir, embed } = this._deps
    const began = Date.now()
    const order = { root, model: embed.wantedModel(), isRestore, fingerprint: this._index?.fingerprint }
    const { built, saved } = indexFolder(cacheDir, order, () => {
      this._build!.isBuilding = true
    })
    this._lastError = null
    const indexed = built.then(
      result => {
        this._build!.isSaving = true
        if (result) this._install(result, isRestore && result.cache.hit ? 0 : Date.now() - began)
      },
      error => {
        this._lastError = errorText(error)
        this._log(`索引失败：${this._lastError}`)
      },
    )
    const ended = Promise.allSettled([indexed, saved]).then(([, saving]) => {
      if (saving.status === 'rejected' && !this._lastError) this._log(`索引缓存未保存：${errorText(saving.reason)}`)
      this._build = undefined
    })
    this._build = { indexed, ended, isBuilding: !isRestore, isSaving: false }
    return this._build
  }

  private _install({ index, vectors, cache }: BuiltIndex, ms: number): void {
    const isReplaced = index.layout.stamp !== this._index?.layout.stamp
    this._index = index
    this._cache = { ...cache, ms }
    this._vectors = vectors ?? this._vectors
    this._savedVectors = cache.hit ? vectors : undefined
    if (isReplaced || !this._pass) this._encodedChunks = 0
    // A pass that is under way sees by itself what has changed.
    if (!this._pass && this._savedVectors) this._setReady(this._savedVectors)
    else if (!this._pass) this._vectorState = 'idle'
    const [chunks, files] = [chunkCountOf(index), sizeOf(index.files)]
    this._log(
      cache.hit
        ? `索引已从缓存恢复：${chunks} 个文本块（${files} 个文件）`
        : `索引完成：${chunks} 个文本块 / ${files} 个文件（复用 ${cache.reused} 个、重读 ${cache.read} 个，用时 ${ms}ms）`,
    )
  }

  /** Those of the present texts by the present model: another model's say nothing about a query. */
  private _usableVectors(): KbVectors | undefined {
    const vectors = this._vectors
    const fits = vectors?.layout.stamp === this._index?.layout.stamp
    return fits && vectors?.model === this._deps.embed.wantedModel() ? vectors : undefined
  }

  hasVectors(): boolean {
    return this._usableVectors() !== undefined
  }

  async searchWithVec(query: string, vector: Float32Array | undefined, count: number): Promise<KbHit[]> {
    if (!this._index) return []
    const vectors = this._usableVectors()
    const meaning = vector && vectors?.dim === vector.length ? { vector, matrix: vectors.matrix } : undefined
    return searchIndex(this._index, { ...this.config, query, count: Math.floor(count), meaning })
  }

  /** Starts a pass in the background, unless one is under way. */
  ensureVectors({ force = false } = {}): void {
    const { isVectorEnabled, maxVectorChunks } = this._deps
    if (this._pass || !isVectorEnabled()) return
    const chunks = chunkCountOf(this._index)
    const vectors = this._usableVectors()
    if (!this._index || chunks === 0) this._vectorState = 'idle'
    else if (vectors && !force && (vectors === this._savedVectors || this._vectorState === 'ready')) {
      this._setReady(vectors)
    } else if (chunks > maxVectorChunks) {
      this._setFailed(
        `切块数 ${chunks} 超过向量检索上限 ${maxVectorChunks}（建议缩小知识库目录范围，或调大「向量切块上限」）`,
      )
    } else this._pass = this._runPass(this._index)
  }

  private async _runPass(index: KbIndex): Promise<void> {
    const { embed } = this._deps
    const wantedModel = embed.wantedModel()
    const isWanted = () => this._index?.layout.stamp === index.layout.stamp && embed.wantedModel() === wantedModel
    this._vectorState = 'warming'
    this._vectorError = null
    const [outcome] = await Promise.allSettled([this._encodeAndSave(index, isWanted)])
    this._pass = undefined
    if (outcome.status === 'rejected' && isWanted()) {
      this._setFailed(errorText(outcome.reason))
      this._log(`向量不可用（自动退回关键词）：${this._vectorError}`)
    } else if (outcome.status === 'fulfilled' && outcome.value && isWanted()) {
      this._setReady(outcome.value)
      this._log(`向量已就绪：${chunkCountOf(index)} 块 × ${outcome.value.dim} 维`)
    } else {
      this._vectorState = 'idle'
      this.ensureVectors()
    }
  }

  private async _encodeAndSave(index: KbIndex, isWanted: () => boolean): Promise<KbVectors | undefined> {
    const { embed, cacheDir } = this._deps
    const service = await embed.warm({ waitMs: SERVICE_WAIT_MS })
    if (!service) throw new Error(embed.lastError ?? NO_SERVICE)
    const { model } = service
    const dim = service.dim || embed.dim || DEFAULT_DIM
    this._vectorState = 'building'
    this._encoding = { model, dim }
    const onProgress = (done: number) => {
      this._encodedChunks = done
    }
    const onPlanned = (reused: number) => {
      onProgress(reused)
      this._log(`向量：复用 ${reused} 块，需编码 ${chunkCountOf(index) - reused} 块（${model}，${dim} 维）`)
    }
    const earlier = this._vectors
    const vectors = await makeVectors({ index, model, dim, earlier, embed, isWanted, onPlanned, onProgress })
    // They go beside the record, which a build may still be writing.
    await this._build?.ended
    if (!vectors || !isWanted()) return undefined
    try {
      const isSaved = vectors === this._savedVectors || (await saveVectors(cacheDir, this.config.root, vectors))
      this._savedVectors = isSaved ? vectors : undefined
    } catch (error) {
      this._log(`向量缓存未保存：${errorText(error)}`)
    }
    return vectors
  }

  private _setReady(vectors: KbVectors): void {
    this._vectors = vectors
    this._encoding = { model: vectors.model, dim: vectors.dim }
    this._encodedChunks = chunkCountOf(this._index)
    this._vectorState = 'ready'
    this._vectorError = null
  }

  private _setFailed(reason: string): void {
    this._vectorState = 'failed'
    this._vectorError = reason
  }

  private _log(news: string): void {
    this._deps.log(`知识库「${this.config.name}」${news}`)
  }
}
