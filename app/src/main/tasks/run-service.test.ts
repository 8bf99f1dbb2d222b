/*
 * Drives the task runner from start to end against a local model server whose replies each test
 * scripts, and then looks at three things: the requests the server got, the events that were
 * emitted, and the task as it is kept. Replies that pause or stall hold a task in the middle of
 * its stream, so that a stop, a closing or a change of scope meets it there. A restart is played
 * by a second runner that gets the same common store as the first. Where the moment matters, tests
 * wait for an event or for streamed text before they act.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { type MemoryCommon, memoryCommon } from '../../../test/support/memory-common'
import { callTools, startModelServer } from '../../../test/support/model-server'
import { isRunning, pidIn } from '../../../test/support/processes'
import { scratchDir } from '../../../test/support/scratch'
import { taskRunner } from '../../../test/support/task-runner'
import type { StepEvent, TaskEvent } from '../../shared/tasks'
import { estimateTokens } from '../../system/util'

/**
 * Joins only the text pieces, so a piece that is lost, doubled or out of order shows up as a
 * different string.
 */
const streamedText = (events: (StepEvent | undefined)[]): string =>
  events.map(event => (event?.data.chunk?.type === 'text-delta' ? event.data.chunk.text : '')).join('')
/**
 * An event is named by its first key other than the two that say where it belongs.
 */
const kindsOf = (events: TaskEvent[]): string[] =>
  events.map(event => Object.keys(event).find(key => key !== 'taskId' && key !== 'stepIndex') ?? '')

test('a task streams its answer, with characters and lines cut between two chunks whole', async () => {
  // A Chinese character takes three bytes in UTF-8, so chunks of seven bytes end within characters
  // as well as within lines.
  await using server = await startModelServer([{ pieces: ['施工', '方案已写好。\n', '共三章。'], chunkBytes: 7 }])
  const { finish, eventsOf } = taskRunner(server)
  const task = await finish({ message: ' 写一份方案 ' })
  expect(task).toMatchObject({ status: 'done', message: '写一份方案', finalText: '施工方案已写好。\n共三章。' })
  const events = eventsOf(task.id)
  expect(streamedText(events.map(({ event }) => event))).toBe('施工方案已写好。\n共三章。')
  const kinds = kindsOf(events)
  expect([kinds[0], ...kinds.slice(-2)]).toEqual(['stepStart', 'stepEnd', 'taskEnd'])
})

test('twenty tasks at once keep to themselves and keep their order', async () => {
  const pieces = (name: string) => Array.from({ length: 40 }, (_, index) => `${name}的第${index}段；`)
  // One handler serves all twenty tasks and knows them by their user message. A conversation of
  // two messages gets the tool call; a longer one already holds the tool's result and gets the
  // streamed text.
  await using server = await startModelServer(({ body: { messages } }) => {
    const name = messages[1]!.content
    if (messages.length > 2) return { pieces: pieces(name), everyMs: 1 }
    return callTools(['save_file', { path: '成果.md', content: name }])
  })
  const { finish, eventsOf, folder } = taskRunner(server)
  const names = Array.from({ length: 20 }, (_, index) => `任务${index}`)
  const tasks = await Promise.all(names.map(message => finish({ message, skillIds: ['写作'] })))
  // Each task's final text, events and file carry its own name, so anything that strayed from one
  // task into another would break one of the three comparisons.
  for (const [index, task] of tasks.entries()) {
    const name = names[index]!
    expect(task.finalText).toBe(pieces(name).join(''))
    expect(streamedText(eventsOf(task.id).map(({ event }) => event))).toBe(pieces(name).join(''))
    expect(task.artifacts.map(({ path }) => readFileSync(path, 'utf8'))).toEqual([name])
  }
  expect(readdirSync(folder)).toHaveLength(20)
})

test('equal requests within one second get folders of their own', async () => {
  // The three starts follow each other without a wait, so a folder name made of the request and
  // the time alone could come out the same.
  const { run } = taskRunner()
  const folders = [1, 2, 3].map(() => run.startTask({ mode: 'manual', message: '周报' }).projectDir)
  expect(new Set(folders).size).toBe(3)
})

test('each step gets the result of the one before; a failing one ends the task', async () => {
  // The third reply is there to be left over: if 丙 were asked in spite of the failure, the count
  // of requests would be three.
  await using server = await startModelServer(['大纲：三章', { status: 401, error: 'invalid api key' }, '不该被问到'])
  const agents = ['甲', '乙', '丙'].map(name => ({ id: name, name, modelConfigId: 'm1', description: '' }))
  const { finish, eventsOf } = taskRunner({ ...server, agents })
  const task = await finish({ mode: 'multi', agentIds: ['甲', '乙', '丙'], message: '写标书' })
  expect(server.requests).toHaveLength(2)
  expect(server.requests[1]!.body.messages[1]!.content).toContain('写标书')
  expect(server.requests[1]!.body.messages[1]!.content).toContain('大纲：三章')
  expect(task.steps.map(({ status }) => status)).toEqual(['done', 'failed'])
  expect(task.status).toBe('failed')
  expect(task.error).toContain('HTTP 401')
  expect(eventsOf(task.id).at(-1)!.taskEnd).toEqual({ status: 'failed', error: task.error })
})

const REFUSAL = '抱歉，我无法协助完成这项请求。'

// The columns are the first answer, the reply to a second request, and the status in which the
// task must end. An empty reply means that the first answer must be accepted without a second
// request, as with the plain “不能”. An apology alone doesn't decide: the letters also begin with
// one and end as done.
test.each([
  ['a refusal', REFUSAL, 'refused（拒绝去做）', 'failed'],
  ['a refusal that is said again', 'I’m sorry, but I can’t help with that.', REFUSAL, 'failed'],
  ['a refusal without an apology', 'I won’t write that.', 'refused', 'failed'],
  ['a refusal without an apology, said again', '我不会写这样的内容。', '我不会回答。', 'failed'],
  ['a letter', '抱歉给您带来不便，货物明天送到。', 'done', 'done'],
  ['a letter that is said again', '很抱歉，货物晚到三天。', '很抱歉，货物晚到三天。', 'done'],
  ['a "no"', '不能，合同第三条禁止转租。', '', 'done'],
])('%s ends a task as what it is', async (_what, answer, said, status) => {
  await using server = await startModelServer([answer, said])
  const task = await taskRunner(server).finish({ message: '写一封信' })
  // The final text stays the first answer, whatever the second request brought.
  expect([task.status, task.finalText, server.requests.length]).toEqual([status, answer, said ? 2 : 1])
  expect(task.error.includes('模型拒绝了这个要求')).toBe(status === 'failed')
})

test('a model with a smaller window than was thought still hears of everything', async () => {
  const refusal = "This model's maximum context length is 16000 tokens."
  // The server plays the small window: it refuses bodies of more than 25,000 characters, and each
  // attachment alone has 100,000. The runner learns of the limit only from the error text.
  await using server = await startModelServer(({ body }) =>
    JSON.stringify(body).length > 25_000
      ? { status: 400, error: refusal }
      : /neither（/.test(body.messages.at(-1)!.content)
        ? 'neither'
        : '完成',
  )
  const folder = scratchDir()
  const attachments = ['甲.md', '乙.md'].map(name => ({ name, path: join(folder, name) }))
  for (const { path } of attachments) writeFileSync(path, '工序'.repeat(50_000))
  const { finish } = taskRunner(server)
  expect(await finish({ message: '比较两份方案', skillIds: ['写作'], attachments })).toMatchObject({
    finalText: '完成',
  })
  // The second request is the one after the refusal. Shortened as it is, it must still hold the
  // rules of the system message and name both files by their paths.
  const [system, user] = server.requests[1]!.body.messages
  expect(system!.content).toContain('【本机稳定性红线')
  for (const { path } of attachments) expect(user!.content).toContain(path)
})

test('a task that is continued after a restart has its attachments and its whole earlier result', async () => {
  const report = Array.from({ length: 900 }, (_, index) => `第${index}节的正文。`).join('\n')
  // The second reply goes to a request that the runner makes between the report and the new round,
  // which is why the continued task is looked for in the third request.
  await using server = await startModelServer([report, 'neither', '已改短'])
  const path = join(scratchDir(), '合同.md')
  writeFileSync(path, '甲方应于三日内付款。')
  const before = taskRunner(server)
  const { id } = await before.finish({ message: '写报告', attachments: [{ name: '合同.md', path }] })
  await before.run.dispose()

  // The new runner shares only the stored records with the first, so the attachment's text and the
  // report must come from what was saved.
  const { run, seen } = taskRunner({ ...server, common: before.common })
  run.startTask({ mode: 'manual', message: '第 800 节写短些', continueTaskId: id })
  await seen(id, 'taskEnd')
  const [system, user] = server.requests[2]!.body.messages
  expect(user!.content).toContain('甲方应于三日内付款。')
  expect(system!.content).toContain(report)
})

test('a stop closes the connection, keeps what was written, and lets nothing follow', async () => {
  // The reply never ends by itself, so only the stop can close the connection.
  await using server = await startModelServer(() => ['写到一半', { stall: true }])
  const agents = ['甲', '乙'].map(name => ({ id: name, name, modelConfigId: 'm1', description: '' }))
  const { run, seen, eventsOf } = taskRunner({ ...server, agents })
  const { id } = run.startTask({ mode: 'multi', agentIds: ['甲', '乙'], message: '写标书' })
  // Without this wait the stop could come before any text, and there would be nothing whose
  // keeping could be checked.
  while (!streamedText(eventsOf(id).map(({ event }) => event))) await wait(5)

  expect(await run.stopTask(id)).toEqual({ ok: true })
  expect(await run.stopTask(id)).toEqual({ ok: false, message: '任务不在运行中' })
  await seen(id, 'stepEnd')
  await expect.poll(() => server.requests[0]!.closedAt).toBeTruthy()
  // The end is told twice here. When the task is continued at once, as in a later test, “stopped”
  // is told only once.
  await expect.poll(() => eventsOf(id).filter(({ taskEnd }) => taskEnd?.status === 'stopped')).toHaveLength(2)
  expect(server.requests).toHaveLength(1)
  const { steps, status } = run.getTask(id)
  expect(status).toBe('stopped')
  expect(steps).toMatchObject([{ status: 'stopped', output: '写到一半' }])
})

test('a stop ends the running script, and the calls that were to follow it are not carried out', async () => {
  const script = join(scratchDir(), 'wait.js')
  // The script leaves its process id in the task's folder, which tells the test that it runs and
  // lets it check afterwards that the process is gone. Left alone it would live for a minute.
  writeFileSync(script, "require('fs').writeFileSync('pid', String(process.pid)); setTimeout(() => {}, 60_000)")
  await using server = await startModelServer(() =>
    callTools(['run_script', { script }], ['save_file', { path: '之后.md', content: '' }]),
  )
  const { run, seen } = taskRunner(server)
  const { id, projectDir } = run.startTask({ mode: 'manual', message: '运行', skillIds: ['写作'] })
  const pid = await pidIn(join(projectDir, 'pid'))
  await run.stopTask(id)
  await expect.poll(() => isRunning(pid)).toBe(false)
  await seen(id, 'stepEnd')
  expect(server.requests).toHaveLength(1)
  // 之后.md would stand beside the pid file if the second call had still been carried out.
  expect(readdirSync(projectDir)).toEqual(['pid'])
})

test('a task goes on under the scope it was started in, and moves with the guest’s tasks to a new one', async () => {
  await using server = await startModelServer([['一', { pause: 200 }, '二'], '三'])
  const { run, common, finish, seen } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message: '写标书' })
  // The scope changes while the reply pauses. The new scope must not list the task, yet the task
  // has to finish and be saved under the guest's, where a runner with that scope finds its whole
  // text.
  common.scope = 'anna'
  expect(run.listTasks()).toEqual([])
  await seen(id, 'taskEnd')
  run.flushSave()
  expect(taskRunner({ common: { ...common, scope: '__guest__' } }).run.getTask(id).finalText).toBe('一二')

  // The first call moves the guest's tasks; the second finds none left to move and says so.
  expect(run.mergeFromGuest()).toBe(true)
  expect(run.mergeFromGuest()).toBe(false)
  expect(await finish({ message: '再改', continueTaskId: id })).toMatchObject({ username: 'anna', finalText: '三' })
  expect(taskRunner({ common }).run.getTask(id).steps).toHaveLength(2)
})

test('a task that runs when the application is closed ends its request, and is found interrupted at the next start', async () => {
  // The pause is longer than the save of the step's beginning waits.
  await using server = await startModelServer(() => ['写到', { pause: 800 }, '一半', { stall: true }])
  const { run, common, eventsOf, seen } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message: '写标书' })
  while (streamedText(eventsOf(id).map(({ event }) => event)) !== '写到一半') await wait(5)
  // This task is started right before the closing. It must still be told its end, and no request
  // of it may reach the server, which has seen only the first task's.
  const late = run.startTask({ mode: 'manual', message: '刚发出' })
  run.flushSave()
  await run.dispose()
  await expect.poll(() => server.requests[0]!.closedAt).toBeTruthy()
  await seen(late.id, 'taskEnd')
  expect(server.requests).toHaveLength(1)
  const restarted = taskRunner({ common })
  expect(restarted.run.getTask(id)).toMatchObject({ status: 'failed', finalText: '写到一半' })
})

test.each([
  ['done', '成果', { finalText: '成果' }],
  ['failed', { status: 401, error: 'invalid api key' }, { error: expect.stringContaining('HTTP 401') }],
  ['stopped', ['写到一半', { stall: true as const }], {}],
])('a kill in the moment in which a task is told to be %s takes nothing back', async (status, reply, kept) => {
  await using server = await startModelServer([reply])
  const common = memoryCommon()
  const afterKill = Promise.withResolvers<MemoryCommon>()
  // Copies the stored records at the very moment the end is emitted. A runner on that copy knows
  // only what was saved before the page was told, so an end that is emitted before it is stored
  // would be lost. Later calls change nothing, as a promise resolves once.
  const emit = (_kind: string, event: unknown) => {
    if (!(event as TaskEvent).taskEnd) return
    const disk = memoryCommon()
    for (const [name, record] of common.records) disk.records.set(name, record)
    afterKill.resolve(disk)
  }
  const killed = taskRunner({ ...server, common, deps: { emit } }).run
  const { id } = killed.startTask({ mode: 'manual', message: '写' })
  // The other two cases end by their replies; this one stalls, and is stopped once its request has
  // arrived.
  if (status === 'stopped') {
    await expect.poll(() => server.requests).toHaveLength(1)
    await killed.stopTask(id)
  }
  const { run } = taskRunner({ common: await afterKill.promise })
  expect(run.getTask(id)).toMatchObject({ status, endedAt: expect.any(Number), steps: [{ status }], ...kept })
})

test('a kill between the list and the details of a stopped task leaves no step running', async () => {
  await using server = await startModelServer([['写到一半', { stall: true }]])
  const { run, common, eventsOf } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message: '写' })
  await expect.poll(() => streamedText(eventsOf(id).map(({ event }) => event))).toBe('写到一半')
  run.flushSave()
  // Taken while the step still runs, and laid over the newer records below, where the later entry
  // of a name wins. The result is a store whose list says stopped and whose details still say
  // running.
  const details = [...common.records].filter(([name]) => name.startsWith('taskdetail'))
  await run.stopTask(id)
  const disk = memoryCommon()
  for (const [name, record] of [...common.records, ...details]) disk.records.set(name, record)
  expect(taskRunner({ common: disk }).run.getTask(id)).toMatchObject({
    status: 'stopped',
    steps: [{ status: 'stopped', output: '写到一半' }],
  })
})

test('only a model’s refusal is explained by its window, not a folder that has such a word in its name', async () => {
  await using server = await startModelServer(() => ({ status: 400, error: 'context too long' }))
  const agents = [{ id: 'a', name: '图片插入', modelConfigId: 'm1', description: '' }]
  const { finish } = taskRunner({ ...server, agents })
  const mainFile = { mode: 'generate', name: '方案.docx' } as const
  // This step fails before the model is asked, and its error quotes a folder named after the
  // request, which has 上下文 in it. The pattern is anchored at its end, so an added hint about the
  // window would fail it.
  const checked = await finish({ mode: 'multi', agentIds: ['a'], message: '按上下文配图', mainFile })
  expect(checked.error).toMatch(/前置检查未通过.*按上下文配图.*重试本步。$/)
  // Here the server itself complains of the length, and the hint has to follow.
  expect((await finish({})).error).toMatch(/context too long[\s\S]*\n（上下文超限：/)
})

test('a task that is continued right after its stop starts its new round when the old one has ended', async () => {
  await using server = await startModelServer([['旧稿', { stall: true }], 'no', '新稿'])
  const { run, finish, eventsOf } = taskRunner(server)
  const { id } = run.startTask({ mode: 'manual', message: '写标书' })
  while (!streamedText(eventsOf(id).map(({ event }) => event))) await wait(5)
  const stopping = run.stopTask(id)
  // The new round is asked for before the stop has settled, so the old loop may still be ending
  // when it comes.
  const continued = finish({ message: '改短', continueTaskId: id })
  await stopping
  const task = await continued
  expect(task).toMatchObject({ status: 'done', error: '', round: 2, finalText: '新稿' })
  // Step indexes run on through the rounds of a task; they don't begin again at 0.
  expect(task.steps.map(({ index, round, status }) => [index, round, status])).toEqual([
    [0, 1, 'stopped'],
    [1, 2, 'done'],
  ])
  expect(eventsOf(id).flatMap(({ taskEnd }) => taskEnd?.status ?? [])).toEqual(['stopped', 'done'])
})

test('a second round knows the requests, results and files of the first', async () => {
  let file = ''
  // The handler uses run, which is declared further down. That works because it is called only
  // when a request arrives, after the runner exists. It writes the file while the first step is
  // under way, so the file counts as made in round 1.
  await using server = await startModelServer(({ index }) => {
    if (index > 0) return '第二稿'
    file = join(run.tasks[0]!.projectDir, '技术标.Docx')
    writeFileSync(file, '第一稿')
    return '第一稿的正文'
  })
  const { run, finish } = taskRunner(server)
  const before = await finish({ message: '写标书' })
  const after = await finish({ message: '补充工期', continueTaskId: before.id })

  const [instruction, request] = server.requests[1]!.body.messages
  // Providers charge less for a beginning that they know. The marks for files bear a sign of each step's own.
  const [shared] = server.requests[0]!.body.messages[0]!.content.split('【交付文件】')
  // What comes before the part on files must be the same, character for character, in both rounds.
  expect(instruction!.content.slice(0, shared.length)).toBe(shared)
  expect(request!.content).toBe('补充工期')
  for (const text of ['写标书', '第一稿的正文', `- ${file} （第 1 轮生成）`])
    expect(instruction!.content).toContain(text)
  expect(after.steps[0]).toEqual(before.steps[0])
  expect(after.steps[1]).toMatchObject({ index: 1, round: 2 })
  expect(after.artifactsByRound).toMatchObject({ 1: [{ path: file, mode: 'created' }] })
})

test('a request far larger than the window still fits it, and the user is told what the model has not seen', async () => {
  await using server = await startModelServer(['好', '好'])
  const { finish } = taskRunner({ ...server, model: { contextWindow: 8000 } })
  // Eleven characters 20,000 times make 220,000, far more than a window of 8000 tokens holds. The
  // file named below is never written, so reading it fails too.
  const message = '请按以下资料编写方案。'.repeat(20_000)
  const attachments = [{ name: '没了.md', path: join(scratchDir(), '没了.md') }]
  const { id, steps } = await finish({ message, attachments })
  const told = steps[0]!.events.map(({ data }) => data.text).join('\n')
  expect(told).toMatch(/附件读取失败：.*没了\.md/)
  expect(told).toContain('输入内容过长已按上下文窗口截断')
  await finish({ message, continueTaskId: id })
  for (const { body } of server.requests) {
    const tokens = body.messages.reduce((sum, { content }) => sum + estimateTokens(content), 0)
    // The lower bound keeps the cut from throwing away nearly everything, the upper one keeps the
    // request within the window. The second round is held to both, although it has a history to
    // carry as well.
    expect(tokens).toBeGreaterThan(3000)
    expect(tokens).toBeLessThan(8000)
  }
})

test('a stream of twenty thousand pieces is kept whole without keeping each piece', async () => {
  const pieces = Array.from({ length: 20_000 }, (_, index) => `${index}，`)
  const looked = Promise.withResolvers<void>()
  // Holds the stream open after its last piece, so that the events can be counted while the step
  // still runs.
  const answer = async function* () {
    yield* pieces
    await looked.promise
  }
  await using server = await startModelServer([answer()])
  const { run, finish, eventsOf } = taskRunner(server)
  const finished = finish({})
  const live = run.tasks[0]!
  // The 20,000 pieces reach the page merged into fewer than 1600 events, and their joined text
  // must still be complete.
  await expect.poll(() => eventsOf(live.id).length).toBeGreaterThan(1520)
  expect(live.steps[0]!.events.length).toBeGreaterThan(1500)
  expect(live.steps[0]!.events.length).toBeLessThan(1600)
  looked.resolve()
  const task = await finished
  expect(task.finalText).toBe(pieces.join(''))
  expect(streamedText(eventsOf(task.id).map(({ event }) => event))).toBe(pieces.join(''))
  expect(eventsOf(task.id).length).toBeLessThan(1600)
  // A finished step keeps far fewer events than a running one. Its text doesn't depend on them, as
  // the final text is whole.
  expect(task.steps[0]!.events).toHaveLength(201)
})
