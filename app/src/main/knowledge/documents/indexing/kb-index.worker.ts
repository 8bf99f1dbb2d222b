/** The indexing thread. A failure ends it, and so reaches the one who asked. */
import { parentPort, workerData } from 'node:worker_threads'
import { buildIndex } from './building'
import { KbIndexStore } from './cache'
import type { IndexNews, Job } from './jobs'
import { previewOf } from './scanning'

async function work(job: Job): Promise<void> {
  if (job.kind === 'preview') return answer(previewOf(job.root))
  const store = new KbIndexStore(job.cacheDir)
  if (job.kind === 'save vectors') return answer(await store.saveVectors(job.root, job.vectors))
  const { built, unsaved } = await buildIndex(store, job.order, () => answer('building' satisfies IndexNews))
  answer(built)
  if (unsaved) await store.save(unsaved)
}

const answer = (value: unknown) => parentPort?.postMessage(value, buffersIn(value))

/** These are handed over, not copied. */
function buffersIn(value: unknown): ArrayBuffer[] {
  if (ArrayBuffer.isView(value)) return value.buffer instanceof ArrayBuffer ? [value.buffer] : []
  return value && typeof value === 'object' ? Object.values(value).flatMap(buffersIn) : []
}

void work(workerData)
