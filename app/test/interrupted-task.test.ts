/*
 * Ends the running application in the middle of work and checks what the next start makes of it.
 * In the first test a model answers in part and stalls; once that part is in the stored record,
 * the application is killed or stopped, and the task is then continued by its id. In the second a
 * script has started a process of its own, which is watched across a kill and a start. Both wait
 * for a trace on disk before ending the application, as the outcome would otherwise depend on
 * timing.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { answered } from './support/answered'
import { startApplication } from './support/application'
import { startModelServer } from './support/model-server'
import { isRunning, pidIn } from './support/processes'
import { scratchDir } from './support/scratch'
import { TEAM_CONNECTION } from './support/team-models'

test.each(['kill', 'stop'] as const)(
  'a task in the middle of a step survives a %s with what it had written, and goes on',
  async end => {
    // The entries answer the requests in turn. The third belongs to the continued step, so the
    // test looks at `requests[2]` for what the model was told.
    await using server = await startModelServer([['第一章 ', '总则', { stall: true }], 'yes', '\n第二章 分则'])
    const application = await startApplication()
    await application.request('modelSave', { ...TEAM_CONNECTION, baseURL: server.baseURL })
    await application.request('taskStart', { mode: 'manual', message: '写标书' })
    await expect.poll(() => server.requests.length).toBe(1)
    const { id } = answered(await application.request('taskList'))[0]!
    // The record may not exist yet. Ending the application before it holds the partial text would
    // leave nothing to recover.
    await expect
      .poll(() => JSON.stringify(application.readRecord(`taskdetail:__guest__:${id}`) ?? {}))
      .toContain('总则')
    await application[end]()
    await application.start()

    const read = async () => answered(await application.request('taskGet', id))
    expect(await read()).toMatchObject({
      status: 'failed',
      error: expect.stringContaining(
        end === 'kill' ? '上次运行在步骤执行过程中被异常中断' : '退出软件时该任务正在执行',
      ),
      steps: [{ status: 'failed', output: '第一章 总则' }],
    })
    await application.request('taskStart', { mode: 'manual', message: '继续', continueTaskId: id })
    await expect.poll(async () => (await read()).status).toBe('done')
    // The interrupted step stays as it was, and the continued one holds the old text followed by
    // the new answer.
    expect((await read()).steps.map(({ index, output }) => [index, output])).toEqual([
      [0, '第一章 总则'],
      [1, '第一章 总则\n第二章 分则'],
    ])
    expect(server.requests[2]!.body.messages).toContainEqual({ role: 'assistant', content: '第一章 总则' })
  },
)

test('a script that ran when the application was killed is ended by the next start, with what it has started', async () => {
  const folder = scratchDir()
  const script = join(folder, 'long.py')
  // The script writes down the number of the process it has started and then waits for it, so both
  // are alive when the application is killed.
  writeFileSync(
    script,
    `import subprocess\nchild = subprocess.Popen(['sleep', '600'])\nopen('${folder}/pid', 'w').write(str(child.pid))\nchild.wait()`,
  )
  // The message matches this pattern and so runs the script; the model's address needs no server.
  const application = await startApplication({ settings: { localCommands: [{ pattern: '跑', script }] } })
  await application.request('modelSave', { ...TEAM_CONNECTION, baseURL: 'http://127.0.0.1:9' })
  await application.request('taskStart', { mode: 'manual', message: '跑' })
  const grandchild = await pidIn(join(folder, 'pid'))
  await application.kill()
  // The kill must have left the process running, or the last check would pass without the start
  // having ended anything.
  expect(isRunning(grandchild)).toBe(true)
  await application.start()
  await expect.poll(() => isRunning(grandchild)).toBe(false)
})
