import { expect, test } from 'vitest'
import { runQuitSteps } from './quit'

test('a step that fails keeps none of the others from running, in their order', async () => {
  const done: string[] = []
  const lines: string[] = []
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
