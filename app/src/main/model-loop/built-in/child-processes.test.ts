/*
 * Checks that scripts are ended by task and that windowless Word processes are stopped only at the
 * right moment. The first test kills real Node processes kept in a map by task id; the second
 * counts calls of a stub, so no Word process is touched.
 */
import { expect, test } from 'vitest'
import { startProcess } from '../../../system/processes'
import { cleanupHeadlessWord, flushDeferredWordCleanup, killActiveScripts } from './child-processes'

test('ending the scripts of one task leaves those of others', async () => {
  const start = () => startProcess(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)'])
  const [own, other] = [start(), start()]
  const scriptChildren = new Map([
    ['a', new Set([own])],
    ['b', new Set([other])],
  ])
  // An id that owns no scripts ends nothing: its missing set counts as empty.
  killActiveScripts({ scriptChildren }, 'none')
  killActiveScripts({ scriptChildren }, 'a')
  await expect.poll(() => own.signalCode).toBe('SIGKILL')
  expect(other.signalCode).toBeNull()
  killActiveScripts({ scriptChildren })
  await expect.poll(() => other.signalCode).toBe('SIGKILL')
  expect(scriptChildren.size).toBe(0)
})

test('Word is cleaned away only when no other task may be using it', () => {
  let cleaned = 0
  const stop = () => void cleaned++
  const context = { runningTaskIds: new Set(['a', 'b']), wordCleanupDeferred: false }
  cleanupHeadlessWord(context, 'a', stop)
  expect([cleaned, context.wordCleanupDeferred]).toEqual([0, true])
  // The first flush clears the flag before it stops, so the second returns at once.
  flushDeferredWordCleanup(context, stop)
  flushDeferredWordCleanup(context, stop)
  expect(cleaned).toBe(1)
  context.runningTaskIds.delete('b')
  cleanupHeadlessWord(context, 'a', stop)
  // Nobody's own id is null, so 'a', still running, defers the clean-up again.
  cleanupHeadlessWord(context, null, stop)
  expect([cleaned, context.wordCleanupDeferred]).toEqual([2, true])
})
