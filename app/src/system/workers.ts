/** Work that would hold the event loop runs in a thread: a file `NAME.worker.ts` anywhere in `main`, built by its name. */
import { type ResourceLimits, Worker } from 'node:worker_threads'
import { builtFile } from './folders'

export const WORKER_TIMEOUT = 'WORKER_TIMEOUT'

export const startWorker = (name: string, workerData?: unknown, resourceLimits?: ResourceLimits): Worker =>
  new Worker(builtFile(`main/${name}.worker.js`), { workerData, resourceLimits })

interface Limits extends ResourceLimits {
  timeoutMs?: number
}

/** For a worker that does one job: its first message, or what it has thrown. */
export function askWorker<Answer>(
  name: string,
  workerData: unknown,
  { timeoutMs, ...resources }: Limits = {},
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const worker = startWorker(name, workerData, resources)
    const end = () => {
      reject(Object.assign(new Error('读取时间过长，已停止'), { code: WORKER_TIMEOUT }))
      void worker.terminate()
    }
    const timer = timeoutMs ? setTimeout(end, timeoutMs).unref() : undefined
    worker.once('message', resolve)
    worker.once('error', reject)
    worker.once('exit', () => {
      clearTimeout(timer)
      reject(new Error('读取过程意外结束'))
    })
  })
}
