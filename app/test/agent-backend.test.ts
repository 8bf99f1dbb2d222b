/** The agent backend in the life of the application: started, used, killed, started again, and gone at the end. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApplication } from './support/application'
import { callTools, startModelServer } from './support/model-server'
import { isRunning } from './support/processes'

/**
 * The last match counts, so after a restart this is the newest backend. Before the first start
 * there is no match and the result is NaN, which no comparison with a number accepts, so polls
 * simply go on.
 */
const pidOf = (log: string): number => Number([...log.matchAll(/\[backend\] started .* pid=(\d+)/g)].at(-1)?.[1])

test('without any backend on the machine the badge turns green, and a task on it writes a real file', async () => {
  const { promise: isKilled, resolve: noteKill } = Promise.withResolvers<void>()
  // Sends half an answer and then holds the connection until `noteKill` is called, so that the
  // kill falls in the middle of the answer.
  async function* untilKilled() {
    yield '写到'
    await isKilled
    yield '第二章，完。'
  }
  // Answers are given in this order: the first task uses up two, a tool call and its closing
  // words, and the second task the other two.
  await using provider = await startModelServer([
    callTools(['save_file', { path: '方案.txt', content: '第一章' }]),
    ['方案已写好'],
    callTools(['save_file', { path: '第二份.txt', content: '第一章' }]),
    untilKilled(),
  ])
  const application = await startApplication({ settings: { autoStartBackend: true } })
  const { page } = application
  const badge = page.locator('#backend-badge')
  await expect.poll(() => badge.innerText()).toMatch(/^后台运行中 :\d+$/)

  const connection = { name: '甲', provider: 'p', model: 'm', apiKey: 'key', baseURL: provider.baseURL }
  expect(await application.request('modelSave', connection)).toMatchObject({ ok: true })
  const outDir = join(application.documents, '方案')
  const started = await application.request('taskStart', { mode: 'manual', message: '写方案', outDir })
  const id = started.ok ? started.value.id : ''
  await expect
    .poll(async () => application.request('taskGet', id))
    .toMatchObject({ value: { status: 'done', finalText: '方案已写好' } })
  expect(readFileSync(join(outDir, '方案.txt'), 'utf8')).toBe('第一章')

  const broken = await application.request('taskStart', { mode: 'manual', message: '再写一份' })
  // The fourth request is the one that gets the held answer. Killing earlier would hit the second
  // task before its last answer has begun.
  await expect.poll(() => provider.requests.length).toBe(4)
  const killed = pidOf(application.log())
  process.kill(killed, 'SIGKILL')
  await expect.poll(() => pidOf(application.log())).not.toBe(killed)
  // Let go only after a new pid is in the log, so the second half arrives when the backend has
  // already been replaced. The final text must still hold both halves.
  noteKill()
  await expect
    .poll(async () => application.request('taskGet', broken.ok ? broken.value.id : ''))
    .toMatchObject({ value: { status: 'done', finalText: '写到第二章，完。' } })
  await expect.poll(() => badge.innerText()).toMatch(/^后台运行中/)
  // Read before the stop, and again from the log, since the first backend's pid no longer stands
  // for the running one.
  const pid = pidOf(application.log())
  expect(isRunning(pid)).toBe(true)
  expect(await application.stop()).toBe(0)
  expect(isRunning(pid)).toBe(false)
})

test('an application that is killed leaves no backend behind', async () => {
  const application = await startApplication({ settings: { autoStartBackend: true } })
  await expect.poll(() => pidOf(application.log())).toBeGreaterThan(0)
  const pid = pidOf(application.log())
  await application.kill()
  await expect.poll(() => isRunning(pid)).toBe(false)
})
