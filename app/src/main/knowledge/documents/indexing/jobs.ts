/** What the main thread has the indexing thread do. Each job gets a thread, whose memory goes with it. */
import { once } from 'node:events'
import type { KbFolderPreview } from '../../../../shared/knowledge/documents'
import { askWorker, startWorker } from '../../../../system/workers'
import type { BuiltIndex, IndexOrder } from './building'
import type { KbVectors } from './index-data'

export type Job =
  | { kind: 'preview'; root: string }
  | { kind: 'index'; cacheDir: string; order: IndexOrder }
  | { kind: 'save vectors'; cacheDir: string; root: string; vectors: KbVectors }

/** Nothing where the index in memory is still the folder's. */
export type IndexNews = 'building' | BuiltIndex | undefined

export const previewFolder = (root: string): Promise<KbFolderPreview> =>
  askWorker('kb-index', { kind: 'preview', root } satisfies Job)

/** The index comes before its record is saved, which may have to wait for a lock. */
export function indexFolder(cacheDir: string, order: IndexOrder, onBuilding: () => void) {
  const worker = startWorker('kb-index', { kind: 'index', cacheDir, order } satisfies Job)
  const built = new Promise<BuiltIndex | undefined>((resolve, reject) => {
    worker.on('message', (news: IndexNews) => (news === 'building' ? onBuilding() : resolve(news)))
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error('读取过程意外结束')))
  })
  return { built, saved: once(worker, 'exit') }
}

/** Answers whether they are in the cache now. */
export const saveVectors = (cacheDir: string, root: string, vectors: KbVectors): Promise<boolean> =>
  askWorker('kb-index', { kind: 'save vectors', cacheDir, root, vectors } satisfies Job)
