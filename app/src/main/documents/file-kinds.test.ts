/*
 * Checks with a named pipe, whose bytes come a second late, that isRealDocx leaves the event loop
 * free while it waits.
 */
import { execFileSync, spawn } from 'node:child_process'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { scratchDir } from '../../../test/support/scratch'
import { isRealDocx } from './file-kinds'

// A pipe keeps its reader waiting until somebody writes, as a server does that hangs.
test.skipIf(process.platform === 'win32')('a document that keeps its reader waiting holds up nobody else', async () => {
  const path = join(scratchDir(), '报告.docx')
  execFileSync('mkfifo', [path])
  spawn('sh', ['-c', 'sleep 1; printf PK > "$0"', path])
  const order: string[] = []
  const asked = isRealDocx(path).then(isReal => order.push(`real: ${isReal}`))
  // One turn is enough: a read that blocked would have put its answer into the list before
  // 'others'.
  await nextTurn()
  order.push('others')
  await asked
  expect(order).toEqual(['others', 'real: true'])
})
