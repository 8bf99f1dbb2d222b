/** What the groups that measure inside this process share. */

import { EventEmitter, once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import { quitSteps, runQuitSteps } from '../../src/main/application/quit'
import type { StartTaskParams } from '../../src/shared/tasks'
import { bareServices } from '../support/bare-services'
import { median } from './figures'

/** In milliseconds. */
export async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

export async function medianTime(runs: number, work: () => unknown): Promise<number> {
  const times: number[] = []
  while (times.length < runs) times.push(await timeOf(work))
  return median(times)
}

/** In turns, so that a busy moment of the machine meets both. */
export async function compared(rounds: number, ours: () => unknown, bare: () => unknown): Promise<[number, number]> {
  const times: Record<'ours' | 'bare', number[]> = { ours: [], bare: [] }
  for (let round = 0; round < rounds; round++) {
    times.ours.push(await timeOf(ours))
    times.bare.push(await timeOf(bare))
  }
  return [median(times.ours), median(times.bare)]
}

/** How long the work takes, and how long it holds the event loop at most. */
export async function timeAndBlock(work: () => unknown): Promise<{ time: number; block: number }> {
  const loop = monitorEventLoopDelay({ resolution: 1 })
  loop.enable()
  // It counts from its second look to its last.
  await wait(5)
  const time = await timeOf(work)
  await wait(5)
  loop.disable()
  return { time, block: loop.max / 1e6 }
}

/** The longest block of the middle run: one of our own comes in each of them, and what else the machine does in some. */
export async function medianBlock(runs: number, work: () => unknown): Promise<number> {
  const blocks: number[] = []
  while (blocks.length < runs) blocks.push((await timeAndBlock(work)).block)
  return median(blocks)
}

/** The application's services on a temporary folder, with a project and a connection to this address. */
export async function benchServices(baseURL = 'http://127.0.0.1:9') {
  const folder = mkdtempSync(join(tmpdir(), 'oltrane-bench-'))
  const pushed = new EventEmitter().setMaxListeners(0)
  const services = bareServices(join(folder, 'data'), (name, payload) => pushed.emit(name, payload))
  services.settings.set({ dshHome: join(folder, 'dsh') })
  services.projects.create({ baseDir: folder, name: '输出' })
  await services.models.save({ name: 't', provider: 't', model: 'm', baseURL, apiKey: 'k', standalone: true })
  pushed.on('task', ({ taskId, taskEnd }) => taskEnd && pushed.emit(taskId))
  return {
    ...services,
    folder,
    pushed,
    /** Runs a task to its end, and answers its id. */
    async finish(params: Partial<StartTaskParams>): Promise<string> {
      const { id } = services.run.startTask({ mode: 'manual', message: '写方案', ...params })
      await once(pushed, id)
      return id
    },
    async [Symbol.asyncDispose]() {
      await runQuitSteps(quitSteps(services), console.error)
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
