import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isRunning } from '../../test/support/processes'
import { scratchDir } from '../../test/support/scratch'
import { endOrphans, noteRunning } from './orphans'
import { killTree, startProcess } from './processes'

test('neither the script of an owner who runs is ended, nor a stranger who has got a noted id', async () => {
  const data = scratchDir()
  const folder = join(data, 'running-scripts')
  const child = startProcess('sleep', ['600'])
  onTestFinished(() => killTree(child.pid))
  noteRunning(data, child)
  await endOrphans(data)
  const file = join(folder, readdirSync(folder)[0])
  const { script, owner } = JSON.parse(readFileSync(file, 'utf8'))

  writeFileSync(
    file,
    JSON.stringify({ script: { ...script, began: 'earlier' }, owner: { ...owner, began: 'earlier' } }),
  )
  await endOrphans(data)
  expect(readdirSync(folder)).toEqual([])
  // A signal that is sent later would not be the one that it ends by.
  child.kill('SIGTERM')
  await expect.poll(() => child.signalCode).toBe('SIGTERM')
  expect(isRunning(script.pid)).toBe(false)
})
