/*
 * Sets the work from prepareAllWork going in the real application and ends it twice, first by a
 * quit, then by a kill. Both rounds share beginAll and expectAllAtRest, with a new start between
 * them. deliver() comes before that start, so the picture already paid for can arrive. Leftover
 * processes are found by the folder of user data.
 */
import { expect, test } from 'vitest'
import { prepareAllWork } from './support/all-at-work'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { PATIENCE_MS } from './support/patience.mts'
import { processesOn } from './support/processes'

/** Well below the time after which the application gives up on its own steps. */
const QUIT_MS = 10_000

test.runIf(process.platform === 'linux')(
  'with every kind of work under way, a quit ends all of it within seconds, and so does the start after a kill',
  { timeout: 6 * PATIENCE_MS },
  async () => {
    const application = await startApplication()
    await using work = await prepareAllWork(application)
    const beginAll = async () => {
      for (const begin of Object.values(work.begin)) await begin()
      // Asked after the last piece of work has begun, so the indexing is still under way when the
      // application ends.
      expect(work.isIndexing()).toBe(true)
    }
    const processes = () => processesOn(application.userDataDir)
    const expectAllAtRest = async () => {
      const tasks = async () => answered(await application.request('taskList'))
      // Without this, an empty list would pass the check for unfinished tasks below.
      expect((await tasks()).length).toBeGreaterThan(2)
      // A picture that was paid for is still fetched.
      const picture = async () => (await tasks()).find(({ mode }) => mode === 'video')
      await expect.poll(picture).toMatchObject({ status: 'done' })
      expect((await tasks()).filter(({ status }) => !['done', 'failed', 'stopped'].includes(status))).toEqual([])
      const team = answered(await application.request('teamGet', work.teamId))
      expect(team).toMatchObject({ running: false, round: { status: 'interrupted' } })
      expect(answered(await application.request('tvExtractStatus')).running).toBe(false)
    }

    await beginAll()
    const began = performance.now()
    expect(await application.stop()).toBe(0)
    expect(performance.now() - began).toBeLessThan(QUIT_MS)
    await expect.poll(processes).toEqual([])
    expect(work.halfDownloads()).toEqual([])
    work.deliver()
    await application.start()
    await expectAllAtRest()

    await beginAll()
    // Noted before the kill, because the new start has processes on the same folder. Only the old
    // ones must be gone.
    const before = processes().map(({ pid }) => pid)
    // Started directly before the kill: once the application has answered, the task must survive.
    const taken = answered(await application.request('taskStart', { mode: 'manual', message: '刚发出' }))
    await application.kill()
    // A kill leaves the half download behind, which a quit doesn't. The next start has to clear it
    // away.
    expect(work.halfDownloads()).toHaveLength(1)
    work.deliver()
    await application.start()
    await expectAllAtRest()
    await expect.poll(() => processes().filter(({ pid }) => before.includes(pid))).toEqual([])
    expect(await application.request('taskGet', taken.id)).toMatchObject({ value: { message: '刚发出' } })
    expect(answered(await application.request('kbSearch', '塔吊', [work.kbId]))).not.toEqual([])
    await expect.poll(work.halfDownloads).toEqual([])
    expect(application.log()).not.toMatch(/uncaughtException|unhandledRejection|quit: .* failed/)
  },
)
