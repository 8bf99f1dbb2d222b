/*
 * Starts tasks through the runner and checks what is refused, what is recorded and what a later
 * round still knows. A request passes its checks inside startTask, which throws or returns at
 * once, while the round goes on in the background; finish and seen wait for its end. Where a model
 * has to answer, a local server hands out scripted replies and keeps the requests, so a test can
 * read what the model was told. Tests of a restart give two runners the same memoryCommon, so the
 * second has just the stored records to go by.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { memoryCommon } from '../../../test/support/memory-common'
import { startModelServer } from '../../../test/support/model-server'
import { scratchDir } from '../../../test/support/scratch'
import { taskRunner } from '../../../test/support/task-runner'
import type { WorkflowRecord } from '../../shared/agents/workflows'
import type { SkillRecord } from '../../shared/skills'
import type { StartTaskParams } from '../../shared/tasks'
import { renderDocxFromMd } from '../documents/markdown-to-word'

/**
 * Id and name are the same, so a refusal that names an agent can be matched by its id. 丁, which
 * some cases ask for, isn't among them.
 */
const agents = ['甲', '乙'].map(name => ({ id: name, name, modelConfigId: 'm1', description: '' }))
const workflow = {
  id: 'w',
  name: '投标',
  steps: [
    { type: 'agent', agentId: '甲' },
    { type: 'manual', modelConfigId: 'm1' },
  ],
  memoryText: '共享记忆',
} as WorkflowRecord
/**
 * An id other than these three gives null, as a deleted workflow would. The copies keep the name
 * 投标, which the refusal of the stale one quotes.
 */
const workflows = {
  get: (id: string) =>
    ([
      workflow,
      { ...workflow, id: 'stale', steps: [{ type: 'agent', agentId: '丁' }] },
      { ...workflow, id: 'empty', steps: [] },
    ].find(known => known.id === id) as WorkflowRecord) ?? null,
}

test.each<[Partial<StartTaskParams>, string]>([
  [{ message: ' \n ' }, '请输入任务内容'],
  [{ mode: 'workflow', workflowId: 'gone' }, '多Agent编排不存在或已被删除，请重新创建'],
  [{ mode: 'workflow', workflowId: 'stale' }, '编排「投标」中的步骤 Agent 不存在或已被删除，请编辑编排'],
  [{ mode: 'workflow', workflowId: 'empty' }, '编排未包含任何执行步骤'],
  [{ mode: 'multi', agentIds: ['甲', '丁'] }, '所选 Agent 不存在或已被删除'],
  [{ mode: 'single' }, '所选 Agent 不存在或已被删除'],
  [{ mode: 'multi' }, '请选择至少一个 Agent'],
  [{ mode: 'manual', modelConfigId: 'gone' }, '平台后台未运行，无法执行任务'],
  [{ mode: 'manual', continueTaskId: 'gone' }, '要续接的任务不存在（可能已被删除）'],
  [
    { mode: 'multi', agentIds: ['甲'], mainFile: { mode: 'generate', name: '标书?.md' } },
    '主载体文件（由第一步生成）必须是 Word 文档：请把文件名写为「xxx.docx」。' +
      '（.md 等其它格式不能作为多Agent 主载体——后续图片插入、用户标注读取等文件职责都要求真正的 Word 文档；' +
      '若你想用 Markdown 只是作为内部草稿，请直接在名称处填 .docx，软件会在第 1 步自动把草稿转换为真正的 Word 主载体。）' +
      '当前名称：标书_.md',
  ],
  [
    { mode: 'multi', agentIds: ['甲'], mainFile: { mode: 'existing', path: '/gone.docx' } },
    '主载体文件不存在：/gone.docx',
  ],
])('%j is refused, and nothing is recorded', (params, message) => {
  const { run, events } = taskRunner({ agents, deps: { workflows } })
  // The params are spread last, so the blank message of the first case replaces the default one.
  // An Error as the expected value compares the whole message, where a plain string would pass as
  // a mere part of it.
  expect(() => run.startTask({ message: '写标书', ...params })).toThrow(new Error(message))
  // A refusal must come before the task joins the list and before any event goes out, or the user
  // would see a task that never ran.
  expect(run.listTasks()).toEqual([])
  expect(events).toEqual([])
})

test('the client edition, which has no backend, leads to the dialog for models', () => {
  // The stub changes the environment of the process, so it has to be undone when the test ends, or
  // later tests would get this edition's texts too.
  vi.stubEnv('QUOR_VANE_EDITION', 'client')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { run } = taskRunner({ agents, deps: { workflows } })
  // The same request as in the table above, where the message speaks of the backend instead.
  expect(() => run.startTask({ mode: 'manual', modelConfigId: 'gone', message: '写标书' })).toThrow(
    /独立直连.*【大模型设置】/,
  )
})

test('the steps of a workflow know their place and share its memory', async () => {
  // One reply for each of the two steps, handed out in order.
  await using server = await startModelServer(['大纲', '正文'])
  const { finish } = taskRunner({ ...server, agents, deps: { workflows } })
  const task = await finish({ mode: 'workflow', workflowId: 'w' })
  expect(task).toMatchObject({
    status: 'done',
    workflowName: '投标',
    steps: [{ agentName: '甲' }, { agentName: '手动组合' }],
  })
  // The requests stand in the order of the steps. The first message of each holds the step's place
  // and the memory.
  const [first, second] = server.requests.map(({ body }) => body.messages[0]!.content)
  expect(first).toContain('第 1 步（共 2 步，本步执行者：甲）')
  expect(second).toContain('你现在处于第 2 步')
  for (const text of [first, second]) expect(text).toContain('共享记忆')
})

test('the main document is generated in the folder of the task, or is the first Word file that came with it', async () => {
  const folder = scratchDir()
  const attached = join(folder, '招标文件.doc')
  // An empty file is enough here: the choice goes by the name and by whether the file exists.
  writeFileSync(attached, '')
  const { run, events } = taskRunner({ agents })
  const generated = run.startTask({
    mode: 'multi',
    agentIds: ['甲'],
    message: '写',
    mainFile: { mode: 'generate', name: '标书?.DOCX' },
  })
  // The question mark becomes an underscore, while the upper-case extension is kept and still
  // counts as Word.
  expect(generated.mainFile).toEqual({
    mode: 'generate',
    name: '标书_.DOCX',
    path: join(generated.projectDir, '标书_.DOCX'),
  })
  // Matching an array compares its length as well, so this is the only event by the time startTask
  // has returned.
  expect(events).toMatchObject([{ taskId: generated.id, mainFileInfo: generated.mainFile }])

  // a.txt is no Word file and 没有.docx was never written, so the choice falls on the third, the
  // .doc from above.
  const attachments = ['a.txt', '没有.docx', basename(attached)].map(name => ({ name, path: join(folder, name) }))
  const manual = run.startTask({ mode: 'manual', message: '读', attachments })
  expect(manual.mainFile).toEqual({ mode: 'existing', name: '招标文件.doc', path: attached })
  expect(existsSync(manual.projectDir)).toBe(true)
})

test('a task that was never opened since the last start goes on with all that it had', async () => {
  await using server = await startModelServer(['一', '二', '三'])
  const common = memoryCommon()
  const first = taskRunner({ ...server, common })
  const { id, projectDir } = await first.finish({ message: '写标书', attachments: [{ name: 'a', path: '/a' }] })
  await first.finish({ message: '再改', continueTaskId: id })

  // A new runner on the same store: it has no task in memory and must load the steps before it can
  // add a round.
  const restarted = taskRunner({ ...server, common })
  const attachments = ['/a', '/b'].map(path => ({ name: path, path }))
  // /a came with the first round already, and the other folder isn't where this task has worked.
  restarted.run.startTask({ mode: 'manual', message: '再来', continueTaskId: id, attachments, outDir: '/elsewhere' })
  const task = restarted.run.getTask(id)
  // Two earlier requests and the new one make round 3. The folder stays the first one, and /a
  // isn't listed twice.
  expect(task).toMatchObject({ round: 3, roundMsgs: ['写标书', '再改', '再来'], projectDir, status: 'running' })
  expect(task.attachments.map(({ path }) => path)).toEqual(['/a', '/b'])
  // The third round is still running, so a fourth is refused rather than queued.
  expect(() => restarted.run.startTask({ mode: 'manual', message: '又', continueTaskId: id })).toThrow('仍在执行中')
  await restarted.seen(id, 'taskEnd')
  // The index counts through all rounds, because a new step takes the number of steps that the
  // task already has.
  expect(restarted.run.getTask(id).steps.map(({ index, output }) => [index, output])).toEqual([
    [0, '一'],
    [1, '二'],
    [2, '三'],
  ])
})

// In the first case the stored detail loses its steps and answer but keeps the requests. In the
// second it is null, so the request of round 2 comes back as an empty text, while that of round 1
// is taken from the task's own message.
test.each([
  ['with their requests', { steps: [], finalText: '' }, '再改'],
  ['altogether', null, ''],
])('a task whose earlier rounds are gone %s counts on from the last of them', async (_what, left, request) => {
  await using server = await startModelServer(['一', '二', '三'])
  const common = memoryCommon()
  const first = taskRunner({ ...server, common })
  const { id } = await first.finish({ message: '写标书' })
  await first.finish({ message: '再改', continueTaskId: id })
  const name = `taskdetail:${common.scope}:${id}`
  const detail = common.storeRead(common.secretProtector(), name, {})
  // With null on the left, null itself is written; otherwise the emptied fields replace those of
  // the detail.
  common.storeWrite(common.secretProtector(), name, left && { ...detail, ...left })

  const { run, seen } = taskRunner({ ...server, common })
  run.startTask({ mode: 'manual', message: '再来', continueTaskId: id })
  await seen(id, 'taskEnd')
  // The round number survives in both cases, so the new step belongs to round 3 although it is the
  // only one left.
  expect(run.getTask(id)).toMatchObject({
    round: 3,
    roundMsgs: ['写标书', request, '再来'],
    steps: [{ round: 3, output: '三' }],
  })
})

test('an old task that has lost its steps goes on from its whole answer, and knows what it has sent', async () => {
  await using server = await startModelServer(['一', '二'])
  const common = memoryCommon()
  const first = taskRunner({ ...server, common })
  const { id, totalTokens } = await first.finish({ message: '写标书' })
  const name = `taskdetail:${common.scope}:${id}`
  // 602 characters with a distinct ending, so an answer cut short anywhere would fail the check
  // below.
  const finalText = `${'长'.repeat(600)}末句`
  const outsideCalls = [{ name: 'send_mail', arguments: '{"to":"甲"}', state: 'done' }]
  common.storeWrite(common.secretProtector(), name, { steps: [], finalText, outsideCalls, roundMsgs: ['写标书'] })

  const { run, seen } = taskRunner({ ...server, common })
  run.startTask({ mode: 'manual', message: '再改', continueTaskId: id })
  await seen(id, 'taskEnd')
  // The last request is that of the continued round.
  const told = server.requests.at(-1)!.body.messages[0]!.content
  expect(told).toContain(finalText)
  expect(told).toMatch(/严禁重复执行[\s\S]*send_mail \{"to":"甲"\}/)
  // The tokens of the archived round are carried over, so the total grows from the old one instead
  // of starting at zero.
  expect(run.getTask(id).totalTokens.output).toBeGreaterThan(totalTokens.output)
})

test.each([
  ['an agent', { mode: 'single', agentIds: ['无模型'] }, {}, /^「无模型」：所选模型在本机不存在.*【Agent项】/],
  [
    'a project manager',
    { mode: 'manual', modelConfigId: 'gone' },
    { managerName: '老王' },
    /^项目经理「老王」：.*「多Agent团队」/,
  ],
])(
  'the model of %s that never came along is named with its dialog, also where no backend runs',
  (_who, params, options, message) => {
    // Its model id matches no model, and no backend is set up in this runner.
    const lacking = { id: '无模型', name: '无模型', modelConfigId: 'gone', description: '', skillIds: [] }
    const { run } = taskRunner({ agents: [lacking] })
    expect(() => run.startTask({ message: '写', ...params }, options)).toThrow(message)
  },
)

test('a chain whose later step can’t work isn’t begun, and a skill that is gone is a warning', () => {
  const chain = [...agents, { id: '无模型', name: '无模型', modelConfigId: 'gone', description: '', skillIds: [] }]
  const { run, events } = taskRunner({ agents: chain, deps: { backendManager: { status: 'running' } } })
  // The first agent comes before the one without a model, so the refusal shows that the whole
  // chain is checked before its first step.
  const agentIds = [agents[0]!.id!, '无模型']
  expect(() => run.startTask({ mode: 'multi', agentIds, message: '写' })).toThrow('「无模型」：所选模型在本机不存在')
  expect(run.tasks).toEqual([])
  run.startTask({ mode: 'manual', message: '写', skillIds: ['没有的技能'] })
  // The refused chain has sent no event, so the warning is the very first one.
  expect(events[0]).toEqual({ message: expect.stringContaining('绑定的技能有的已不存在') })
  run.startTask({ mode: 'manual', message: '写', attachments: [{ name: '图纸.pdf', path: '/没有/图纸.pdf' }] })
  expect(events).toContainEqual({ message: expect.stringMatching(/^找不到这些附件.*图纸\.pdf$/) })
})

test('a step that does without a skill says which one, before and after', async () => {
  await using server = await startModelServer(['完成'])
  const skills = {
    ...{ readSkillContent: () => null, dshSkillsDir: () => scratchDir(), getSkillDirsForNames: () => [] },
    list: () => [],
    // Both skills are known but not on this machine. The step is bound to s1 alone, so the
    // patterns below end with its name and leave no room for the other.
    awaited: () =>
      [
        { id: 's1', name: 'monthly-report' },
        { id: 's2', name: 'other' },
      ] as SkillRecord[],
  }
  const { finish, events } = taskRunner({ baseURL: server.baseURL, deps: { skills } })
  const { steps } = await finish({ mode: 'manual', message: '写', skillIds: ['s1'] })
  expect(events[0]).toEqual({ message: expect.stringMatching(/绑定的技能本机还没有.*：monthly-report$/) })
  // The note follows the model's answer within the output, so a reader of the result sees it too.
  expect(steps[0]!.output).toMatch(/^完成\n\n（说明：本步绑定的技能本机还没有，.*：monthly-report）$/)
})

// The first request leaves a Word file among the task's artifacts, so the attached one doesn't
// become the main document. The second is a mere question that leaves none, and the attachment
// takes the place.
test.each([
  ['写一份通知，存成 Word', undefined],
  ['哪天开会合适？', '方案.docx'],
])('what comes along with a later request takes no place of a letter that was written: %s', async (message, main) => {
  await using server = await startModelServer(() => ['1月15日下午开会。'])
  const { finish } = taskRunner(server)
  const { id } = await finish({ message })
  const path = join(scratchDir(), '方案.docx')
  // A real Word document, since the round that follows works with it as its main file.
  writeFileSync(path, await renderDocxFromMd('方案'))
  const attachments = [{ name: '方案.docx', path }]
  const { mainFile } = await finish({ message: '上午呢？', continueTaskId: id, attachments })
  expect(mainFile?.name).toBe(main)
})
