/** One base in memory: its folder with the index of it (`folder.ts`), and its vectors (`base-vectors.ts`). */
import { join } from 'node:path'
import type { KbStatus } from '../../../shared/knowledge/documents'
import type { Log } from '../../../system/common'
import { BaseVectors } from './base-vectors'
import type { KbConfig } from './configs'
import type { EmbedClient } from './embedding'
import { KbFolder } from './folder'
import { chunkCountOf, type SearchedBase } from './search'

/**
 * Stands in for the headings while there is no index. It is one object for all instances, so
 * `getConfig` clones it before handing it out.
 */
const NO_HEADINGS = { sections: {}, totalSections: 0, minLevel: 0, topTitles: [] }
/**
 * A note gives the full count but at most this many names: five files show as 5, three names and
 * "…".
 */
const FILES_NAMED = 3

interface InstanceDeps {
  cacheDir: string
  isCacheShared: boolean
  embed: EmbedClient
  log: Log
  maxVectorChunks: number
  isVectorEnabled(): boolean
}

export class KbInstance {
  readonly vectors: BaseVectors
  private readonly _folder: KbFolder

  constructor(
    /** May be replaced by one with the same folder. */
    public config: KbConfig,
    private readonly _deps: InstanceDeps,
  ) {
    const deps = _deps
    const { root } = config
    // Reads the name at each call, so news after a change of `config` carries the new name.
    const log = (news: string) => deps.log(`知识库「${this.config.name}」${news}`)
    // Vectors and folder need each other, so both get functions instead of values. `index` reads
    // `_folder`, which the next statement sets, so it must not be called before then.
    this.vectors = new BaseVectors({ ...deps, root, index: () => this._folder.index, log })
    this._folder = new KbFolder(root, {
      cacheDir: deps.cacheDir,
      model: () => deps.embed.wantedModel(),
      vectors: () => this.vectors.held,
      onVectors: vectors => this.vectors.install(vectors),
      onNewIndex: () => this.vectors.ensure(),
      log,
    })
  }

  /**
   * Puts the status together afresh from folder and vectors at each call. Without an index,
   * `indexedAt` is null and the hierarchy is empty. Cache and hierarchy are copied, so a caller
   * can't change the state held here.
   */
  getConfig(): KbStatus {
    const { id, name, root, topK, parentExpand, closedTo } = this.config
    const { index, error, cache, isReading, isOnServer } = this._folder
    return {
      id,
      name,
      root,
      topK,
      parentExpand,
      closedTo,
      indexedAt: index?.indexedAt ?? null,
      chunkCount: chunkCountOf(index),
      lastError: error,
      notes: this._notes(),
      indexing: isReading,
      isShared: isOnServer && this._deps.isCacheShared,
      cache: { ...cache },
      hierarchy: structuredClone(index?.sections.hierarchy ?? NO_HEADINGS),
      vector: this.vectors.status(),
    }
  }

  /**
   * The vectors come second because they belong to the index that `look` has to bring in first.
   */
  async restoreOrBuild(): Promise<void> {
    await this._folder.look()
    this.vectors.ensure()
  }

  async buildIndex(): Promise<void> {
    await this._folder.build()
  }

  /** Waits for no drive that doesn't answer. */
  refresh(): Promise<void> {
    return this._folder.refresh()
  }

  /** What a search has to go by. */
  async searched(): Promise<SearchedBase[]> {
    // Gives nothing without an index, otherwise one entry or two. While there are changes, the
    // whole index comes with the set of its outdated files, as full paths, and the index of the
    // changes follows as an entry of its own, without vectors.
    await this.refresh()
    const { index, changes } = this._folder
    if (!index) return []
    const { root, parentExpand, topK } = this.config
    const base = { root, isReachable: this._folder.error === null, parentExpand, count: topK }
    // Without changes this is `new Set(undefined)`, an empty set.
    const outdated = new Set(changes?.outdated.map(file => join(root, file)))
    const whole = { ...base, index, outdated, vectors: this.vectors.usable() }
    return changes ? [whole, { ...base, index: changes.index }] : [whole]
  }

  /** Why an answer may lack what the user expects of this base. */
  get problem(): string | null {
    return this._folder.error
  }

  get passedOver(): string[] {
    return this._folder.passedOver
  }

  /** Writes nothing more into the cache once this has ended. */
  async close(): Promise<void> {
    await Promise.all([this._folder.close(), this.vectors.close()])
  }

  /**
   * Pairs each list of files with its wording. A list that is undefined counts as empty, and an
   * empty one gives an empty array, which `flatMap` drops, so only notes that apply remain.
   */
  private _notes(): string[] {
    const { index, unread, passedOver } = this._folder
    const named = (files: string[]) => files.slice(0, FILES_NAMED).join('、') + (files.length > FILES_NAMED ? '…' : '')
    const notes: [string[] | undefined, string][] = [
      [unread, ' 个文件暂时无法读取，稍后会自动重试：'],
      [index?.cutOff, ' 个文件过大，只索引了开头 4 MB：'],
      [index?.unreadable, ' 个文件内容过大或过于复杂，无法读取：'],
      [index?.wordless, ' 个 Word 文件没有可检索的文字（可能已损坏、已加密或只有图片）：'],
      [passedOver, ' 个文件的格式不能检索，可另存为 .docx 或 .csv：'],
    ]
    return notes.flatMap(([files = [], what]) => (files.length > 0 ? `${files.length}${what}${named(files)}` : []))
  }
}
