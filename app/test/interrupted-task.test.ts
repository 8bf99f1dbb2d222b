import { expect, test } from 'vitest'
import type { IpcResult } from '../src/shared/ipc-result'
import { startApplication } from './support/application'
import { startModelServer } from './support/model-server'

function answered<T>(answer: IpcResult<T>): T {
  if (!answer.ok) throw new Error(answer.error.message)
  return answer.value
}

test.each(['kill', 'stop'] as const)(
  'a task in the middle of a step survives a %s with what it had written, and goes on',
  async end => {
    await using server = await startModelServer([['第一章 ', '总则', { stall: true }], '完成'])
    const application = await startApplication()
    const { baseURL } = server
    await application.request('modelSave', {
      name: '测试',
      provider: 'test',
      model: 'm',
      baseURL,
      apiKey: 'sk-test',
      standalone: true,
    })
    await application.request('taskStart', { mode: 'manual', message: '写标书' })
    await expect.poll(() => server.requests.length).toBe(1)
    const [{ id }] = answered(await application.request('taskList'))
    await expect
      .poll(() => JSON.stringify(application.readRecord(`taskdetail:__guest__:${id}`) ?? {}))
      .toContain('总则')
    await application[end]()
    await application.start()

    const read = async () => answered(await application.request('taskGet', id))
    expect(await read()).toMatchObject({
      status: 'failed',
      error: expect.stringContaining('上次运行在步骤执行过程中被异常中断'),
      steps: [{ status: 'failed', output: '第一章 总则' }],
    })
    await application.request('taskStart', { mode: 'manual', message: '继续', continueTaskId: id })
    await expect.poll(async () => (await read()).status).toBe('done')
    expect((await read()).steps.map(({ index, output }) => [index, output])).toEqual([
      [0, '第一章 总则'],
      [1, '完成'],
    ])
    expect(server.requests[1]!.body.messages[0]!.content).toContain('第一章 总则')
  },
)
