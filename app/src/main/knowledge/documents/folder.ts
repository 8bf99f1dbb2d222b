/** A base's folder and the index of it that is in memory. One job at a time looks at it, or makes the index anew. */
import type { KbCacheInfo } from '../../../shared/knowledge/documents'
import type { Log } from '../../../system/common'
import { errorText, waitAtMost } from '../../../system/util'
import type { BuiltIndex, Changes, Found, IndexOrder } from './indexing/building'
import type { KbIndex } from './indexing/index-data'
import { IndexJob } from './indexing/jobs'
import { sizeOf } from './indexing/text-table'
import type { KbVectors } from './indexing/vectors'

/** A search looks at the folder before it answers, unless somebody has just looked. */
const FRESH_MS = 3000
/** A drive that doesn't answer holds nobody up for longer. Once it has answered, a large folder may take a while. */
const DRIVE_ANSWERS_MS = 1000
const FOLDER_IS_LISTED_MS = 10_000
/** A large base's new index takes longer. Until then what has changed answers beside the old one. */
const INDEX_IS_MADE_MS = 500
/** Then files are tried again that couldn't be opened. */
const RETRY_MS = 60_000

const GONE = '找不到知识库文件夹（可能已移动、改名或删除）'
const SILENT = '知识库文件夹所在的磁盘或网络位置暂时无法访问，按上次的索引检索'

interface FolderDeps {
  cacheDir: string
  model(): string
  vectors(): KbVectors | undefined
  /** What is known for a new index, before anybody sees that. */
  onVectors(vectors: KbVectors | undefined): void
  /** Nobody has asked for this index, so nobody else sees to what it still lacks. */
  onNewIndex(): void
  log: Log
}

interface Current {
  kind: IndexOrder['kind']
  job: IndexJob
  /** Nobody waits for it who has an index already. */
  isInBackground: boolean
  /** `index` is what has come of it. */
  isTaken: Promise<void>
}

export class KbFolder {
  index: KbIndex | undefined
  cache: KbCacheInfo = { hit: false, reused: 0, read: 0, ms: 0 }
  /** Why the index isn't what the folder holds. */
  error: string | null = null
  /** Files that couldn't be opened when the index was made. */
  unread: string[] = []
  /** Documents that lie there as well, of kinds that aren't indexed. */
  passedOver: string[] = []
  isOnServer = false
  private _listed: string | undefined
  private _lookedAt = 0
  private _readAt = 0
  private _current: Current | undefined
  private _last: IndexJob | undefined

  constructor(
    readonly root: string,
    private readonly _deps: FolderDeps,
  ) {}

  get isReading(): boolean {
    return this._current?.job.has('reading') ?? false
  }

  /** What `index` doesn't have yet. */
  get changes(): Changes | undefined {
    return this._current?.job.changes
  }

  /** Texts are read as far as the cache doesn't have them. */
  async look(): Promise<void> {
    if (this.root) await this._end(this._current ?? this._start('look'))
  }

  /** Reads anew what may have become readable, too. */
  async build(): Promise<void> {
    if (!this.root) return
    while (this._current?.kind === 'look') await this._current.isTaken
    await this._end(this._current ?? this._start('build'))
  }

  /** For a search, which answers from what is there, or as it was where the drive doesn't answer. */
  async refresh(): Promise<void> {
    const isFresh = this.index && Date.now() - this._lookedAt < FRESH_MS
    if (!this.root || (!this._current && isFresh)) return
    const isKnownSilent = this._current !== undefined && this.error === SILENT
    const current = this._current ?? this._start('look')
    if (this.index && (current.isInBackground || isKnownSilent)) return
    if (await this._answers(current.job)) await untilUsable(current)
    else this.error = SILENT
  }

  async close(): Promise<void> {
    this._last?.callOff()
    await this._last?.ended
  }

  /** Whether the drive tells in time what has changed. For a first index it is enough that it is there. */
  private async _answers(job: IndexJob): Promise<boolean> {
    await job.reaches('started')
    await waitAtMost(DRIVE_ANSWERS_MS, job.reaches('there'))
    if (!this.index) return job.has('there')
    if (job.has('there')) await waitAtMost(FOLDER_IS_LISTED_MS, job.reaches('changed'))
    return job.has('changed')
  }

  private async _end({ job, isTaken }: Current): Promise<void> {
    await isTaken
    await job.ended
  }

  private _start(kind: IndexOrder['kind'], isInBackground = false): Current {
    const { cacheDir, model, vectors } = this._deps
    const began = Date.now()
    const isTriedAgain = this.unread.length > 0 && began - this._readAt > RETRY_MS
    const before = this._last
    const job = new IndexJob(cacheDir, {
      root: this.root,
      model: model(),
      kind,
      listed: this._listed,
      triedAgain: isTriedAgain ? this.unread : [],
      vectors: vectors(),
      savesLater: kind === 'look' && this.index !== undefined,
    })
    const isTaken = job.found.then(
      found => {
        this._take(found, Date.now() - began)
        // What that one has read is among the texts that this one saves.
        if (typeof found !== 'string') before?.callOff()
        if (typeof found !== 'string' && (kind === 'look' || isInBackground)) this._deps.onNewIndex()
      },
      error => {
        this._current = undefined
        this.error = errorText(error)
        this._deps.log(`索引失败：${this.error}`)
      },
    )
    void job.ended.then(error => error && this._deps.log(`索引缓存未保存：${errorText(error)}`))
    const current = { kind, job, isInBackground, isTaken }
    this._last = job
    this._current = current
    return current
  }

  private _take(found: Found, ms: number): void {
    this._current = undefined
    this._lookedAt = Date.now()
    if (found === 'away') this.error = SILENT
    else if (found === 'gone') {
      this.error = GONE
      this.index = undefined
      this._listed = undefined
      this.unread = []
      this.passedOver = []
    } else if (found === 'unchanged') this.error = null
    else this._takeIndex(found, ms)
  }

  private _takeIndex(found: BuiltIndex, ms: number): void {
    const { index, listed, unread, reused, read, isSaved, isOutdated } = found
    this._deps.onVectors(found.vectors)
    this.error = found.isAway ? SILENT : null
    this.index = index
    this._listed = listed
    this.unread = unread
    this.passedOver = found.passedOver
    this.isOnServer = found.isOnServer
    this._readAt = this._lookedAt
    this.cache = { hit: isSaved, reused, read, ms: isSaved ? 0 : ms }
    const [chunks, files] = [sizeOf(index.texts), sizeOf(index.files)]
    this._deps.log(
      isSaved
        ? `索引已从缓存恢复：${chunks} 个文本块（${files} 个文件）`
        : `索引完成：${chunks} 个文本块 / ${files} 个文件（复用 ${reused} 个、重读 ${read} 个，用时 ${ms}ms）`,
    )
    // The older texts answer meanwhile.
    if (isOutdated) this._start('build', true)
  }
}

/** The changes are enough where the whole index takes long. */
async function untilUsable({ job, isTaken }: Current): Promise<void> {
  if (!job.changes) await waitAtMost(INDEX_IS_MADE_MS, isTaken)
  await job.reaches('changesRead')
  if (!job.changes) await isTaken
}
