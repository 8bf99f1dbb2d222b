/** The indexing thread. A failure ends it, and so reaches the one who asked. */
import { parentPort, workerData } from 'node:worker_threads'
import { buildIndex } from './building'
import { KbIndexStore } from './cache'
import { CALLED_OFF, type IndexNews, type Job, SAVING, WAITING } from './jobs'
import { removeTexts } from './removal'
import { isThere, previewOf } from './scanning'

/** People save a document again and again while they write. Their searches don't wait for this. */
const PAUSE_MS = 10_000

async function work(job: Job): Promise<void> {
  if (job.kind === 'preview') return answer(previewOf(job.root))
  if (job.kind === 'remove') return answer(job.removals.forEach(removeTexts))
  const { cacheDir, order, saving } = job
  const tell = (news: IndexNews) => answer(news)
  tell('started')
  if (isThere(order.root)) tell('there')
  const { found, save } = await buildIndex(new KbIndexStore(cacheDir), order, tell)
  tell({ found })
  if (!save) return
  if (order.savesLater) Atomics.wait(saving, 0, WAITING, PAUSE_MS)
  if (Atomics.compareExchange(saving, 0, WAITING, SAVING) !== CALLED_OFF) await save()
}

const answer = (value: unknown) => parentPort?.postMessage(value, [...new Set(buffersIn(value))])

/** These are handed over, not copied. */
function buffersIn(value: unknown): ArrayBuffer[] {
  if (ArrayBuffer.isView(value)) return value.buffer instanceof ArrayBuffer ? [value.buffer] : []
  return value && typeof value === 'object' ? Object.values(value).flatMap(buffersIn) : []
}

void work(workerData)
