/*
 * Checks in which order Pythons are considered and that only one that prints its place is taken.
 * The order is asked of a made-up Windows machine, described by a list of files. The search itself
 * runs on real folders with small shell scripts named `python`, while `PYTHON` and `PATH` are
 * replaced for the length of the test.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchDir } from '../../test/support/scratch'
import { findPython, lookForPython, pythonCandidates } from './python'

test('on Windows: the search path, then the launcher, then where the installer puts it, the newest first', () => {
  const python = 'C:\\Users\\张三\\AppData\\Local\\Programs\\Python'
  const files = [
    'C:\\Python39\\python.exe',
    'C:\\Windows\\py.exe',
    'D:\\tools\\python.exe',
    ...['Python39', 'Python313-arm64', 'Python310'].map(name => `${python}\\${name}\\python.exe`),
    'C:\\Program Files\\Python312\\python.exe',
  ]
  // The `.` in `PATH` is dropped for not being absolute, and `C:\Python39` is in no folder that is
  // looked at.
  const candidates = pythonCandidates({
    path: win32,
    env: {
      PATH: '.;C:\\Windows;D:\\tools',
      LOCALAPPDATA: 'C:\\Users\\张三\\AppData\\Local',
      ProgramFiles: 'C:\\Program Files',
    },
    exists: file => files.includes(file),
    namesIn: folder =>
      files
        .filter(file => win32.dirname(win32.dirname(file)) === folder)
        .map(file => win32.basename(win32.dirname(file))),
  })
  // Versions compare as numbers and across both install folders: 13, 12, 10, 9. As text, 9 would
  // come first.
  expect(candidates.map(({ program }) => program)).toEqual([
    'D:\\tools\\python.exe',
    'C:\\Windows\\py.exe',
    `${python}\\Python313-arm64\\python.exe`,
    'C:\\Program Files\\Python312\\python.exe',
    `${python}\\Python310\\python.exe`,
    `${python}\\Python39\\python.exe`,
  ])
})

test('one that doesn’t start is passed over, at the start and at the first use', async () => {
  const folder = scratchDir()
  const program = (path: string, text: string) => {
    mkdirSync(join(folder, path))
    writeFileSync(join(folder, path, 'python'), `#!/bin/sh\n${text}`)
    chmodSync(join(folder, path, 'python'), 0o755)
    return join(folder, path)
  }
  // It prints to the error output only, and an empty standard output is what rules it out.
  const stub = program('stub', 'echo "Python was not found" >&2; exit 49')
  const real = program('real', `printf ${folder}/real/python`)
  // A name in `PYTHON` would be returned at once, without any search.
  vi.stubEnv('PYTHON', '')
  vi.stubEnv('PATH', stub)
  expect(findPython()).toBe('python')
  vi.stubEnv('PATH', `${stub}:${real}`)
  expect(findPython()).toBe(join(real, 'python'))
  // This searches again by the asynchronous way and replaces the remembered answer.
  await lookForPython()
  expect(findPython()).toBe(join(real, 'python'))
  vi.unstubAllEnvs()
})
