/**
 * Document knowledge bases: folders that every task can draw on, by keywords at once and by meaning as soon as their
 * vectors are ready.
 *
 * `KbService` keeps the scope's list (`configs.ts`), and `questions.ts` searches the chosen bases as if they were one
 * (`search.ts`). Each of them is an `instance.ts`: a folder whose index is kept up with it (`folder.ts`), and vectors
 * (`base-vectors.ts`), which `vector-pass.ts` makes over the client in `embedding/`.
 *
 * Threads read folders and cache (`indexing/`) and hand the index over as a few typed arrays; the main thread only
 * searches them. The cache, which several machines may share, has two kinds of files:
 *
 * - Texts (`texts-file.ts`): what a reader made of each document, its headings, and where it was cut. All else that is
 *   known of a piece is worked out anew at each start. A document that is read again with the same text keeps its cuts,
 *   because its vectors may have been paid for.
 * - Vectors (`vectors-file.ts`): each names the text that it was made from, so it belongs to that text wherever it
 *   stands. They are only added, under a lock, so nobody pays for what a colleague has.
 *
 * Files of earlier versions are read (`old-record.ts`) and never written. The local embedding service
 * (`app/extra-resources/torlin`) is the one program that outlives the application on purpose: its model is slow to
 * load, and it ends after an idle hour.
 */

import { isAbsolute, relative } from 'node:path'
import {
  type KbAnswer,
  type KbClosedTo,
  type KbFolderPreview,
  type KbHit,
  type KbInput,
  type KbStatus,
  type KnowledgeBaseOverview,
  MAX_VECTOR_CHUNKS,
} from '../../../shared/knowledge/documents'
import type { Common, Log } from '../../../system/common'
import { ScopedRecord } from '../../../system/scoped-record'
import { requireAnswer } from '../../../system/silent-disks'
import { asText, errorText, put, tryEnsureDir, waitAtMost } from '../../../system/util'
import {
  configOf,
  defaultConfig,
  defaultRoot,
  isFilled,
  isSameFolder,
  type KbConfig,
  type KbRecord,
  recordOf,
  requireFolder,
} from './configs'
import type { EmbedClient } from './embedding'
import { previewFolder, removeCached } from './indexing/jobs'
import { KbInstance } from './instance'
import { KbQuestions } from './questions'

/** Neither a provider nor a drive that doesn't answer holds up whoever deletes a base. */
const REMOVAL_MS = 3000

export interface KbDeps extends Common {
  cacheDir: string
  /** Where it lies unless the user has chosen another folder, which several machines may share. */
  ownCacheDir?: string
  remoteSearchUrl?: string
  maxVectorChunks?: number
  defaultRoot?: string
  embed: EmbedClient
  log: Log
}

export class KbService {
  readonly embed: EmbedClient
  private readonly _stored: ScopedRecord<KbRecord>
  private readonly _instances = new Map<string, KbInstance>()
  private readonly _questions: KbQuestions

  constructor(private readonly _deps: KbDeps) {
    const { embed, log, remoteSearchUrl } = _deps
    this.embed = embed
    this._questions = new KbQuestions({
      embed,
      log,
      remoteSearchUrl,
      isVectorEnabled: () => this._record.vectorEnabled,
      instance: kb => this._instance(kb),
    })
    this._stored = new ScopedRecord(_deps, 'kb', {
      open: recordOf,
      stored: record => record,
      // The default bases of two scopes have the same id.
      leaving: () => this._instances.clear(),
      opened: () => this._instances.clear(),
    })
  }

  getConfig(): KnowledgeBaseOverview {
    const { kbs, vectorEnabled } = this._record
    return { kbs: kbs.map(kb => this._instance(kb).getConfig()), vectorEnabled, defaultRoot: this._defaultRoot() }
  }

  /** The same, after a look at the folders. */
  async look(): Promise<KnowledgeBaseOverview> {
    await Promise.all(this._record.kbs.map(kb => this._instance(kb).refresh()))
    return this.getConfig()
  }

  rootsFor(ids: string[]): Pick<KbConfig, 'id' | 'name' | 'root'>[] {
    return this._chosen(ids).map(({ id, name, root }) => ({ id, name, root }))
  }

  /** Whether not even the agents that are bound to it may search it. */
  isClosed(id: string): boolean {
    return this._record.kbs.some(kb => kb.id === id && kb.closedTo === 'everybody')
  }

  /** Null opens it. */
  close(id: string, closedTo: KbClosedTo | null): KnowledgeBaseOverview {
    const old = this._require(id)
    const kb = configOf({ ...old, closedTo: closedTo ?? undefined })
    this._save({ kbs: put(this._record.kbs, kb, old) })
    this._instance(kb).config = kb
    return this.getConfig()
  }

  async previewRoot(path: string): Promise<KbFolderPreview> {
    if (!isFilled(path)) throw new Error('知识库路径不能为空')
    return previewFolder(await requireFolder(path, '目录不存在（请核对路径是否拼写正确、是否漏了字符）'))
  }

  async create({ name, root: path, topK, parentExpand }: Partial<KbInput>): Promise<KnowledgeBaseOverview> {
    if (!asText(name).trim()) throw new Error('请填写知识库名称')
    if (!isFilled(path)) throw new Error('请选择知识库目录')
    const root = await requireFolder(path)
    const { kbs } = this._record
    if (kbs.some(other => isSameFolder(other.root, root))) throw new Error('该目录已作为知识库存在，请勿重复创建')
    const kb = configOf({ name, root, topK, parentExpand })
    this._save({ kbs: [...kbs, kb] })
    return this._buildAndAnswer(kb)
  }

  async update(id: string, patch: Partial<KbInput>): Promise<KnowledgeBaseOverview> {
    this._require(id)
    const folder = isFilled(patch.root) ? await requireFolder(patch.root) : undefined
    const old = this._require(id)
    const { kbs } = this._record
    const isMoved = folder !== undefined && !isSameFolder(folder, old.root)
    if (isMoved && kbs.some(other => isSameFolder(other.root, folder))) throw new Error('该目录已作为其它知识库存在')
    const kb = configOf({
      ...old,
      name: isFilled(patch.name) ? patch.name : old.name,
      root: isMoved ? folder : old.root,
      topK: patch.topK ?? old.topK,
      parentExpand: patch.parentExpand ?? old.parentExpand,
    })
    this._save({ kbs: put(kbs, kb, old) })
    if (isMoved) this._instances.delete(kb.id)
    this._instance(kb).config = kb
    return this._buildAndAnswer(kb)
  }

  async remove(id: string): Promise<KnowledgeBaseOverview> {
    await this._drop([this._require(id)])
    return this.getConfig()
  }

  /** Back to the default base alone. No document is touched. */
  async reset(): Promise<KnowledgeBaseOverview> {
    await this._drop(this._record.kbs)
    const [kb] = this._record.kbs
    return kb ? this._buildAndAnswer(kb) : this.getConfig()
  }

  async rebuild(id: string): Promise<KbStatus> {
    await requireAnswer(this._require(id).root)
    const instance = this._instance(this._require(id))
    await instance.buildIndex()
    return instance.getConfig()
  }

  async rebuildAll(id: string): Promise<KbStatus> {
    await this.rebuild(id)
    const instance = this._instance(this._require(id))
    instance.vectors.ensure({ force: true })
    return instance.getConfig()
  }

  async warm(id?: string): Promise<KbStatus | KnowledgeBaseOverview> {
    if (!id) {
      this._ensureAllVectors()
      return this.getConfig()
    }
    const instance = this._instance(this._require(id))
    await instance.restoreOrBuild()
    return instance.getConfig()
  }

  setVectorEnabled(enabled: boolean): KnowledgeBaseOverview {
    this._save({ vectorEnabled: Boolean(enabled) })
    this._ensureAllVectors()
    return this.getConfig()
  }

  async restoreOrBuild(): Promise<void> {
    await Promise.allSettled(this._record.kbs.map(kb => this._instance(kb).restoreOrBuild()))
  }

  warmInBackground(): void {
    if (!this._record.vectorEnabled) return
    void this.embed.warm()
    this._ensureAllVectors()
  }

  /** Without a count each base gives as many hits as it is set to. */
  async searchMany(query: string, ids: string[], count?: number): Promise<KbHit[]> {
    return (await this._ask(query, ids, { count })).hits
  }

  /**
   * For a model that is to answer, with what it and the user should know about what was found. `before` is what the user
   * has asked before this, the last first.
   */
  search(query: string, ids: string[], count?: number, before: readonly string[] = []): Promise<KbAnswer> {
    return this._ask(query, ids, { count, before, isForAnswer: true })
  }

  private _ask(query: string, ids: string[], asked: Parameters<KbQuestions['ask']>[2]): Promise<KbAnswer> {
    return this._questions.ask(query ? this._chosen(ids) : [], String(query), asked)
  }

  async searchPreviewMany(query: string, ids: string[], count?: number): Promise<KbHit[]> {
    const chosen = this._chosen(ids)
    return (await this.searchMany(query, ids, count)).map(hit => {
      const root = chosen.find(({ id }) => id === hit.kbId)?.root
      return root && isAbsolute(hit.file) ? { ...hit, file: relative(root, hit.file) } : hit
    })
  }

  private async _buildAndAnswer(kb: KbConfig): Promise<KnowledgeBaseOverview> {
    const instance = this._instance(kb)
    await instance.buildIndex()
    instance.vectors.ensure()
    return this.getConfig()
  }

  private _ensureAllVectors(): void {
    for (const kb of this._record.kbs) this._instance(kb).vectors.ensure()
  }

  private async _drop(dropped: KbConfig[]): Promise<void> {
    const kbs = this._record.kbs.filter(kb => !dropped.includes(kb))
    this._save({ kbs: kbs.length > 0 ? kbs : [this._newDefault()] })
    const ended = Promise.all(dropped.map(({ id }) => this._instances.get(id)?.close()))
    for (const { id } of dropped) this._instances.delete(id)
    const remove = () => this._removeCached(dropped.map(({ root }) => root))
    await waitAtMost(REMOVAL_MS, ended)
    await waitAtMost(REMOVAL_MS, remove())
    // A slow provider's vectors may still have come after that.
    void ended.then(remove)
  }

  private async _removeCached(dropped: string[]): Promise<void> {
    const { cacheDir, ownCacheDir = cacheDir, log } = this._deps
    const kept = this._record.kbs.map(({ root }) => root)
    const folders = new Set([ownCacheDir, cacheDir, ...this._record.cacheDirs])
    const removals = [...folders].map(folder => ({ cacheDir: folder, isOwn: folder === ownCacheDir, dropped, kept }))
    await removeCached(removals).catch(error => log(`知识库缓存未能全部删除：${errorText(error)}`))
  }

  private _chosen(ids: string[]): KbConfig[] {
    const wanted = Array.isArray(ids) ? ids.map(String) : []
    return this._record.kbs.filter(({ id }) => wanted.includes(id))
  }

  private _require(id: string): KbConfig {
    const [kb] = this._chosen([id])
    if (!kb) throw new Error('该知识库不存在')
    return kb
  }

  private _instance(kb: KbConfig): KbInstance {
    const { cacheDir, ownCacheDir = cacheDir, embed, log } = this._deps
    const maxVectorChunks = this._deps.maxVectorChunks || MAX_VECTOR_CHUNKS
    const isVectorEnabled = () => this._record.vectorEnabled
    this._noteCacheFolder()
    const instance =
      this._instances.get(kb.id) ??
      new KbInstance(kb, {
        cacheDir,
        isCacheShared: cacheDir !== ownCacheDir,
        embed,
        log,
        maxVectorChunks,
        isVectorEnabled,
      })
    this._instances.set(kb.id, instance)
    return instance
  }

  /** It always has a base, so that no model is left to invent a folder. */
  private get _record(): KbRecord {
    const record = this._stored.value
    if (record.kbs.length > 0) return record
    const filled = { ...record, kbs: [this._newDefault()] }
    this._stored.saveLater(filled).catch(error => this._deps.log(`默认知识库未保存：${errorText(error)}`))
    return filled
  }

  private _save(change: Partial<KbRecord>): void {
    this._stored.save({ ...this._record, ...change })
  }

  /** Before anything is written there: whoever deletes a base later must find it, whatever folder is chosen then. */
  private _noteCacheFolder(): void {
    const { cacheDir, ownCacheDir = cacheDir, log } = this._deps
    const { cacheDirs } = this._record
    if (cacheDir === ownCacheDir || cacheDirs.includes(cacheDir)) return
    this._stored
      .saveLater({ ...this._record, cacheDirs: [...cacheDirs, cacheDir] })
      .catch(error => log(`知识库缓存文件夹未记下：${errorText(error)}`))
  }

  private _defaultRoot(): string {
    return this._deps.defaultRoot ?? defaultRoot()
  }

  private _newDefault(): KbConfig {
    const root = tryEnsureDir(this._defaultRoot())
    this._deps.log(`已创建软件默认本地知识库目录：${root}`)
    return defaultConfig(root)
  }
}
