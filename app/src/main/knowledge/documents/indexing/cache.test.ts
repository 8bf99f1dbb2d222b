/*
 * Lets a second process save into a cache folder while this one reads it through its own store,
 * repeatedly during the saves and once after the kill.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { writeFiles } from '../../../../../test/support/knowledge-bases'
import { startProgram } from '../../../../../test/support/program'
import { scratchDir } from '../../../../../test/support/scratch'
import { KbIndexStore } from './cache'

test('while another process saves, and after its kill, the record is whole and names no vectors but its own', async () => {
  const root = writeFiles(scratchDir(), { 'a.md': '塔吊。'.repeat(2000) })
  const store = new KbIndexStore(scratchDir())
  const saver = await startProgram('fixtures/vector-saver.ts', [store.cacheDir, root])
  // Ends the saver even when an expectation fails before the kill below.
  onTestFinished(() => void saver.kill('SIGKILL'))
  await once(saver.stdout!, 'data')
  const look = () => {
    const record = store.load(root)!
    const model = record.vectorMeta?.model ?? ''
    const vectors = store.loadVectors(record, model)
    // Every number must equal the model's name: for '3', a matrix holding 3 and 4 fails.
    if (vectors) expect(new Set(vectors.matrix)).toEqual(new Set([Number(model)]))
    return vectors && model
  }
  // Each look finds what a kill at that moment would leave.
  for (const seen = new Set(); seen.size < 10; await new Promise(setImmediate)) seen.add(look())
  saver.kill('SIGKILL')
  // The last look must find what the dead process left, with no write still under way.
  await once(saver, 'exit')
  look()
})
