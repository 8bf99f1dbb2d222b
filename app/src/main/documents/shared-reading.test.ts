import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { readShared } from './shared-reading'
import { tooLargeError } from './too-large'

function fileOf(bytes: number): string {
  const path = join(scratchDir(), 'a')
  writeFileSync(path, '')
  truncateSync(path, bytes)
  return path
}

test('all who ask get one reading, until the file changes', async () => {
  const path = fileOf(1)
  let readings = 0
  const read = () => readShared('text', path, async () => ++readings)
  expect(await Promise.all([read(), read(), read()])).toEqual([1, 1, 1])
  expect(await readShared('other', path, async () => 'other')).toBe('other')
  truncateSync(path, 2)
  expect(await read()).toBe(2)
})

test('a text is forgotten once nobody has asked for a while', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const path = fileOf(1)
  let readings = 0
  const read = () => readShared('text', path, async () => ++readings)
  await read()
  vi.advanceTimersByTime(60_000)
  expect(await read()).toBe(1)
  vi.advanceTimersByTime(90_000)
  expect(await read()).toBe(1)
  vi.advanceTimersByTime(120_000)
  expect(await read()).toBe(2)
})

test('large files are read one after the other, also after one that fails', async () => {
  let now = 0
  let most = 0
  const files = [1, 2, 3].map(extra => fileOf(1024 * 1024 + extra))
  const reading = files.map((path, index) =>
    readShared('text', path, async () => {
      most = Math.max(most, ++now)
      await new Promise(setImmediate)
      now--
      if (index === 0) throw new Error('broken')
    }),
  )
  expect((await Promise.allSettled(reading)).map(({ status }) => status)).toEqual([
    'rejected',
    'fulfilled',
    'fulfilled',
  ])
  expect(most).toBe(1)
})

test.each([
  ['broken', 2, new Error('broken')],
  ['too large', 1, tooLargeError()],
])('a file that is %s and asked for twice is tried %i times', async (_what, expected, error) => {
  const path = fileOf(1)
  let readings = 0
  for (const _time of [1, 2]) {
    const reading = readShared('text', path, () => {
      readings++
      return Promise.reject(error)
    })
    await expect(reading).rejects.toThrow(error)
  }
  expect(readings).toBe(expected)
})
