/*
 * Runs the housekeeping on scratch folders whose files get a chosen age and size, then compares
 * the counts, the files that remain and the exact log line. A second case gives it a folder that
 * doesn't exist and expects a report of zero instead of an error.
 */
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { runStartupHousekeeping } from './housekeeping'

const DAY = 86_400

function put(folder: string, name: string, daysOld: number, size = 0): void {
  const path = join(folder, name)
  writeFileSync(path, Buffer.alloc(size))
  // utimesSync takes seconds, while Date.now() gives milliseconds.
  const time = Date.now() / 1000 - daysOld * DAY
  utimesSync(path, time, time)
}

test('expired backups go, two hundred at a time; nothing else ever does', async () => {
  const folder = scratchDir()
  mkdirSync(join(folder, 'old.bak'))
  put(join(folder, 'old.bak'), 'inner.bak', 99, 1024 * 1024)
  put(folder, 'settings.enc', 99, 3.5 * 1024 * 1024)
  // One second past the limit of 30 days, with the mark in capitals and in the middle of the name:
  // it goes. The next file is a minute short of the limit and stays.
  put(folder, 'notes.BAK.txt', 30 + 1 / DAY)
  put(folder, 'young.bak', 30 - 60 / DAY)
  // These 249 files and notes.BAK.txt make 250 expired backups: 200 for the first run, 50 for the
  // second.
  for (let index = 1; index < 250; index++) put(folder, `tasks.bak-slim-${index}`, 40)

  const lines: string[] = []
  const run = () => runStartupHousekeeping(folder, line => lines.push(line), { days: 30 })
  expect(await run()).toMatchObject({ count: 200 })
  expect(await run()).toMatchObject({ count: 50 })
  // Only the line of the third run, which deletes nothing, is compared below.
  lines.length = 0
  expect(await run()).toMatchObject({ count: 0 })
  expect(readdirSync(folder).sort()).toEqual(['old.bak', 'settings.enc', 'young.bak'])
  // The 4.5MB are 3.5MB of settings.enc and 1MB of inner.bak, which is old enough but lies in a
  // subfolder, where nothing is deleted.
  expect(lines).toEqual([
    `[housekeeping] 数据目录占用 4.5MB（清理前 4.5MB），最大占用：settings.enc=3.5MB；${join('old.bak', 'inner.bak')}=1MB；young.bak=0MB`,
  ])
})

test('a folder that is gone troubles nobody', async () => {
  const lines: string[] = []
  await runStartupHousekeeping('/none/here', line => lines.push(line))
  expect(lines).toEqual(['[housekeeping] 数据目录占用 0MB（清理前 0MB），最大占用：'])
})
