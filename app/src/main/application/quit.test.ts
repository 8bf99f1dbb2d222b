/*
 * Checks that quitting runs its steps one after another and waits for work still under way. The
 * first case uses made-up steps that fail; the others run the real quitSteps on bare services and
 * look at what is on the disk afterwards.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { bareServices } from '../../../test/support/bare-services'
import { scratchDir } from '../../../test/support/scratch'
import { asOnWindows } from '../../../test/support/windows'
import { killTree } from '../../system/process-trees'
import { SecureStore } from '../../system/storage'
import { quitSteps, runQuitSteps } from './quit'

test('a step that fails keeps none of the others from running, in their order', async () => {
  const done: string[] = []
  const lines: string[] = []
  // The name is noted before the step runs, so a failing step shows up in done as well. One step
  // throws at once and one rejects later, since runQuitSteps has to catch both.
  const step = (name: string, run: () => unknown = () => {}) => ({
    name,
    run: () => {
      done.push(name)
      return run()
    },
  })
  await runQuitSteps(
    [
      step('throws', () => {
        throw new Error('disk full')
      }),
      step('rejects', () => Promise.reject(new Error('gone'))),
      step('last'),
    ],
    line => lines.push(line),
  )
  expect(done).toEqual(['throws', 'rejects', 'last'])
  expect(lines).toEqual(['[main] quit: throws failed: disk full', '[main] quit: rejects failed: gone'])
})

test('the quit waits for records that are on their way to the disk', async () => {
  const data = scratchDir()
  const services = bareServices(data)
  const protector = { seal: (text: string) => Buffer.from(text), unseal: (sealed: Buffer) => sealed.toString() }
  // The write is deliberately not awaited, so only the quit can wait for it. Reading through a new
  // SecureStore shows that the record has reached the folder.
  void services.store.writeLater(protector, 'late', { value: 1 })
  await runQuitSteps(quitSteps(services), () => {})
  expect(new SecureStore(data).read(protector, 'late')).toEqual({ value: 1 })
})

test('on Windows the quit waits for the program that ends process trees', async () => {
  const services = bareServices(scratchDir())
  const folder = asOnWindows({ taskkill: 'sleep 0.3; touch "$0.done"' })
  killTree(2 ** 30)
  await runQuitSteps(quitSteps(services), () => {})
  expect(existsSync(join(folder, 'taskkill.done'))).toBe(true)
})
