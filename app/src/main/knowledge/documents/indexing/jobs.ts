/** What the main thread has the indexing thread do. Each job gets a thread, whose memory goes with it. */
import { once } from 'node:events'
import type { Worker } from 'node:worker_threads'
import type { KbFolderPreview } from '../../../../shared/knowledge/documents'
import { askWorker, startWorker } from '../../../../system/workers'
import type { Changes, Found, IndexOrder } from './building'
import type { Removal } from './removal'
import type { KbVectors, Layout } from './vectors'

export type Job =
  | { kind: 'preview'; root: string }
  | { kind: 'remove'; removals: Removal[] }
  | { kind: 'index'; cacheDir: string; order: IndexOrder; saving: Int32Array }

/** What a job has come to. It may leave out what lies before the end. */
const STAGES = ['started', 'there', 'changed', 'reading', 'changesRead', 'ended'] as const
export type Stage = (typeof STAGES)[number]
export type IndexNews = Stage | { changes: Changes } | { found: Found }

export const previewFolder = (root: string): Promise<KbFolderPreview> =>
  askWorker('kb-index', { kind: 'preview', root } satisfies Job)

export const removeCached = (removals: Removal[]): Promise<void> =>
  askWorker('kb-index', { kind: 'remove', removals } satisfies Job)

/** Who has the word on a save that waits: nobody yet, the thread that saves, or whoever has called it off. */
export const [WAITING, SAVING, CALLED_OFF] = [0, 1, 2]

/** Looks at a folder, and makes a new index where that is needed. */
export class IndexJob {
  /** Comes before the index. */
  changes: Changes | undefined
  /** Comes before the texts are saved. */
  readonly found: Promise<Found>
  /** With the reason why the texts aren't saved, if that was tried. */
  readonly ended: Promise<Error | undefined>
  private readonly _stages = STAGES.map(() => Promise.withResolvers<void>())
  private _stage = -1
  private readonly _saving = new Int32Array(new SharedArrayBuffer(4))

  constructor(cacheDir: string, order: IndexOrder) {
    const worker = startWorker('kb-index', { kind: 'index', cacheDir, order, saving: this._saving } satisfies Job)
    this.found = new Promise((resolve, reject) => {
      worker.on('message', (news: IndexNews) => {
        if (typeof news === 'string') return this._reach(news)
        if ('changes' in news) {
          this.changes = news.changes
          return this._reach('changesRead')
        }
        this._reach('ended')
        resolve(news.found)
      })
      worker.once('error', reject)
      worker.once('exit', () => reject(new Error('读取过程意外结束')))
    })
    this.ended = once(worker, 'exit').then(
      () => undefined,
      error => (this.has('ended') ? error : undefined),
    )
    void this.ended.then(() => this._reach('ended'))
  }

  has(stage: Stage): boolean {
    return this._stage >= STAGES.indexOf(stage)
  }

  reaches(stage: Stage): Promise<void> {
    return this._stages[STAGES.indexOf(stage)]!.promise
  }

  /** Ends a save that hasn't begun: another job will do it. */
  callOff(): void {
    Atomics.compareExchange(this._saving, 0, WAITING, CALLED_OFF)
    Atomics.notify(this._saving, 0)
  }

  private _reach(stage: Stage): void {
    this._stage = STAGES.indexOf(stage)
    for (const { resolve } of this._stages.slice(0, this._stage + 1)) resolve()
  }
}

export interface VectorOrder {
  cacheDir: string
  root: string
  model: string
  dim: number
  layout: Layout
  earlier: KbVectors | undefined
  /** Vectors that are paid for aren't made where they can't be kept. */
  mustStore: boolean
}

/** First what is known, then portions of rows to be made. */
export type VectorNews = { vectors: KbVectors } | { missing: number[] }

export interface Encoded {
  /** Those that are in the matrix now. */
  rows: number[]
  /** No more come of this portion, or of any. */
  end?: 'portion' | 'pass'
}

/** Each portion is answered by `Encoded`, one for each answer of the model. The thread ends when there is none left. */
export const startVectorKeeper = (order: VectorOrder): Worker => startWorker('kb-vectors', order)
