/** Tasks on a model that the platform's own agent backend calls, with every process and connection as in real use. */
import { expect, test, vi } from 'vitest'
import { type Script, startModelServer } from './support/model-server'
import { startOwnBackend } from './support/own-backend'
import { taskRunner } from './support/task-runner'

async function routedTasks(script: Script) {
  const server = await startModelServer(script)
  const { manager, dsh, models, home } = await startOwnBackend()
  const connection = { name: '甲', provider: 'p', model: 'm', apiKey: 'key', baseURL: server.baseURL }
  await models.save(connection)
  const runner = taskRunner({ model: models.getActive()!, deps: { dsh, backendManager: manager } })
  return {
    ...runner,
    server,
    home,
    async [Symbol.asyncDispose]() {
      runner.run.dispose()
      await server.close()
    },
  }
}

test('the answer streams into the step, and its tokens are the counted ones', async () => {
  await using tasks = await routedTasks([['第一', '章', { usage: { prompt_tokens: 900, completion_tokens: 2 } }]])
  const task = await tasks.finish({ message: '写标书' })
  expect(task).toMatchObject({ status: 'done', finalText: '第一章' })
  const [step] = task.steps
  expect(step!.tokens).toEqual({ input: 900, output: 2, total: 902, estimated: false })
  expect(step!.events.flatMap(({ data }) => (data.chunk?.type === 'text-delta' ? data.chunk.text : []))).toEqual([
    '第一',
    '章',
  ])
})

test('a stop ends the request to the model within a second', async () => {
  await using tasks = await routedTasks([['写到', { stall: true }]])
  const { id } = tasks.run.startTask({ mode: 'manual', message: '写标书' })
  await vi.waitFor(() => expect(tasks.eventsOf(id).some(({ event }) => event?.data.chunk?.text === '写到')).toBe(true))
  const stoppedAt = Date.now()
  await tasks.run.stopTask(id)
  await vi.waitFor(() => expect(tasks.server.requests[0]!.closedAt).not.toBeNull())
  expect(tasks.server.requests[0]!.closedAt! - stoppedAt).toBeLessThan(1000)
  expect(tasks.run.getTask(id)).toMatchObject({ status: 'stopped', steps: [{ status: 'stopped' }] })
})
