/*
 * Checks how a request and a time become a folder name, and how a name already taken gets a
 * numbered ending.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { isFileName } from '../../../system/paths'
import { newTaskFolder, safeFolderName } from './output-folders'

/**
 * Months count from zero, so 2 is March and the stamp reads 20260301.
 */
const now = new Date(2026, 2, 1, 9, 30, 5)

test.each([
  ['写一份方案', '写一份方案_20260301_093005'],
  [' a/b:\r\n\t*  c?\u0000 ', 'a b c_20260301_093005'],
  ['/:*? |', '任务_20260301_093005'],
  ['字'.repeat(100), `${'字'.repeat(40)}_20260301_093005`],
  [`${'字'.repeat(39)}🔥`, `${'字'.repeat(39)}_20260301_093005`],
])('the folder of %j', (request, name) => {
  expect(safeFolderName(request, now)).toBe(name)
  expect(isFileName(name)).toBe(true)
})

test('a name that is taken gets a number', () => {
  const root = scratchDir()
  const folders = [1, 2, 3].map(() => {
    const folder = newTaskFolder(root, '周报', now)
    // newTaskFolder only answers a path; unless each folder is made, the next call would find the
    // same name free.
    mkdirSync(folder)
    return folder
  })
  expect(folders).toEqual(['', '_2', '_3'].map(ending => join(root, `周报_20260301_093005${ending}`)))
})
