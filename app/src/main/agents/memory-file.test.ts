import { chmodSync, mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { Document, Packer, Paragraph } from 'docx'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { readMemoryFile } from './memory-file'

afterEach(() => vi.unstubAllEnvs())

test('Markdown and Word files give their text, cut to the limit', async () => {
  const dir = scratchDir()
  // The capital extension must still find its reader. At three bytes a character the file has
  // 180,000 bytes, so only the character limit applies.
  writeFileSync(join(dir, 'RULES.MD'), '规'.repeat(60_000))
  expect(await readMemoryFile(join(dir, 'RULES.MD'))).toEqual({ name: 'RULES.MD', text: '规'.repeat(50_000) })

  const document = new Document({ sections: [{ children: [new Paragraph('先核对数据')] }] })
  writeFileSync(join(dir, 'rules.docx'), await Packer.toBuffer(document))
  expect((await readMemoryFile(join(dir, 'rules.docx'))).text.trim()).toBe('先核对数据')
})

test('an old Word file is read by Word, its path kept out of the script, and is empty where Word is missing', async () => {
  const dir = scratchDir()
  const file = join(dir, `it's "old" $(touch x).doc`)
  writeFileSync(file, 'what Word found')
  // With nothing but the scratch directory on PATH, no powershell.exe can be found yet.
  vi.stubEnv('PATH', dir)
  expect((await readMemoryFile(file)).text).toBe('')

  // The script prints the file that MEMFILE names, so the quotes and the $(...) in the path must
  // arrive unchanged through the environment.
  writeFileSync(join(dir, 'powershell.exe'), '#!/bin/sh\ncat "$MEMFILE"\n')
  chmodSync(join(dir, 'powershell.exe'), 0o755)
  vi.stubEnv('PATH', `${dir}${delimiter}/bin${delimiter}/usr/bin`)
  expect((await readMemoryFile(file)).text).toBe('what Word found')
})

test.each([
  ['rules.pdf', '仅支持 MD'],
  ['missing.md', '不存在或无法读取'],
  ['folder.md', '不是文件'],
  ['large.txt', '过大（超过 2MB）'],
])('refuses %s', async (name, message) => {
  const dir = scratchDir()
  mkdirSync(join(dir, 'folder.md'))
  writeFileSync(join(dir, 'large.txt'), '')
  // Grows the empty file to one byte over the limit without writing its content.
  truncateSync(join(dir, 'large.txt'), 2 * 1024 * 1024 + 1)
  await expect(readMemoryFile(join(dir, name))).rejects.toThrow(message)
})
