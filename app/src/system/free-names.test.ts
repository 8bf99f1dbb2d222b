/*
 * Tries a wanted path against a folder of taken names and compares what comes back.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { freeFilePath, freeFolderPath } from './free-names'

test.each([
  [freeFilePath, '新.docx', '新.docx'],
  [freeFilePath, '标书.v1.docx', '标书.v1_3.docx'],
  [freeFilePath, '说明', '说明_2'],
  [freeFolderPath, '标书.v1.docx', '标书.v1.docx_2'],
])('%o: %s', async (free, wanted, found) => {
  const folder = scratchDir()
  // `标书.v1_2.docx` is taken too, so the count goes on to `_3`.
  for (const name of ['标书.v1.docx', '标书.v1_2.docx', '说明']) writeFileSync(join(folder, name), '')
  expect(await free(join(folder, wanted))).toBe(join(folder, found))
})
