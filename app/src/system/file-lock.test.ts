/*
 * Runs withFileLock on real files in scratch folders. Writers of one file must take turns, a lock
 * left behind must be taken over, and one that may still be held is waited for until patience
 * ends. The later tests write the lock by hand, with a chosen holder and age.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { withFileLock } from './file-lock'
import { thisComputer } from './this-computer'
import { writeJsonFile } from './whole-files'

/**
 * spawnSync returns only when the child has ended, so the id is that of a dead process.
 */
const deadProcess = () => spawnSync(process.execPath, ['-e', '']).pid

function lockedBy(holder: string, ageSeconds: number): string {
  const file = join(scratchDir(), 'a.json')
  const time = Date.now() / 1000 - ageSeconds
  writeFileSync(`${file}.lock`, holder)
  utimesSync(`${file}.lock`, time, time)
  return file
}

test('writers take turns, also after one has failed', async () => {
  const file = join(scratchDir(), 'a.json')
  await writeJsonFile(file, [])
  const append = (number: number) =>
    withFileLock(file, () => {
      // The second writer's failure must neither stop the third nor leave the lock behind.
      if (number === 2) throw new Error('no')
      return writeJsonFile(file, [...JSON.parse(readFileSync(file, 'utf8')), number])
    })
  await Promise.allSettled([1, 2, 3, 4].map(append))
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual([1, 3, 4])
  expect(readdirSync(dirname(file))).toEqual(['a.json'])
})

// 61 s is past the 60 s limit for any lock, and 5 s past the 3 s for an empty one; a dead writer's
// needs no age.
test.each([
  ['an old one', () => `${process.pid}`, 61],
  ['one of a dead writer', () => `${deadProcess()}@${thisComputer()}`, 0],
  ['one that was never filled', () => '', 5],
])('a lock is taken over, and the half file goes: %s', async (_what, holder, age) => {
  const file = lockedBy(holder(), age)
  writeFileSync(`${file}.77.1700000000000.tmp`, '{"ha')
  await withFileLock(file, () => writeJsonFile(file, 1), { namesMachine: true })
  expect(readdirSync(dirname(file))).toEqual(['a.json'])
})

test.each([
  ['a living writer', () => `${process.pid}@${thisComputer()}`, 0],
  ['another machine of the same name', () => `${deadProcess()}@${hostname()}#0`, 0],
  ['another machine', () => `${deadProcess()}@elsewhere`, 0],
  ['another machine, seen from one whose clock is ahead', () => '1@elsewhere', 90_000],
])('the lock of %s is waited for, but not for ever', async (_what, holder, ahead) => {
  const file = lockedBy(holder(), 0)
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ahead })
  onTestFinished(() => void vi.useRealTimers())
  const waiting = withFileLock(file, () => 'written', { namesMachine: true })
  // The deadline was set in the call above, 30 s ahead, so after this jump the first failed
  // attempt gives up.
  vi.setSystemTime(Date.now() + 31_000)
  await expect(waiting).rejects.toThrow(`获取文件锁超时：${file}.lock`)
})
