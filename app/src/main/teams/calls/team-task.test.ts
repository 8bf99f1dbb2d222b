/*
 * Starts a team task on a stub runner that never reports an end, so that only the time limit can
 * settle the wait.
 */
import { expect, test } from 'vitest'
import type { TeamContext } from '../context'
import { createRoundState } from '../round-state'
import { startTeamTask } from './team-task'

test('a team’s task doesn’t run out of time while its provider is busy with others', async () => {
  const steps = [{ waitedMs: 0 }]
  const run = { startTask: () => ({ id: 't' }), getTask: () => ({ steps }) }
  const context = { ...createRoundState(), deps: { run, getScope: () => 's' }, scope: 's', teams: [], managers: [] }
  const begun = Date.now()
  const { ended } = startTeamTask(context as unknown as TeamContext, {
    params: { mode: 'manual', message: '分析', outDir: '/out' },
    timeoutMs: 200,
    userWords: '',
    by: { teamId: 't', role: 'pm' },
    purpose: '分析',
  })
  // At 200 ms the timer finds 500 ms of waiting that it didn't know of and runs for another 500,
  // so the end comes near 700 ms.
  steps[0]!.waitedMs = 500
  expect(await ended).toMatchObject({ status: 'timeout' })
  expect(Date.now() - begun).toBeGreaterThan(690)
})
