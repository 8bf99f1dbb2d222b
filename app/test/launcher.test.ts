/** What an installed copy is started by on Linux, with a runtime that only tells what it was given. */
import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scratchDir } from './support/scratch'

// Each row gives the programs that the system has, the PYTHON that the user has set, and the
// PYTHON that the runtime must receive. An empty result means that the launcher has set none.
test.runIf(process.platform === 'linux').each([
  ['a system without "python" gets python3', [], undefined, 'python3'],
  ['a system with "python" keeps it', ['python'], undefined, ''],
  ["the user's choice stands", [], '/opt/python', '/opt/python'],
])('%s', (_, programs, PYTHON, expected) => {
  const folder = scratchDir()
  const runtime = join(folder, 'resources/runtime')
  mkdirSync(runtime, { recursive: true })
  writeFileSync(join(runtime, 'node'), '#!/bin/sh\nprintf %s "$PYTHON"', { mode: 0o755 })
  // An empty file is enough, as it has to be found but is not run.
  for (const name of programs) writeFileSync(join(folder, name), '', { mode: 0o755 })
  // PATH holds nothing but this folder, which keeps a Python of the real machine from deciding the
  // result. The launcher's two helper programs must therefore be linked into it.
  for (const name of ['dirname', 'readlink']) symlinkSync(join('/usr/bin', name), join(folder, name))
  const launcher = join(folder, 'oltrane')
  copyFileSync(join(import.meta.dirname, '../../scripts/installer/launcher.sh'), launcher)

  const env = { PATH: folder, HOME: folder, PYTHON }
  expect(execFileSync('/bin/sh', [launcher], { env, encoding: 'utf8' })).toBe(expected)
})
