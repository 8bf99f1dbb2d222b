/** What tasks say that they have cost, against the provider's own books, on both kinds of connection. */
import { expect, onTestFinished, test } from 'vitest'
import { callTools, type ModelRequest, type Piece, startModelServer } from './support/model-server'
import { startOwnBackend } from './support/own-backend'
import { taskRunner } from './support/task-runner'

/** A provider that counts each request, and a runner on it. */
async function bookedTasks(road: string, script: (request: ModelRequest) => Piece[]) {
  // Every request adds to this one object, which is also handed to the test. Spreading it in an
  // assertion therefore copies the sums as they stand at that moment.
  const books = { input: 0, output: 0, total: 0 }
  const server = await startModelServer(request => {
    // The prompt count grows with the request's index, 1000 for the first, 2000 for the second and
    // so on, so a request that is left out or counted twice changes the sum.
    const [prompt_tokens, completion_tokens] = [1000 * (request.index + 1), 7]
    const pieces = script(request)
    books.input += prompt_tokens
    books.output += completion_tokens
    books.total = books.input + books.output
    return [{ usage: { prompt_tokens, completion_tokens } }, ...pieces]
  })
  onTestFinished(() => server.close())
  // The standalone road gives the runner the model server directly. The other one starts a
  // backend, saves a model that points at the same server and takes it back as the active one, so
  // both roads are measured against the same books.
  if (road === 'standalone') return { ...taskRunner(server), books, server }
  const { manager, dsh, models } = await startOwnBackend()
  await models.save({ name: '甲', provider: 'p', model: 'm', apiKey: 'key', baseURL: server.baseURL })
  return { ...taskRunner({ model: models.getActive()!, deps: { dsh, backendManager: manager } }), books, server }
}

const save = (index: number) => callTools(['save_file', { path: `${index}.md`, content: '甲' }])

test.each(['standalone', 'routed'])('%s: tool rounds, resumes and rounds of a task add up', async road => {
  const { finish, books, server } = await bookedTasks(road, ({ index }) => {
    if (index < 4) return save(index)
    // Cut at its limit, and continued.
    return index === 4 ? ['写到', { finish: 'length' }] : ['完成']
  })
  const first = await finish({ message: '写标书', skillIds: ['写作'] })
  // Four saves, the answer that was cut and its continuation make six requests at the least.
  expect(server.requests.length).toBeGreaterThan(5)
  expect(first.totalTokens).toEqual({ ...books, estimated: false })
  // The books are not reset between the rounds, so the total of the continued task has to cover
  // the first round as well as the second.
  const second = await finish({ message: '再写', skillIds: ['写作'], continueTaskId: first.id })
  expect(second.totalTokens).toEqual({ ...books, estimated: false })
})

test.each(['standalone', 'routed'])('%s: a step that fails or is stopped has cost what it has cost', async road => {
  const { run, finish, seen, server } = await bookedTasks(road, ({ index }) => {
    // Request 0 has saved a file and cost 1000 prompt tokens. The sum can only exceed 1000 if
    // something is added for this failed request.
    if (index === 1) return [{ error: '内容违规' }]
    const written = {
      call: 0,
      id: 'c',
      name: 'save_file',
      arguments: `{"path":"a.md","content":"${'很长'.repeat(500)}`,
    }
    return index === 3 ? [written, '写了很久', { stall: true }] : save(index)
  })
  const failed = await finish({ message: '写标书', skillIds: ['写作'] })
  expect(failed.status).toBe('failed')
  // The second answer broke off before its count: it is estimated, and the sum is marked.
  expect(failed.totalTokens).toMatchObject({ estimated: true })
  expect(failed.totalTokens.input).toBeGreaterThan(1000)

  const task = run.startTask({ mode: 'manual', message: '再写', skillIds: ['写作'] })
  // Two requests belong to the failed task and two to this one. Waiting for the written text as
  // well makes sure that the stop falls in the middle of the stalled answer.
  await expect.poll(() => server.requests.length).toBe(4)
  await expect.poll(() => JSON.stringify(run.getTask(task.id).steps[0]!.events)).toContain('写了很久')
  await run.stopTask(task.id)
  await seen(task.id, 'taskEnd')
  // The first request of this task, index 2, was booked with 3000 prompt tokens, so anything above
  // that is the share of the stopped one.
  await expect.poll(() => run.getTask(task.id).totalTokens.input).toBeGreaterThan(3000)
  const { input, output, total, estimated } = run.getTask(task.id).totalTokens
  expect([total, estimated]).toEqual([input + output, true])
  // Most of it stood in a call that never came to its end.
  expect(output).toBeGreaterThan(500)
})
