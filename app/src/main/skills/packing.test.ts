/*
 * Checks that a packed folder unpacks to the same files, and that damaged bytes stop the
 * unpacking. Expected bytes come from entry, which builds the format independently of packing.ts.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { packDirToBuffer, unpackBufferToDir } from './packing'

/** The format written by hand, so that the test doesn't believe the code that it tests. */
function entry(name: string, content: string): Buffer {
  // Buffer.from keeps the low eight bits of each number, so the shifts give a big-endian length:
  // 11 becomes 0, 0, 0, 11.
  const part = (text: string) => {
    const bytes = Buffer.from(text)
    const { length } = bytes
    return [Buffer.from([length >>> 24, length >>> 16, length >>> 8, length]), bytes]
  }
  return Buffer.concat([...part(name), ...part(content)])
}

test('a folder comes out of its bytes as it went in, without what tools left behind', () => {
  const dir = scratchDir()
  for (const name of ['脚本', '.git', '__pycache__']) mkdirSync(join(dir, name))
  for (const name of ['脚本/a.py', '.git/config', '__pycache__/a.pyc']) writeFileSync(join(dir, name), '内容')
  writeFileSync(join(dir, 'SKILL.md'), '')
  const packed = packDirToBuffer(dir)
  // Folder order isn't fixed here, so the total is compared: 4 + 11 + 4 + 6 = 25 bytes for the
  // script and 4 + 8 + 4 + 0 = 16 for the empty file, 41 together.
  expect(packed).toHaveLength(entry('脚本/a.py', '内容').length + entry('SKILL.md', '').length)
  expect(packed.includes(entry('脚本/a.py', '内容'))).toBe(true)

  const target = join(scratchDir(), 'fresh')
  unpackBufferToDir(packed, target)
  expect(readdirSync(target).sort()).toEqual(['SKILL.md', '脚本'])
  expect(readFileSync(join(target, '脚本/a.py'), 'utf8')).toBe('内容')
  expect(readFileSync(join(target, 'SKILL.md'), 'utf8')).toBe('')
})

test.each([
  ['a name that climbs out', entry('../evil', 'x')],
  ['a name that climbs out further down', entry('a/../../evil', 'x')],
  ['an absolute name', entry('/tmp/oltrane-evil', 'x')],
  ['no name', entry('', 'x')],
  ['a missing last byte', entry('evil', 'x').subarray(0, -1)],
  ['a length beyond the end', Buffer.from([255, 255, 255, 255, 1])],
])('%s stops the unpacking and writes nothing outside', (_what, bytes) => {
  // The target lies one level down, so that a file written by '../evil' would show up in this
  // listing. 'whole' comes before the damage and therefore stays.
  const outside = scratchDir()
  const target = join(outside, 'fresh')
  expect(() => unpackBufferToDir(Buffer.concat([entry('whole', '1'), bytes]), target)).toThrow('技能封装数据损坏')
  expect(readdirSync(outside)).toEqual(['fresh'])
  expect(readdirSync(target)).toEqual(['whole'])
  expect(existsSync('/tmp/oltrane-evil')).toBe(false)
})
