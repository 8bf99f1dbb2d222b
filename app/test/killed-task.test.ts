/*
 * Kills a separate program in the middle of a step and then opens its data folder from the test's
 * own process, without a window. The model server stalls after a partial answer, which keeps the
 * step open until the kill. The services made afterwards must find the task failed with its text
 * kept, and continue it by its id. The program has to be gone before they are made, since both use
 * the same folder.
 */
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { bareServices } from './support/bare-services'
import { startModelServer } from './support/model-server'
import { startProgram } from './support/program'
import { scratchDir } from './support/scratch'

test('a task that was killed in the middle of a step keeps what it had written, and goes on', async () => {
  const userDataDir = scratchDir()
  await using server = await startModelServer([['第一章 ', '总则', { stall: true }], '完成'])
  const program = await startProgram('support/working-program.ts', [userDataDir, server.baseURL])
  await expect.poll(() => server.requests.length, { timeout: 10_000 }).toBe(1)
  // The save that follows the beginning of a step has happened by then.
  await wait(1000)
  program.kill('SIGKILL')
  await once(program, 'exit')

  const { run } = bareServices(userDataDir)
  onTestFinished(() => run.dispose())
  const { id } = run.listTasks()[0]!
  expect(run.getTask(id)).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('上次运行在步骤执行过程中被异常中断'),
    steps: [{ status: 'failed', output: '第一章 总则' }],
  })
  run.startTask({ mode: 'manual', message: '继续', continueTaskId: id })
  await expect.poll(() => run.getTask(id).status).toBe('done')
  // The continued step holds the new answer alone, while the earlier text reaches the model in the
  // first message.
  expect(run.getTask(id).steps.map(({ index, output }) => [index, output])).toEqual([
    [0, '第一章 总则'],
    [1, '完成'],
  ])
  expect(server.requests[1]!.body.messages[0]!.content).toContain('第一章 总则')
})
