/** Work that would hold the event loop runs in a thread: a file `NAME.worker.ts` anywhere in `main`, built by its name. */
import { type ResourceLimits, Worker } from 'node:worker_threads'
import { builtFile } from './folders'

export const startWorker = (name: string, workerData?: unknown, resourceLimits?: ResourceLimits): Worker =>
  new Worker(builtFile(`main/${name}.worker.js`), { workerData, resourceLimits })

/** For a worker that does one job: its first message, or what it has thrown. */
export function askWorker<Answer>(name: string, workerData: unknown, limits?: ResourceLimits): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const worker = startWorker(name, workerData, limits)
    worker.once('message', resolve)
    worker.once('error', reject)
    worker.once('exit', () => reject(new Error('读取过程意外结束')))
  })
}
