/*
 * Runs two stub functions through `setAside`, once each. The preparation and both stubs write to
 * one array, so it shows the order in which they ran.
 */
import { expect, test } from 'vitest'
import { setAside } from './files-aside'
import { define } from './functions'

test('the first use alone waits for what must come before it, and brings the rules', async () => {
  const done: string[] = []
  const functions = ['save_file', 'run_script'].map(name => ({
    definition: define(name, '说'.repeat(500), {}),
    run: async () => ({ success: Boolean(done.push(name)) }),
  }))
  const [save, script] = setAside(functions, async () => void done.push('before'))
  expect(save!.definition.function.description.length).toBeLessThan(100)
  const results = [await save!.run({}, ''), await script!.run({}, '')]
  expect(done).toEqual(['before', 'save_file', 'run_script'])
  // The flag is shared by both functions, so `run_script` returns its result without `rules`.
  expect(results).toEqual([{ success: true, rules: expect.stringContaining('append=true') }, { success: true }])
})
