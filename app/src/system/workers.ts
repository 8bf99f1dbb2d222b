/** Work that would hold the event loop runs in a thread: a file `NAME.worker.ts` anywhere in `main`, built by its name. */
import { setTimeout as wait } from 'node:timers/promises'
import { type ResourceLimits, Worker } from 'node:worker_threads'
import { builtFile } from './folders'

export const WORKER_TIMEOUT = 'WORKER_TIMEOUT'
const LAST_WORK_MS = 3000

const running = new Set<Worker>()
let isLeaving = false

export function startWorker(name: string, workerData?: unknown, resourceLimits?: ResourceLimits): Worker {
  const worker = new Worker(builtFile(`main/${name}.worker.js`), { workerData, resourceLimits })
  running.add(worker)
  worker.once('exit', () => running.delete(worker))
  // Whoever has waited for a thread that is ended may begin the next one.
  if (isLeaving) void worker.terminate()
  return worker
}

/** Threads that wait for a server which hangs can't be ended, and a process that has some can't leave in good order. */
export async function leaveProcess(): Promise<never> {
  isLeaving = true
  for (const worker of running) void worker.terminate()
  const isBusy = () => running.size > 0 || process.getActiveResourcesInfo().some(name => name.startsWith('FSReq'))
  for (const end = Date.now() + LAST_WORK_MS; isBusy() && Date.now() < end; ) await wait(20)
  if (isBusy()) process.kill(process.pid, 'SIGKILL')
  process.exit(0)
}

export interface Limits extends ResourceLimits {
  timeoutMs?: number
  /** Ends the thread, and fails with its reason. */
  signal?: AbortSignal | undefined
}

/** For a worker that does one job: its first message, or what it has thrown. */
export function askWorker<Answer>(
  name: string,
  workerData: unknown,
  { timeoutMs, signal, ...resources }: Limits = {},
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted()
    const worker = startWorker(name, workerData, resources)
    const end = (reason: unknown) => {
      reject(reason)
      void worker.terminate()
    }
    const tooLong = () => end(Object.assign(new Error('读取时间过长，已停止'), { code: WORKER_TIMEOUT }))
    const timer = timeoutMs ? setTimeout(tooLong, timeoutMs).unref() : undefined
    const stop = () => end(signal?.reason)
    signal?.addEventListener('abort', stop, { once: true })
    worker.once('message', resolve)
    worker.once('error', reject)
    worker.once('exit', () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', stop)
      reject(new Error('读取过程意外结束'))
    })
  })
}
