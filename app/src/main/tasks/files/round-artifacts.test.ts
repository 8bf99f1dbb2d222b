/*
 * Checks which files count as a round's work when a folder is compared with an earlier snapshot.
 * Most cases call snapshotDir and diffDir on scratch folders; the last runs a whole task. The
 * claims map carries state from one diffDir call to the next, so the order of calls decides what
 * each task gets.
 */
import { mkdirSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, test } from 'vitest'
import { callTools, startModelServer } from '../../../../test/support/model-server'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import { type ArtifactClaims, diffDir, snapshotDir } from './round-artifacts'

function write(folder: string, name: string, text = '内容'): string {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  return path
}

test('a round has made the files that are new or changed, by their names on disk', async () => {
  const folder = scratchDir()
  const old = write(folder, '旧.docx')
  const touched = write(folder, '改.docx')
  const before = await snapshotDir(folder)
  // Only the times change here, not the text, and that is enough for the file to count as updated.
  utimesSync(touched, 1, 1)
  write(folder, '章节/Neu.DOCX')
  for (const name of ['node_modules', 'env', '章节/__pycache__']) write(folder, join(name, 'x.js'))
  // Ten folders down is the deepest level searched; the file eleven down is left out.
  write(folder, `${'d/'.repeat(10)}seen.md`)
  write(folder, `${'d/'.repeat(11)}unseen.md`)
  // 600 MiB is over the 512 MiB limit for a snapshot, so the video isn't listed.
  truncateSync(write(folder, '录像.mp4'), 600 * 1024 * 1024)
  // Back to the folder itself, and to a file outside it.
  symlinkSync(folder, join(folder, '循环'))
  symlinkSync(old, join(folder, '章节/链接.docx'))

  const made = await diffDir(new Map(), folder, before)
  expect(made.map(({ path, mode }) => [relative(folder, path), mode]).sort()).toEqual([
    [`${'d/'.repeat(10)}seen.md`, 'created'],
    ['改.docx', 'updated'],
    ['章节/Neu.DOCX', 'created'],
    ['章节/链接.docx', 'created'],
  ])
})

test('of tasks that share a folder, the first to finish records what has changed by then', async () => {
  const folder = scratchDir()
  const claims: ArtifactClaims = new Map()
  const before = await snapshotDir(folder)
  const roundStartMs = Date.now()
  write(folder, 'a.docx')
  write(folder, 'b.docx')
  const names = async (taskId: string, start = roundStartMs) =>
    (await diffDir(claims, folder, before, { taskId, roundStartMs: start })).map(({ name }) => name).sort()
  // Asking also claims: A's call records both files, so B, whose round began at the same time,
  // gets neither.
  expect(await names('A')).toEqual(['a.docx', 'b.docx'])
  expect(await names('B')).toEqual([])
  write(folder, 'c.docx')
  expect(await names('B')).toEqual(['c.docx'])
  // What was recorded before a round has begun is no claim on it.
  expect(await names('C', Date.now() + 1)).toEqual(['a.docx', 'b.docx', 'c.docx'])
})

test('of very many files the newest are listed, and all of them are claimed', async () => {
  const folder = scratchDir()
  // File 0 gets the time of 1 second and file 449 that of 450, so 449.txt is the newest and comes
  // first.
  for (let index = 0; index < 450; index++) utimesSync(write(folder, `${index}.txt`), index + 1, index + 1)
  const claims: ArtifactClaims = new Map()
  const made = await diffDir(claims, folder, new Map(), { taskId: 'A', roundStartMs: 0 })
  expect(made).toHaveLength(400)
  expect(made[0]!.name).toBe('449.txt')
  expect(claims.size).toBe(450)
})

test('a task that makes more files than are listed says how many there are', async () => {
  const script = join(scratchDir(), 'many.py')
  // 412 files less the 400 that are listed leave 12 unlisted.
  writeFileSync(script, "for n in range(412): open(f'{n}.txt', 'w').close()")
  await using server = await startModelServer([callTools(['run_script', { script }]), '完成'])
  const { finish } = taskRunner(server)
  const { artifacts, unlistedFiles } = await finish({ message: '拆分', skillIds: ['写作'] })
  expect([artifacts.length, unlistedFiles]).toEqual([400, 12])
})
