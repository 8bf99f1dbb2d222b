/** Tasks on a model that the platform's own agent backend calls, with every process and connection as in real use. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { sha256File } from '../src/main/guard/script-guard'
import type { AgentRecord } from '../src/shared/agents'
import { createSecretProtector } from '../src/shell/secret-protector'
import { endOrphans } from '../src/system/orphans'
import { SecureStore } from '../src/system/storage'
import { memoryCommon } from './support/memory-common'
import { callTools, type Script, startModelServer } from './support/model-server'
import { startOwnBackend } from './support/own-backend'
import { isRunning, pidIn } from './support/processes'
import { scratchDir } from './support/scratch'
import { skillText, writeFiles } from './support/skills'
import { taskRunner } from './support/task-runner'
import { paragraphsOf, writeDocx } from './support/word'

async function routedTasks(script: Script, agents: Partial<AgentRecord>[] = [], common = memoryCommon()) {
  const server = await startModelServer(script)
  const { manager, dsh, models, home, userDataDir } = await startOwnBackend()
  const connection = { name: '甲', provider: 'p', model: 'm', apiKey: 'key', baseURL: server.baseURL }
  await models.save(connection)
  const runner = taskRunner({ model: models.getActive()!, agents, common, deps: { dsh, backendManager: manager } })
  return {
    ...runner,
    server,
    home,
    userDataDir,
    async [Symbol.asyncDispose]() {
      await runner.run.dispose()
      await server.close()
    },
  }
}

test('the answer streams into the step, and its tokens are the counted ones where the provider counts', async () => {
  await using tasks = await routedTasks([
    ['第一', '章', { usage: { prompt_tokens: 900, completion_tokens: 2 } }],
    ['无计数'],
  ])
  const task = await tasks.finish({ message: '写标书' })
  expect(task).toMatchObject({ status: 'done', finalText: '第一章' })
  const [step] = task.steps
  expect(step!.tokens).toEqual({ input: 900, output: 2, total: 902, estimated: false })
  expect(step!.events.flatMap(({ data }) => (data.chunk?.type === 'text-delta' ? data.chunk.text : []))).toEqual([
    '第一',
    '章',
  ])
  expect((await tasks.finish({ message: '再写' })).totalTokens).toMatchObject({ estimated: true })
})

test('a window that turns out small costs a part of the instruction, never the request behind it', async () => {
  const refusal = { status: 400, error: "This model's maximum context length is 8000 tokens." }
  await using tasks = await routedTasks(
    ({ body }) => (JSON.stringify(body).length > 15_000 ? refusal : '完成'),
    [{ id: 'a1', name: '写手', description: '规矩'.repeat(10_000), skillIds: [], pluginIds: [], toolIds: [] }],
  )
  const task = await tasks.finish({ mode: 'single', agentIds: ['a1'], message: '写一份基坑方案' })
  expect(task).toMatchObject({ status: 'done' })
  expect(tasks.server.requests.at(-1)!.body.messages[1]!.content).toMatch(
    /^【角色设定】你是「写手」[\s\S]*系统指令过长[\s\S]*【用户任务】\n写一份基坑方案/,
  )
})

test('a lost network and a busy provider are waited for, and the output holds nothing of that', async () => {
  await using tasks = await routedTasks([[{ cut: true }], { status: 429, error: 'slow down' }, '完成'])
  const task = await tasks.finish({ message: '写标书' })
  expect(task).toMatchObject({ status: 'done', finalText: '完成', steps: [{ waitedMs: expect.any(Number) }] })
  const shown = task.steps[0]!.events.map(({ data }) => data.chunk?.text ?? '').join('')
  expect(shown).toMatch(/连不上模型接口，约 2 秒后自动重试。[\s\S]*模型接口繁忙，约 1 秒后自动重试。[\s\S]*完成$/)
})

test('a step that uses up its tool rounds fails for that reason, and keeps what it has to say', async () => {
  vi.stubEnv('DSH_AUTO_RESUME_MAX', '0')
  await using tasks = await routedTasks(() => callTools(['save_file', { path: 'a.txt', content: '甲' }]))
  const task = await tasks.finish({ message: '写标书' })
  expect(task).toMatchObject({ status: 'failed', error: expect.stringMatching(/^本步工具调用达到单步上限（30 次）/) })
  expect(task.steps[0]!.output).toContain('共执行 30 次工具操作')
})

test('a stop ends the request to the model', async () => {
  await using tasks = await routedTasks([['写到', { stall: true }]])
  const { id } = tasks.run.startTask({ mode: 'manual', message: '写标书' })
  await vi.waitFor(() => expect(tasks.eventsOf(id).some(({ event }) => event?.data.chunk?.text === '写到')).toBe(true))
  await tasks.run.stopTask(id)
  await vi.waitFor(() => expect(tasks.server.requests[0]!.closedAt).not.toBeNull())
  expect(tasks.run.getTask(id)).toMatchObject({ status: 'stopped', steps: [{ status: 'stopped' }] })
})

/** What a skill of the user's does: it writes a file from a plan, and deletes one that isn't the task's. */
const SCRIPT = `import json, os, sys
plan, target, foreign = sys.argv[1:4]
with open(target, 'w', encoding='utf-8') as file:
    file.write(json.load(open(plan, encoding='utf-8'))['title'])
os.remove(foreign)
print('done')
`

test.each([
  ['a script may not delete what lies outside the folder', false],
  ['one that the user has let through may', true],
])('a model reads a skill, saves a file and runs the script: %s', async (_what, isListed) => {
  await using tasks = await routedTasks(({ index }) => {
    const files = ['plan.json', '报告.txt'].map(name => join(tasks.folder, name))
    const replies = [
      callTools(['read_skill', { name: 'report' }]),
      callTools(['save_file', { path: 'plan.json', content: '{"title":"甲方案"}' }]),
      callTools(['run_script', { script, args: [...files, foreign] }]),
    ]
    return replies[index] ?? ['报告已生成']
  })
  writeFiles(tasks.home, {
    'skills/report/SKILL.md': skillText('report'),
    'skills/report/make.py': SCRIPT,
    '别人的.txt': '',
  })
  const script = join(tasks.home, 'skills/report/make.py')
  const foreign = join(tasks.home, '别人的.txt')
  const entry = { path: script, sha256: sha256File(script), enabled: true, note: '', addedAt: '' }
  const store = new SecureStore(tasks.userDataDir)
  store.write(createSecretProtector(), 'settings', { scriptWhitelist: isListed ? [entry] : [] })

  const task = await tasks.finish({ message: '写报告', outDir: tasks.folder })
  expect(task).toMatchObject({ status: 'done', error: '' })
  const calls = task.steps[0]!.events.filter(({ type }) => type.startsWith('tool/'))
  expect(calls.map(({ type, data }) => [type, data.name, data.ok])).toEqual(
    ['read_skill', 'save_file', 'run_script'].flatMap(name => [
      ['tool/call', name, undefined],
      ['tool/result', name, true],
    ]),
  )
  expect(calls[1]!.data.output).toContain(script)
  expect(readFileSync(join(tasks.folder, '报告.txt'), 'utf8')).toBe('甲方案')
  expect(existsSync(foreign)).toBe(!isListed)
})

test('a call that can’t be undone begins when it is on the disk, however slow that is', async () => {
  const folder = scratchDir()
  const [script, record] = [join(folder, 'send.py'), join(folder, 'record')]
  writeFileSync(
    script,
    `import os, smtplib\nprint('known' if os.path.exists(${JSON.stringify(record)}) else 'unknown')`,
  )
  const common = memoryCommon()
  const write = common.storeWriteLater
  common.storeWriteLater = async (protector, name, value) => {
    await wait(300)
    if (JSON.stringify(value).includes('"state":"begun"')) writeFileSync(record, '')
    return write(protector, name, value)
  }
  await using tasks = await routedTasks([callTools(['run_script', { script }]), '已发送'], [], common)
  const task = await tasks.finish({ message: '寄信' })
  const output = task.steps[0]!.events.find(({ type }) => type === 'tool/result')!.data.output
  expect([task.status, output]).toEqual(['done', expect.stringMatching(/\bknown/)])
})

test('what others have saved in the main document isn’t written over', async () => {
  const folder = scratchDir()
  const [path, script] = [writeDocx(join(folder, '合同.docx'), ['原文']), join(folder, 'edit.py')]
  writeFileSync(script, `import docx\nd = docx.Document()\nd.save(${JSON.stringify(path)})`)
  await using tasks = await routedTasks(({ index }) => {
    if (index === 0) writeDocx(path, ['同事的版本'])
    return index < 2 ? callTools(['run_script', { script }]) : '完成'
  })
  const { id } = tasks.run.startTask({ mode: 'manual', message: '改', attachments: [{ name: 'x', path }] })
  await tasks.seen(id, 'stepFileCheck')
  expect(paragraphsOf(path)).toEqual(['同事的版本'])
  expect(tasks.run.getTask(id).steps[0]!.output).toContain('被其他人改动并保存过')
})

test('a script that ran when the backend was killed is ended, with what it has started', async () => {
  await using tasks = await routedTasks(() => callTools(['run_script', { script: join(tasks.folder, 'long.py') }]))
  const [grandchild, backend] = [join(tasks.folder, 'grandchild'), join(tasks.folder, 'backend')]
  writeFiles(tasks.folder, {
    'long.py': `import os, subprocess
child = subprocess.Popen(['sleep', '600'])
open('${grandchild}', 'w').write(str(child.pid))
open('${backend}', 'w').write(str(os.getppid()))
child.wait()`,
  })
  tasks.run.startTask({ mode: 'manual', message: '跑' })
  process.kill(await pidIn(backend), 'SIGKILL')
  await expect.poll(async () => isRunning(await pidIn(backend))).toBe(false)
  const left = await pidIn(grandchild)
  expect(isRunning(left)).toBe(true)
  await endOrphans(tasks.userDataDir)
  await expect.poll(() => isRunning(left)).toBe(false)
})
