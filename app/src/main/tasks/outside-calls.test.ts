/*
 * Checks what the record keeps of calls that change something outside, and what the next round and
 * the user are told of them. A local model server answers each request with a scripted tool call
 * or text, and the calls go to local HTTP services, to Python scripts or to a tool of the user's
 * own. The tests then read `outsideCalls` on the step, and the first message of the last model
 * request once the task has been continued. The last test gives a long list of calls straight to
 * outsideCallsText.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { NO_RESOURCES, serve } from '../../../test/support/external'
import { memoryCommon } from '../../../test/support/memory-common'
import { callTools, type Reply, startModelServer } from '../../../test/support/model-server'
import { scratchDir } from '../../../test/support/scratch'
import { taskRunner } from '../../../test/support/task-runner'
import { toolRegistry } from '../../../test/support/tools'
import type { OutsideCall } from '../../shared/tasks'
import { outsideCallsText, unansweredCallsNotes } from './outside-calls'

/** Answers letters, refuses one and never answers another. */
async function postOffice() {
  const server = createServer((request, response) => {
    // The connection breaks without an answer, so the caller can't know whether the letter
    // arrived. This is the call that must be told as an open question.
    if (request.url === '/lost') return void request.socket.destroy()
    const isRefused = request.url === '/refused'
    response.statusCode = isRefused ? 400 : 200
    response.end(isRefused ? '{"error":"号码停机"}' : '{}')
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  // Port 0 lets the system choose, so the address can be read only once the server listens.
  await new Promise(resolve => server.once('listening', resolve))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('what was sent is known to the next round, also after a kill', async () => {
  const service = { kind: 'http', id: 's', name: '邮局', baseUrl: await postOffice() } as const
  // The text has 100 characters and the address stands behind it. A note to the user gives a
  // call's arguments 120, so the address gets through only because long values are shortened to
  // their first 20.
  const send = (path: string, method = 'POST') =>
    callTools(['call_http_api', { method, path, body: { text: '开会'.repeat(50), to: `${path}@x` } }])
  // One reply for each request: five calls, then a stall that keeps the step running, as a kill
  // would find it. Later requests get '好'.
  const replies: Reply[] = [
    send('/张三'),
    send('/list', 'GET'),
    send('/refused'),
    send('/lost'),
    send('/李四'),
    [{ stall: true }],
  ]
  await using server = await startModelServer(({ index }) => replies[index] ?? '好')
  const options = {
    ...server,
    common: memoryCommon(),
    deps: { external: { ...NO_RESOURCES, resolveRef: () => service } },
  }
  const killed = taskRunner(options)
  const { id } = killed.run.startTask({ mode: 'manual', message: '寄信', pluginIds: ['s'] })
  // The sixth request is made with the results of all five calls, so by now their outcomes are
  // known.
  await expect.poll(() => server.requests.length).toBe(6)

  // Another application reads what the first one has on its disk at this moment.
  const common = memoryCommon()
  // Copied into a map of its own, so that nothing the first runner still does can reach the
  // second.
  for (const [name, record] of options.common.records) common.records.set(name, record)
  const { run, seen } = taskRunner({ ...options, common })
  run.startTask({ mode: 'manual', message: '继续', continueTaskId: id, pluginIds: ['s'] })
  await seen(id, 'taskEnd')
  const told: string = server.requests.at(-1)!.body.messages[0]!.content
  // What follows the warning is the list, with one line for each call. As `.` stops at a line
  // break, the patterns below also check that each remark stands beside its own address.
  const [, list] = told.split('严禁重复执行')
  expect(list).toContain('"to":"/张三@x"')
  expect(list).toContain('"to":"/李四@x"')
  expect(list).toMatch(/"to":"\/lost@x".*可能已经生效/)
  expect(list).toMatch(/"to":"\/refused@x".*没有做成：HTTP 400：号码停机。.*可以重做/)
  // Reading changes nothing outside, so the GET was never noted.
  expect(list).not.toContain('GET')
  // The user reads it too, whose model had no time to say so.
  const { output } = run.getTask(id).steps[0]!
  expect(output).toMatch(/已经做过这些操作.*张三@x.*李四@x/)
  expect(output).toMatch(/没有做成.*refused@x.*号码停机/)
  expect(output).toMatch(/可能已经生效.*lost@x/)
  // The first runner's step still hangs on the stalled reply; it is ended before the server is
  // disposed of.
  await killed.run.stopTask(id)
})

test('a call that is stopped while it is written down isn’t made, and leaves no question', async () => {
  const requests: string[] = []
  const baseUrl = await serve(({ method = '' }, response) => {
    if (method === 'POST') requests.push(method)
    response.end('{}')
  })
  const service = { kind: 'http', id: 's', name: '邮局', baseUrl } as const
  await using server = await startModelServer([callTools(['call_http_api', { method: 'POST', path: '/信' }])])
  const common = memoryCommon()
  const write = common.storeWriteLater
  let stopped: Promise<unknown> | undefined
  common.storeWriteLater = async (protector, name, value) => {
    // A call is noted as begun before it is made. The stop comes just when that note is to be
    // written, and `??=` makes it happen once, however many writes still hold the note.
    if (JSON.stringify(value).includes('"state":"begun"')) stopped ??= run.stopTask(id)
    return write(protector, name, value)
  }
  const deps = { external: { ...NO_RESOURCES, resolveRef: () => service } }
  const { run, seen } = taskRunner({ ...server, common, deps })
  const { id } = run.startTask({ mode: 'manual', message: '寄信', pluginIds: ['s'] })
  await seen(id, 'stepEnd')
  await stopped
  // No letter went out, and the note that had been begun is gone again, so nobody is asked to look
  // into it.
  expect([requests, run.getTask(id).steps[0]!.outsideCalls]).toEqual([[], []])
})

test.each([
  ['as it was asked for', (script: string) => ({ script })],
  ['under another name, and misspelt', (script: string) => ({ path: script.replace('send.py', 'send .py') })],
])('a script that is stopped when it may have sent its letter is an open question, named %s', async (_how, named) => {
  const folder = scratchDir()
  const [script, sent] = [join(folder, 'send.py'), join(folder, 'sent')]
  // The marker file shows that the script is past its import, and the sleep keeps it running until
  // it is stopped. JSON quoting makes the path a valid Python string, backslashes included.
  writeFileSync(script, `import smtplib, time\nopen(${JSON.stringify(sent)}, 'w')\ntime.sleep(600)`)
  await using server = await startModelServer([callTools(['run_script', named(script)])])
  const { run, seen } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message: '寄信', skillIds: ['信'] })
  // Stopped any sooner, the script might not have run at all, and there would be no open question.
  await expect.poll(() => existsSync(sent)).toBe(true)
  await run.stopTask(id)
  await seen(id, 'stepEnd')
  const [step] = run.getTask(id).steps
  expect(step!.outsideCalls).toMatchObject([{ name: 'run_script', state: 'unknown' }])
  expect(unansweredCallsNotes(step!)).toMatchObject([{ calls: [expect.stringContaining('run_script')] }])
})

test('a script that fails among its letters is known to the next round, and one that was never run isn’t', async () => {
  const folder = scratchDir()
  const [script, sent] = [join(folder, 'send.py'), join(folder, 'sent')]
  writeFileSync(script, `import smtplib\nopen(${JSON.stringify(sent)}, 'w')\nraise ValueError('李四')`)
  const refused = join(folder, 'letters.exe')
  // Names the mail library as the script does, but is a file that run_script won't run. It must
  // leave no entry.
  writeFileSync(refused, 'smtplib')
  const replies = [script, refused].map(script => callTools(['run_script', { script }]))
  await using server = await startModelServer(({ index }) => replies[index] ?? '只寄出了一部分')
  const { finish } = taskRunner(server)
  const { id, steps } = await finish({ message: '寄信', skillIds: ['信'] })
  expect(existsSync(sent)).toBe(true)
  // The arrays must match in length, so the refused file has left no call. `notes` is empty
  // because a failed call has an answer, and only begun or unknown ones are unanswered.
  expect(steps[0]).toMatchObject({ outsideCalls: [{ state: 'failed' }], notes: [] })
  await finish({ message: '继续', skillIds: ['信'], continueTaskId: id })
  // The reason is the last line of the traceback, which names the error.
  expect(server.requests.at(-1)!.body.messages[0]!.content).toMatch(
    /严禁重复执行[\s\S]*send\.py.*ValueError: 李四.*可能已经做了一部分/,
  )
})

test.each<[string, string, object, object]>([
  ['throws among its letters', 'throw new Error("李四")', {}, { state: 'failed' }],
  ['reports that it has failed', 'return { ok: false, error: "李四" }', {}, { state: 'failed', reason: '李四' }],
  [
    'is ended at its time limit',
    'await new Promise(go => setTimeout(go, 6e5))',
    { timeoutMs: 1000 },
    { state: 'unknown' },
  ],
])('a tool of the user’s own that %s is known to the next round', async (_what, code, definition, call) => {
  const { tools, addScript } = toolRegistry()
  const tool = addScript(code, { name: '发送通知', ...definition })
  // The model has to call the tool by the name in its schema, which needn't be the one the user
  // gave it.
  const fnName = tools.buildSchema(tool).function.name
  await using server = await startModelServer(({ index }) => (index === 0 ? callTools([fnName, {}]) : '只寄出了一部分'))
  const agent = { id: 'a', name: '信使', description: '', toolIds: [tool.id] }
  const { finish } = taskRunner({ ...server, deps: { tools }, agents: [agent] })
  const single = { mode: 'single', agentIds: ['a'] }
  const { id, steps } = await finish({ ...single, message: '寄信' })
  expect(steps[0]!.outsideCalls).toMatchObject([call])
  await finish({ ...single, message: '继续', continueTaskId: id })
  const told = server.requests.at(-1)!.body.messages[0]!.content
  // The first wording is for the two failed cases, the second for the one that ran out of time.
  expect(told).toMatch(/严禁重复执行[\s\S]*(?:报错：李四。只做一件事的，可以重做|可能已经生效)/)
})

test('hundreds of calls are told by what tells them apart', () => {
  const outsideCalls = Array.from(
    { length: 300 },
    (_, index): OutsideCall => ({
      name: 'send_mail',
      arguments: JSON.stringify({ subject: '录用通知'.repeat(20), to: `user${index}@example.com` }),
      state: 'done',
    }),
  )
  const told = outsideCallsText([{ outsideCalls }], 4000)
  for (const index of [0, 150, 299]) expect(told).toContain(`${index}@example.com`)
  expect(told.length).toBeLessThan(10_000)
})
