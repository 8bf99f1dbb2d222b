/*
 * Checks that misspelt paths are recognised and rebuilt, both alone and inside longer texts.
 * Windows paths are handed over together with `win32`, so these cases don't depend on the platform
 * of the test run. Where names must come from the disk, a test builds its look-alikes in a scratch
 * folder. Many cases expect an empty result or an unchanged text, since a wrong guess would lead
 * to another file.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join, win32 } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../../test/support/scratch'
import { fixPathsInContent } from './content-paths'
import { canonName, fuzzyExistingPath, pathMismatchHint, repairOutputPath } from './path-repair'

// Of the refused cases, `test文件x` is a different name, the folder itself has nothing after it, and
// `..` is resolved first, which leaves `D:\a.txt` with two parts, no more than the folder has.
test.each([
  ['an inserted blank', 'D:\\Test 文件\\a.txt', 'D:\\test文件\\a.txt'],
  ['slashes', 'd:/test文件/sub/a.txt', 'D:\\test文件\\sub\\a.txt'],
  ['a zero-width space', 'D:\\test\u200b文件\\a.txt', 'D:\\test文件\\a.txt'],
  ['a wide blank', 'D:\\test\u3000文件\\a.txt', 'D:\\test文件\\a.txt'],
  ['a neighbour', 'D:\\test文件x\\a.txt', ''],
  ['another drive', 'E:\\test文件\\a.txt', ''],
  ['the folder itself', 'D:\\TEST文件', ''],
  ['a way out after the folder', 'D:\\Test 文件\\..\\a.txt', ''],
])('a path into D:\\test文件 with %s', (_what, path, repaired) => {
  expect(repairOutputPath(path, 'D:\\test文件', win32)).toBe(repaired)
})

test('a repaired path takes the names that are on the disk, and new names as they were written', () => {
  const root = scratchDir()
  const folder = join(root, '报告（一）')
  mkdirSync(join(folder, 'Data 1'), { recursive: true })
  // `报告(一)` and `data1` match entries once width, blanks and case are set aside. No entry matches
  // `New File.txt`, so it keeps its blank and its capitals.
  expect(repairOutputPath(join(root, '报告(一)', 'data1', 'New File.txt'), folder)).toBe(
    join(folder, 'Data 1', 'New File.txt'),
  )
})

test('the hint names the first part that differs and shows what can not be seen', () => {
  // The comma's width makes no difference, so part 2 passes. Part 3 fails on `枓` against `料`; the
  // zero-width space is ignored in comparing, yet shown in the hint.
  expect(pathMismatchHint('D:\\工作，一\\资\u200b枓\\a.txt', 'D:\\工作,一\\资料', win32)).toBe(
    '（第 3 段不一致：模型给的是「资⟦U+200B⟧枓」，真实目录是「资料」）',
  )
  expect(pathMismatchHint('D:\\', 'D:\\资料', win32)).toContain('截断')
})

test('the search for an existing path leaves a look-alike that does not hold the rest', () => {
  const root = scratchDir()
  mkdirSync(join(root, 'test 文件'))
  mkdirSync(join(root, 'test文件'))
  writeFileSync(join(root, 'test文件', 'Gen.py'), '')
  // `test 文件` exists as written and is tried first, but it is empty, so the search backs out and
  // enters its neighbour.
  expect(fuzzyExistingPath(join(root, 'test 文件', 'gen.py'))).toBe(join(root, 'test文件', 'Gen.py'))
  expect(fuzzyExistingPath(join(root, 'test 文件', 'other.py'))).toBe('')
})

test('the search for an existing path gives up where look-alikes multiply', () => {
  const root = scratchDir()
  const spellings = ['ab', 'a b', 'a  b', 'a   b', 'a    b', 'a     b', 'a      b']
  for (const first of spellings) {
    for (const second of spellings) {
      for (const third of spellings) mkdirSync(join(root, 'ab', first, second, third), { recursive: true })
    }
  }
  const real = join(root, 'a b', 'ab', 'ab', 'ab', 'x.py')
  mkdirSync(dirname(real), { recursive: true })
  writeFileSync(real, '')
  // `ab` exists as written and holds 7 × 7 × 7 = 343 innermost folders without the file. They use
  // up the 300 visits before the search gets to `a b`.
  expect(fuzzyExistingPath(join(root, 'ab', 'ab', 'ab', 'ab', 'x.py'))).toBe('')
  expect(fuzzyExistingPath(join(root, 'a b', 'a b', 'ab', 'ab', 'x.py'))).toBe(real)
})

test('names are the same whatever their width, blanks and case', () => {
  expect(canonName('Ｄata（1），\u200b 甲\ufeff.TXT')).toBe(canonName('data(1),甲.txt'))
})

const folder = 'D:\\work\\测试 文件'

test.each([
  ['written right', `open(r"${folder}\\a.csv")`, `open(r"${folder}\\a.csv")`, 0],
  ['with inserted blanks and in capitals', 'cd D:\\WORK\\测 试  文件', `cd ${folder}`, 1],
  ['broken over two lines, twice', 'D:\\wo\nrk\\测试 文件, d:\\work\\测试 文件', `${folder}, ${folder}`, 2],
  ['escaped for a program', '"D:\\\\work\\\\测试 文件"', '"D:\\\\work\\\\测试 文件"', 0],
  ['without a blank that belongs to it', 'D:\\work\\测试文件', 'D:\\work\\测试文件', 0],
])('a path inside a text: %s', (_what, text, rewritten, fixed) => {
  // The folder is given in two spellings: the first one is expected in the text, and a corrected
  // place counts once.
  expect(fixPathsInContent(text, [folder, folder.toUpperCase()], win32)).toEqual({ content: rewritten, fixed })
})

test.each([
  ['the rest of a longer path', '/var/tmp/Out'],
  ['a web address', 'https://tmp/Out'],
  ['too short to be sure', '/TMP'],
])('a text that only looks like a path from the root: %s', (_what, text) => {
  expect(fixPathsInContent(text, ['/tmp/out', '/tmp']).content).toBe(text)
})

test('a long run of blanks in a text does not hold up the platform', () => {
  // A search that began anew at every blank would take hours.
  const text = `D:\\work\\测试${' '.repeat(5_000_000)}`
  expect(fixPathsInContent(text, [folder], win32).fixed).toBe(0)
})
