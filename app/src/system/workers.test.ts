/*
 * With process.exit and process.kill replaced by spies, this checks that a thread begun from
 * another's exit handler during leaveProcess ends too, before the deadline.
 */
import { expect, test, vi } from 'vitest'
import { leaveProcess, startWorker } from './workers'

test('at the end of the process, threads end that others begin in the place of those which were ended', async () => {
  const [exit, kill] = (['exit', 'kill'] as const).map(name => vi.spyOn(process, name).mockReturnValue(true as never))
  const begin = () => startWorker('document-text', { kind: 'docx-series' })
  begin().once('exit', begin)
  await leaveProcess()
  expect(exit).toHaveBeenCalledWith(0)
  expect(kill).not.toHaveBeenCalled()
})
