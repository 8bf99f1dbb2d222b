/*
 * Tables of paths and the answers expected for them. Node's `win32` or `posix` rules are handed
 * in, so both systems are checked on whichever machine runs the tests. Only isFileName takes no
 * such argument: a name has to suit both.
 */
import { posix, win32 } from 'node:path'
import { expect, test } from 'vitest'
import { isBelow, isFileName, isLocalAbsolute, pathKey, samePath } from './paths'

// `C:a.py` depends on the current folder of its drive and `\tools` on the current drive; a share
// is absolute but not local.
test.each([
  ['C:\\tools\\a.py', true, false],
  ['c:/tools/a.py', true, false],
  ['C:a.py', false, false],
  ['\\\\server\\share\\a.py', false, false],
  ['\\tools\\a.py', false, false],
  ['/opt/a.py', false, true],
  ['a.py', false, false],
])('%s is an absolute path on a local drive: Windows %s, elsewhere %s', (file, onWindows, elsewhere) => {
  expect(isLocalAbsolute(file, win32)).toBe(onWindows)
  expect(isLocalAbsolute(file, posix)).toBe(elsewhere)
})

test.each([
  ['letter case and the other slash', win32, 'C:\\Data\\A', 'c:/data/a/', true],
  ['a drive and its root', win32, 'C:\\', 'c:\\\\', true],
  ['letter case elsewhere', posix, '/data/A', '/data/a', false],
  ['a detour', posix, '/data/x/../a//', '/data/a', true],
  ['nothing and nothing', posix, '', '', false],
] as const)('the same path in spite of %s', (_what, path, one, other, same) => {
  expect(samePath(one, other, path)).toBe(same)
})

// Without its separator `C:` would mean the drive's current folder, and `/` would be empty.
test('a root keeps its separator', () => {
  expect(pathKey('C:\\', win32)).toBe('c:\\')
  expect(pathKey('/', posix)).toBe('/')
})

// Comparing beginnings alone would let `data2` pass for `data`, and miss that
// `/data/out/../vault.key` is really `/data/vault.key`.
test.each([
  ['a file in another letter case', win32, 'c:\\data', 'C:\\Data\\a.txt', true],
  ['a neighbour whose name begins the same', win32, 'C:\\data', 'C:\\data2\\a.txt', false],
  ['a file on a drive', win32, 'C:\\', 'C:\\a.txt', true],
  ['a file on another drive', win32, 'C:\\', 'D:\\a.txt', false],
  ['the folder itself', posix, '/data/out', '/data/out/', true],
  ['a path that climbs back out', posix, '/data/out', '/data/out/../vault.key', false],
  ['anything below the root', posix, '/', '/etc/passwd', true],
  ['anything while no folder is named', posix, '', '/etc/passwd', false],
] as const)('isBelow: %s', (_what, path, folder, file, below) => {
  expect(isBelow(folder, file, path)).toBe(below)
})

// Device names count with an extension or a blank behind them, but not as the mere beginning of a
// longer word such as `console`.
test.each([
  ['报告 2.docx', true],
  ['.env', true],
  ['console.log', true],
  ['', false],
  ['..', false],
  ['a:b', false],
  ['tab\there', false],
  ['nul.txt', false],
  ['COM1', false],
  ['con .txt', false],
  ['contents.txt', true],
  ['ends with a dot.', false],
  ['字'.repeat(256), false],
])('isFileName(%j) is %s', (name, expected) => {
  expect(isFileName(name)).toBe(expected)
})
