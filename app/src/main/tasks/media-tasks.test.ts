/*
 * Drives picture and video tasks as the page does, starting them and then reporting patches, and
 * checks which patches the record takes. A patch counts for the step it names, and for the task
 * only while that step's round is the current one. A second runner over the same `common` stands
 * for the application after a restart: it has just the records that the first one left.
 */
import { expect, test } from 'vitest'
import { startModelServer } from '../../../test/support/model-server'
import { taskRunner } from '../../../test/support/task-runner'

test('a late patch changes neither a stopped step, nor the round that runs, nor a chat agent’s', async () => {
  await using server = await startModelServer(['续写'])
  const { run, finish, common } = taskRunner({ baseURL: server.baseURL })
  const start = (continueTaskId?: string) =>
    run.startVideoTask({ message: '夜景', images: continueTaskId ? [] : ['/a.png'], continueTaskId })
  const { id: taskId } = start()
  const patch = (stepIndex: number | undefined, status: 'done' | 'failed') =>
    run.updateVideoTask(taskId, { taskId, stepIndex, status, resultPath: `/${stepIndex}.mp4` })
  await run.stopTask(taskId)
  expect(patch(0, 'done')).toMatchObject({ status: 'stopped', steps: [{ status: 'stopped' }], artifactsByRound: null })

  start(taskId)
  // This round brings no images, so the first round's a.png stays attached.
  expect(start(taskId)).toMatchObject({ round: 3, stepIndex: 2, attachments: [{ name: 'a.png', kind: 'image' }] })
  expect(patch(1, 'done')).toMatchObject({ status: 'running', artifactsByRound: { 2: [{ name: '1.mp4' }] } })
  // The two characters of 夜景 are estimated at 3 tokens, and continuing adds nothing to the total.
  expect(patch(2, 'done')).toMatchObject({ status: 'done', resultPath: '/2.mp4', totalTokens: { input: 3 } })

  run.startTask({ mode: 'manual', message: '写解说', continueTaskId: taskId })
  // Without an index the patch falls to the last step, which is now the chat agent's.
  expect(patch(undefined, 'failed').status).toBe('running')
  await expect.poll(() => run.getTask(taskId)).toMatchObject({ status: 'done', finalText: '续写' })
  expect(server.requests[0]!.body.messages[0]!.content).toContain('已生成并下载到本地：/2.mp4')

  const { id } = start()
  await finish({})
  expect(taskRunner({ common }).run.getTask(id)).toMatchObject({ status: 'failed', steps: [{ status: 'failed' }] })
})

test.each([
  [
    'the number under which the vendor has it',
    { output: '任务号 7' },
    { status: 'failed', steps: [{ output: '任务号 7' }] },
  ],
  ['its end', { status: 'done' as const, resultPath: '/a.mp4' }, { status: 'done', resultPath: '/a.mp4' }],
])('a kill right after a run has reported %s takes nothing back', (_what, patch, kept) => {
  const { run, common } = taskRunner()
  const { id: taskId } = run.stored(run.startVideoTask({ message: '夜景' }))
  // Nothing is awaited after the patch, so it must be in the records at once.
  run.updateVideoTask(taskId, { taskId, ...patch })
  expect(taskRunner({ common }).run.getTask(taskId)).toMatchObject(kept)
})
