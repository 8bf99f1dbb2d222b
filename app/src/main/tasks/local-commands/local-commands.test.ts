import { existsSync, writeFileSync } from 'node:fs'
import { join, posix } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startModelServer } from '../../../../test/support/model-server'
import { isRunning, pidIn } from '../../../../test/support/processes'
import { scratchDir } from '../../../../test/support/scratch'
import { taskRunner } from '../../../../test/support/task-runner'
import { type RuleInput, sanitizeRules } from '../../settings/local-commands'
import { presetRules } from '../../skills/local-command-presets'
import { localPlaces } from './arguments'

const ECHO = 'console.log(JSON.stringify(process.argv.slice(2)))'

/** A runner with these rules. A rule's `code` is its script's text; without any, the script isn't there. */
async function withRules(...rules: (RuleInput & { code?: string; file?: string })[]) {
  const server = await startModelServer(({ body }) =>
    body.messages[0]!.content.startsWith('你只判断') ? 'neither' : '模型的回答',
  )
  onTestFinished(() => server.close())
  const scripts = scratchDir()
  const localCommands = sanitizeRules(
    rules.map(({ code, file, ...rule }, index) => {
      const script = join(scripts, file ?? `${index}.js`)
      if (code) writeFileSync(script, code)
      return { name: `规则${index}`, script, ...rule }
    }),
  )
  const agents = ['a', 'b'].map(id => ({ id, name: id, skillIds: [] }))
  return {
    ...taskRunner({ baseURL: server.baseURL, agents, deps: { getSettings: () => ({ localCommands }) } }),
    server,
  }
}

test('a request that fits runs the script in place of every agent; its continuation goes to the model', async () => {
  const code = 'import sys\nopen(sys.argv[2], "w").write("x")\nprint(sys.argv[1])'
  const argsTemplate = ['{file}', '{outDir}/{ date }.txt']
  const { finish, server, eventsOf } = await withRules({
    pattern: '^convert (?<file>.+)',
    argsTemplate,
    code,
    file: 'a.py',
  })
  const name = 'R&D 报告 "终稿" $(x) $&.docx'
  const task = await finish({ mode: 'multi', agentIds: ['a', 'b'], message: `CONVERT ${name}` })
  expect(task).toMatchObject({
    status: 'done',
    totalTokens: { total: 0, estimated: false },
    localExec: { zeroToken: true },
  })
  expect(task.steps.map(({ agentName }) => agentName)).toEqual(['本地直呼（未调用模型）'])
  expect(task.finalText).toContain(
    `退出码：0（成功=是）\n脚本输出（末尾 4000 字符）：\n${name}\n本步在输出目录内产出/更新的文件（1 个）：`,
  )
  expect(task.artifacts.map(({ name }) => name)).toEqual([expect.stringMatching(/^\d{4}-\d\d-\d\d\.txt$/)])
  expect(eventsOf(task.id)[0]!.stepStart?.localExec).toEqual({ ruleName: '规则0', zeroToken: true })
  expect(server.requests).toEqual([])

  expect((await finish({ message: 'convert 别的', continueTaskId: task.id })).finalText).toBe('模型的回答')
})

test('rules that can’t be used are passed over, and without a later one the model is asked', async () => {
  const { finish, run, seen } = await withRules(
    { pattern: '^(a+)+$', code: ECHO },
    { pattern: 'a', code: ECHO, enabled: false },
    { pattern: 'a' },
    { pattern: '(x)?a', code: ECHO, argsTemplate: ['{1}'] },
    { pattern: '(a)', code: ECHO, argsTemplate: ['{10}'] },
    { pattern: '(a)', code: ECHO, argsTemplate: ['{constructor}'] },
    { pattern: 'a(!)', code: ECHO, argsTemplate: ['<{1}>'] },
  )
  expect((await finish({ message: `${'a'.repeat(40)}!` })).localExec).toMatchObject({
    ruleName: '规则6',
    args: ['<!>'],
  })
  expect((await finish({ message: 'ab' })).finalText).toBe('模型的回答')
  const { id } = run.startTask({ mode: 'manual', message: 'a!' }, { skipLocalCommands: true })
  await seen(id, 'taskEnd')
  expect(run.getTask(id).finalText).toBe('模型的回答')
})

test.each([
  ['提取 /资料/甲.pdf 的文字', true],
  ['提取 /资料/甲.pdf、/资料/乙.pdf 的文字', false],
  ['提取 /资料/甲.pdf 和放在另一个文件夹里的 /其它资料/乙.pdf 的文字', false],
  ['提取 /资料/甲.pdf 和 乙.pdf 的文字', false],
  ['提取 /资料/甲.pdf 的文字，乙.pdf 也要', false],
  ['提取 /资料/甲.pdf 的文字，存成.docx', true],
  ['请看 https://a.cn/b 后提取 /资料/甲和/或乙.pdf 的文字', true],
])('a ready-made rule for one file takes "%s": %s', async (message, isTaken) => {
  const rule = presetRules(posix).find(({ name }) => name.startsWith('PDF 提取文字'))!
  const { finish } = await withRules({ ...rule, code: ECHO })
  expect((await finish({ message })).localExec !== undefined).toBe(isTaken)
})

test('exit code 1 fails the task and names the files, unless the script says that all is well', async () => {
  const code = `for (let n = 0; n < 12; n++) require('fs').writeFileSync(n + '.txt', 'x')
    console.log('进度 {1}\\n' + process.argv[2]); console.error('context lost'); process.exitCode = 1`
  const { finish } = await withRules({ pattern: '跑 (.+)', argsTemplate: ['{1}'], code })
  const failed = await finish({ message: '跑 {"ok":"yes"}' })
  expect([failed.status, failed.steps[0]!.status]).toEqual(['failed', 'failed'])
  expect(failed.error).toMatch(
    /^本地直呼执行失败（未调用模型）：脚本执行失败（退出码 1）\n脚本：.*\n参数：.*\n错误输出（末尾）：\ncontext lost/,
  )
  expect(failed.error).toMatch(/再决定是否重跑：(\n {2}· \d+\.txt（1B，新建）){10}\n {2}· …另有 2 个\)$/)
  const done = await finish({ message: '跑 {"ok":true,"message":"已交付"}' })
  expect(done.status).toBe('done')
  expect(done.finalText).toContain('（注意：脚本进程退出码 1，但脚本自报执行成功（ok=true，已交付）；已按完成记录')
})

test('a stop ends the script and what it has started', async () => {
  const code = `const { pid } = require('child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
    require('fs').writeFileSync('pid', String(pid))`
  const { run, seen } = await withRules({ pattern: '跑', code })
  const { id, projectDir } = run.startTask({ mode: 'manual', message: '跑' })
  const child = await pidIn(join(projectDir, 'pid'))
  await run.stopTask(id)
  expect(run.getTask(id).steps[0]).toMatchObject({ status: 'stopped', error: '用户手动停止' })
  await seen(id, 'stepEnd')
  await vi.waitFor(() => expect(isRunning(child)).toBe(false))
  expect(run.getTask(id)).toMatchObject({ status: 'stopped', steps: [{ error: '用户手动停止' }] })
  expect(run.getTask(id).steps[0]!.output).toContain('0 token。\n（本地脚本已被用户停止）')
})

test('the recorder runs by a rule, but never against the request', async () => {
  const code = 'open("屏幕.mp4", "w").write("x")'
  const { finish } = await withRules({ pattern: '演示', code, file: 'record_screen.py' })
  expect((await finish({ message: '演示，不要录屏' })).error).toContain('已拦截技能')
  const task = await finish({ message: '演示' })
  expect([task.status, existsSync(join(task.projectDir, '屏幕.mp4'))]).toEqual(['done', true])
})

test('day and time are those of the computer', () => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(localPlaces('/out', new Date('2026-12-29T17:05:09Z'))).toMatchObject({ date: '2026-12-30', time: '010509' })
})
