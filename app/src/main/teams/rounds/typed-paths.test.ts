/*
 * Checks two stages of finding paths in free text. The table test feeds `pathsTypedIn` a made-up
 * disk, so Windows rules can be tried on other systems. The other tests give `collectLocalFiles`
 * real folders, since attaching depends on what exists, how deep it lies and where links lead.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join, posix, win32 } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { pathsTypedIn } from '../../../system/typed-paths'
import { collectLocalFiles } from './typed-paths'

/**
 * Keys must match the folder asked for letter by letter: the drive root is looked up as `e:\` in
 * the case that was typed, and an unknown folder counts as empty.
 */
const DISK: Record<string, string[]> = {
  'D:\\': ['资料', '工资'],
  'D:\\资料': ['a.docx', '报告 (终稿) v2.docx', '报告', '报告 (终稿)'],
  'e:\\': ['b（旧）'],
  '\\\\nas\\标书\\': ['一期'],
  '/': ['data'],
  '/data': ['a.docx', '工资 表[2026].txt', '工资', 'a.doc'],
}
const names = (folder: string) => Promise.resolve(DISK[folder] ?? [])

// Results take the spelling of the listing, so `A.docx` comes back as `a.docx`, and a path typed
// twice comes back once. A name that merely begins like an entry, as `a.docxx`, gives nothing.
test.each([
  [
    win32,
    '见D:\\资料\\A.docx，和 e:/b（旧）及\\\\nas\\标书\\一期。再看D:\\资料\\A.docx',
    ['D:\\资料\\a.docx', 'e:\\b（旧）', '\\\\nas\\标书\\一期'],
  ],
  [win32, '把D:/资料/报告 (终稿) v2.docx的第三章改一改', ['D:\\资料\\报告 (终稿) v2.docx']],
  [win32, '见 /data/a.docx 和 资料\\b', []],
  [posix, '见/data/a.docx；and/or 2026/3/2 https://x.cn/data a // b ./data', ['/data/a.docx']],
  [posix, '摘要 /data/工资 表[2026].txt 的内容', ['/data/工资 表[2026].txt']],
  [posix, '把 /data/工资 里的文件整理成 汇总.docx', ['/data/工资']],
  [posix, '/data/工资 表.txt 和 /data/a.docxx 和 /data/无.docx 和 /data/工资2', []],
  [posix, '“/data/”', ['/data']],
])('paths in a text %#', async (rules, text, paths) => {
  expect(await pathsTypedIn(text, rules, names)).toEqual(paths)
})

function filesIn(root: string, files: string[]): void {
  for (const file of files) {
    mkdirSync(dirname(join(root, file)), { recursive: true })
    writeFileSync(join(root, file), '')
  }
}

test('a file of any kind is attached once, of a folder only documents; one that isn’t whole is named', async () => {
  const root = scratchDir()
  // 40 is above the 31 files that a folder may bring, so none of these is attached.
  const many = Array.from({ length: 40 }, (_, index) => `多/1/${index}.PDF`)
  // `c.txt` lies at depth 3, the last that is walked. `d.txt` lies at depth 4, so 有 counts as not
  // whole though `c.txt` is taken.
  filesIn(root, ['a.exe', '有/已附.md', '有/b.exe', '有/1/2/3/c.txt', '有/1/2/3/4/d.txt', ...many])
  const given = [{ name: '已附.md', path: join(root, '有/已附.md') }]
  const text = ['a.exe', '有', '有/1/2/3/c.txt', '无', '多'].map(name => join(root, name)).join('，')
  const { attachments, partly } = await collectLocalFiles(text, given)
  expect(attachments.map(({ name }) => name)).toEqual(['a.exe', 'c.txt'])
  expect(partly).toEqual([join(root, '有'), join(root, '多')])
})

test('a text from outside reaches the folders that it may, and nothing that they only lead to', async () => {
  const root = scratchDir()
  filesIn(root, ['成果/标书.docx', '工资/表.txt', '成果2/别组.txt'])
  // The link's own path lies inside 成果, and its real path doesn't.
  symlinkSync(join(root, '工资'), join(root, '成果/链接'))
  const typed = ['成果/标书.docx', '成果/../工资/表.txt', '成果/链接/表.txt', '工资/表.txt', '成果2/别组.txt', '成果']
  const within = [join(root, '成果')]
  const { attachments } = await collectLocalFiles(typed.map(path => `${root}/${path}`).join('，'), [], within)
  expect(attachments.map(({ name }) => name)).toEqual(['标书.docx'])
  // An empty list allows nothing, whereas leaving `within` out allows everything.
  expect(await collectLocalFiles(join(root, '成果/标书.docx'), [], [])).toEqual({ attachments: [], partly: [] })
})
