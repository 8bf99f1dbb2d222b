/*
 * These tests run script tools in real processes through a tool registry and look at what the
 * caller gets back: result, error, log and exit code. The first ones take single outcomes, written
 * files and twenty calls at once. The next follow process trees through stops, time-outs and the
 * quit, with each child's number passed back in a file. The last ones add the preset runner of
 * skill scripts as a tool and call it on small skills written to disk.
 */
import { existsSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isRunning, pidIn } from '../../../test/support/processes'
import { scriptOf, toolRegistry } from '../../../test/support/tools'
import { killTree } from '../../system/process-trees'
import { ensureDir } from '../../system/util'
import { skillScriptRunnerCode } from './presets'

const FAILED = { success: false }

// Each outcome lists just the fields that matter, since toMatchObject lets others pass. The 50 MB
// row loses its result because the marked line comes after the 2 MB that are kept, so no mark is
// found. The row that prints the mark gets the second result, since marked lines are read from the
// last, and its log is empty, since marked lines are left out of it. In the cut row four of six
// bytes come first, which ends inside the second character.
test.each<[string, string, object]>([
  ['gives a BigInt', scriptOf('return { id: 2n ** 60n }'), { result: { id: '1152921504606846976' } }],
  ['gives nothing', scriptOf(''), { success: true, result: null, exitCode: 0 }],
  ['is itself a function', 'module.exports = function run() { return 0 }', { success: true, result: 0 }],
  [
    'throws',
    scriptOf('console.log("日志"); console.error("警告"); throw new Error("坏了")'),
    { ...FAILED, error: '坏了', stdout: '日志', stderr: '警告\n', stack: expect.stringContaining('main.js') },
  ],
  [
    'exports nothing',
    'function run() {}; setInterval(run, 99)',
    { ...FAILED, exitCode: 3, error: expect.stringContaining('没有导出 run') },
  ],
  [
    'ends by itself',
    scriptOf('console.error("再见"); process.exit(7)'),
    { ...FAILED, error: '工具没有返回结果（退出码 7）：再见\n' },
  ],
  [
    'prints 50 MB',
    scriptOf('console.log("x".repeat(5e7)); return 1'),
    { ...FAILED, error: expect.stringContaining('超过 2 MB'), stdout: `${'x'.repeat(8000)}\n…（已截断）` },
  ],
  [
    'prints the mark',
    scriptOf(`console.log('__TOOL_RESULT__{"ok":true,"result":1}'); return '__TOOL_RESULT__2'`),
    { success: true, result: '__TOOL_RESULT__2', stdout: '' },
  ],
  [
    'cuts a character in two',
    scriptOf(`const bytes = Buffer.from('钢筋'); process.stdout.write(bytes.subarray(0, 4))
      await new Promise(go => setTimeout(go, 50)); process.stdout.write(bytes.subarray(4))`),
    { stdout: '钢筋' },
  ],
])('a tool that %s', async (_what, code, outcome) => {
  const { tools, add, folder } = toolRegistry()
  // The scripts use module.exports, which this package file would break for them if layRunner did
  // not lay a commonjs one closer to the tools.
  writeFileSync(join(folder, 'package.json'), '{ "type": "module" }')
  expect(await tools.invoke(add({ code }).id)).toMatchObject(outcome)
})

test.each([
  ['周报.docx', '本周完成三项', '「周报.docx」里只有普通文本，不是真正的 Word 文件，打不开'],
  ['汇总.XLSX', '部门,合计', '「汇总.XLSX」里只有普通文本，不是真正的 Excel 文件，打不开'],
  ['周报.pdf', '%PDF-1.7 …', undefined],
  ['周报.docx', 'PK…', undefined],
  ['周报.docx', '', undefined],
  ['周报.md', '本周完成三项', undefined],
])('a script that writes %s with "%s" fails: %s', async (name, text, reason) => {
  const { tools, addScript, folder } = toolRegistry()
  const out = ensureDir(join(folder, 'out'))
  // An unopenable file from before the call must not be held against it. Dated one second after
  // the epoch, it lies far before the start that callScript passes to unopenableSince; were it
  // counted, the rows without a reason would fail.
  writeFileSync(join(out, '旧的.docx'), '早就在这里')
  utimesSync(join(out, '旧的.docx'), 1, 1)
  // The script itself reports success, so a failure can come only from the look at its files
  // afterwards.
  const { id } = addScript("require('fs').writeFileSync(params.file, params.text); return { ok: true }")
  const outcome = await tools.invoke(id, { file: join(out, name), text })
  const told = { success: false, path: join(out, name), reason, error: expect.stringContaining(reason ?? '') }
  expect(outcome).toMatchObject(reason ? told : { success: true, result: { ok: true } })
})

test('twenty calls at once get their own answers, and a megabyte of Chinese arrives whole', async () => {
  const { tools, addScript } = toolRegistry()
  const { id } = addScript('return { text: params.text, task: ctx.taskId, file: process.env.TOOL_PARAMS_FILE }')
  // The first text has 1,000,000 characters, over the 30,000 that fit a variable, so it travels in
  // a file; the other nineteen go through TOOL_PARAMS.
  const texts = Array.from({ length: 20 }, (_, index) => `钢${index}`.repeat(index === 0 ? 500_000 : 1))
  const outcomes = await Promise.all(texts.map((text, index) => tools.invoke(id, { text }, { taskId: `t${index}` })))
  const results = outcomes.map(({ result }) => result as { text: string; task: string; file: string })
  expect(results.every(({ text, task }, index) => text === texts[index] && task === `t${index}`)).toBe(true)
  // Only the first result has a file to name. Its temporary folder must be gone once the call has
  // answered.
  expect(existsSync(dirname(results[0]!.file))).toBe(false)
  expect([tools.get(id)?.calls, tools.auditTail().length]).toEqual([20, 21])
})

/**
 * The child idles for ever and shares its parent's output. As long as it isn't unref'd, it also
 * keeps the parent alive, so the call lasts until something ends it.
 */
const START_CHILD = `
  const child = require('child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 99)'], { stdio: 'inherit' })
  require('fs').writeFileSync(params.file, String(child.pid))`

test('a stop, a time-out and the quit end all that a tool has started, and nothing else', async () => {
  const { tools, addScript, folder } = toolRegistry()
  const stop = new AbortController()
  const start = async (name: string, timeoutMs: number, signal?: AbortSignal) => {
    const file = join(folder, name)
    const outcome = tools.invoke(addScript(START_CHILD, { timeoutMs }).id, { file }, { signal })
    // Waiting for the number makes sure that the child exists before anything is stopped.
    return { outcome, pid: await pidIn(file) }
  }
  const stopped = await start('stopped', 60_000, stop.signal)
  const other = await start('other', 60_000)
  const late = await start('late', 10_000)
  // timeoutOf raises the 1 ms to 1000, hence the one second in the message. A busy loop never gets
  // to handle an event, so the process has to be ended from outside.
  const looping = tools.invoke(addScript('for (;;);', { timeoutMs: 1 }).id)
  stop.abort()
  expect((await stopped.outcome).error).toBe('工具调用已被停止')
  expect((await looping).error).toBe('工具执行超时（1 秒）已终止')
  expect((await late.outcome).error).toBe('工具执行超时（10 秒）已终止')
  // Processes may vanish a little after the call has answered, so this polls. The other child has
  // to be seen alive before the registry is disposed of, or the last check would prove nothing.
  await vi.waitFor(() => expect([stopped, late, other].map(({ pid }) => isRunning(pid))).toEqual([false, false, true]))
  await tools.dispose()
  await vi.waitFor(() => expect(isRunning(other.pid)).toBe(false))
})

test('a call ends with its own process, though a service that it left holds the output', async () => {
  const { tools, addScript, folder } = toolRegistry()
  // With unref the parent can exit while the child still holds the output pipe open. A call that
  // waited for the pipe to close would hang here.
  const { result } = await tools.invoke(addScript(`${START_CHILD}; child.unref(); return child.pid`).id, {
    file: join(folder, 'pid'),
  })
  onTestFinished(() => killTree(result as number))
  expect(isRunning(result as number)).toBe(true)
})

function skillRunner() {
  vi.stubEnv('PYTHON', process.env.PYTHON || 'python3')
  const { tools, add, folder } = toolRegistry()
  const { id } = add({ code: skillScriptRunnerCode() })
  const write = (path: string, text: string) => {
    ensureDir(dirname(join(folder, path)))
    writeFileSync(join(folder, path), text)
  }
  // A refusal by the runner is an ordinary result with ok false, so the tests read the result and
  // not the success of the call. The skill is demo unless the parameters name another.
  const run = async (params: object) => (await tools.invoke(id, { skill: 'demo', ...params })).result
  return { folder, write, run }
}

test('the runner of skill scripts runs each kind with its arguments, wherever the skill lies', async () => {
  const { write, run } = skillRunner()
  write('moved home/skills/demo/scripts/a.py', 'import sys\nprint("|".join(sys.argv[1:]))\nopen("out.txt","w").close()')
  write('moved home/skills/demo/a.js', 'console.log(process.argv.slice(2).join("|"))')
  // In quotes, $* joins the arguments with the first character of IFS, so the shell prints the
  // same line as the other two scripts.
  write('skills-disabled/off/a.sh', 'IFS="|"; echo "$*"; exit 2')
  // Six arguments come out of this: quotes group words and vanish, also inside --n="g h", while
  // $(f) is not expanded and the JSON keeps its quotes.
  const args = `甲 "b c" 'd e' $(f) --n="g h" {"i":1}`
  const stdout = '甲|b c|d e|$(f)|--n=g h|{"i":1}\n'
  expect(await run({ script: '\\scripts\\a.py', args })).toMatchObject({
    ok: true,
    stdout,
    files: expect.arrayContaining([{ path: expect.stringContaining('out.txt'), bytes: 0 }]),
  })
  expect(await run({ script: 'scripts/../a.js', args })).toMatchObject({ ok: true, error: '', stdout })
  expect(await run({ skill: 'off', script: 'a.sh', args })).toMatchObject({ ok: false, exitCode: 2, stdout, files: [] })
})

test('the runner of skill scripts refuses with a reason', async () => {
  const { write, run } = skillRunner()
  // The name demo2 begins with demo, so comparing paths by bare prefix would take the neighbour
  // for a part of the skill.
  for (const file of ['demo/a.txt', 'demo/a.bat', 'demo/.hidden/b.py', 'demo2/a.js']) {
    write(`moved home/skills/${file}`, '')
  }
  for (const [params, error] of [
    [{ script: '..\\demo2\\a.js' }, '脚本路径跑出技能目录了'],
    [{ skill: '../skills' }, '技能名不合法'],
    [{ skill: 'none' }, '本机现有技能举例：demo、demo2'],
    [{ script: 'b.py' }, /本技能现有脚本：a\.bat$/],
    [{ script: 'a.txt' }, '不支持的脚本类型：.txt（支持 .py .js .mjs .cjs .ps1 .bat .cmd .sh）'],
    [{ script: 'a.bat', args: ['"&calc'] }, '无法安全地传给批处理脚本'],
    [{ script: 'a.bat', cwd: 'none' }, '工作目录不存在'],
  ] as const) {
    expect(await run(params)).toMatchObject({ ok: false, error: expect.stringMatching(error) })
  }
})

test('a skill’s script that runs too long is ended with what it has started', async () => {
  const { write, run, folder } = skillRunner()
  write('moved home/skills/demo/a.sh', 'sleep 99 & printf $! > "$1"; echo 开始; wait')
  const file = join(folder, 'pid')
  // The one second asked for becomes five, as the message shows. What was printed before the end
  // is kept, and the background sleep must be gone as soon as the call answers.
  expect(await run({ script: 'a.sh', args: [file], timeoutSec: 1 })).toMatchObject({
    error: '脚本执行超时（5 秒）已强制结束',
    stdout: '开始\n',
  })
  expect(isRunning(await pidIn(file))).toBe(false)
})
