import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join, posix, win32 } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { collectLocalFiles, pathsTypedIn } from './typed-paths'

test.each([
  [
    win32,
    '见D:\\资料\\a.docx，和 e:/b（旧）及\\\\nas\\标书。再看D:\\资料\\a.docx',
    ['D:\\资料\\a.docx', 'e:/b', '\\\\nas\\标书'],
  ],
  [win32, '见 /tmp/a 和 资料\\b', []],
  [posix, '见/data/a.docx；and/or 2026/3/2 https://x.cn/usr a // b ./etc', ['/data/a.docx']],
])('paths in a text %#', (rules, text, paths) => {
  expect(pathsTypedIn(text, rules)).toEqual(paths)
})

test('a file of any kind is attached once; of a folder only documents, three levels deep and 31 at most', async () => {
  const root = scratchDir()
  const many = Array.from({ length: 40 }, (_, index) => `多/1/${index}.PDF`)
  for (const file of ['a.exe', '有/已附.md', '有/b.exe', '有/1/2/3/c.txt', '有/1/2/3/4/d.txt', ...many]) {
    mkdirSync(dirname(join(root, file)), { recursive: true })
    writeFileSync(join(root, file), '')
  }
  const given = [{ name: '已附.md', path: join(root, '有/已附.md') }]
  const found = await collectLocalFiles(
    ['a.exe', '有', '有/1/2/3/c.txt', '无'].map(name => join(root, name)).join('，'),
    given,
  )
  expect(found.map(({ name }) => name)).toEqual(['a.exe', 'c.txt'])
  expect(await collectLocalFiles(join(root, '多'), [])).toHaveLength(31)
})
