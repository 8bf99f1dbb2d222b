/*
 * Runs real Python and Node scripts through `execRunScript` and checks what the model is told,
 * what happens on the disk and which processes live on. Before each test a scratch folder is built
 * with `out` for results, `data` for the audit log and `tmp` for temporary files, together with a
 * new context. `run` fills in an ordinary call for the task `task`, and a test overrides the parts
 * it is about. Tests with several runs depend on their order, because files, settings, correction
 * counts and the audit log carry over from one run to the next.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { isRunning, pidIn } from '../../../../test/support/processes'
import { scratchDir } from '../../../../test/support/scratch'
import { killTree } from '../../../system/process-trees'
import { readGuardRecords, sha256File } from '../../guard/script-guard'
import { killActiveScripts } from './child-processes'
import type { ToolArguments, ToolContext } from './context'
import { execRunScript, type ScriptCall } from './run-script'

let root: string
let out: string
let context: ToolContext
let logged: string[]

const write = (name: string, text: string | Buffer) => {
  const file = join(root, name)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return file
}

/**
 * The default task text asks for a weekly report, so it names no folder and asks for no recording;
 * tests about such permissions pass their own text.
 */
const run = (args: ToolArguments, call: Partial<ScriptCall> = {}) =>
  execRunScript(context, { args, workDir: out, taskId: 'task', boundTvKbIds: [], taskText: '写周报', ...call })

/**
 * Puts the script on the whitelist with the checksum it has at this moment, so a later edit makes
 * the entry stale. The setting holds for the rest of the test, as the next one gets a new context.
 */
const trust = (path: string) => {
  const entry = { path, sha256: sha256File(path), note: '', addedAt: '', enabled: true }
  context.deps.getSettings = () => ({ scriptWhitelist: [entry] })
}

const audit = () => readGuardRecords<Record<string, unknown>>(join(root, 'data', 'script-guard-audit.log'))

beforeEach(() => {
  // An interpreter that is already set in the environment wins. The value is assigned and not
  // stubbed, so it outlasts the clean-up after a test.
  process.env.PYTHON ||= '/usr/bin/python3'
  root = scratchDir()
  out = join(root, 'out')
  mkdirSync(out)
  mkdirSync(join(root, 'data'))
  mkdirSync(join(root, 'tmp'))
  // The system's temporary folder is one where scripts may delete. The tests' own files lie there too.
  vi.stubEnv('TMPDIR', join(root, 'tmp'))
  logged = []
  context = {
    deps: {
      getSettings: () => ({}),
      getUserDataDir: () => join(root, 'data'),
      skills: { dshSkillsDir: () => join(root, 'home', 'skills') },
    },
    log: message => logged.push(message),
    scriptChildren: new Map(),
    pathFixStreak: new Map(),
    runningTaskIds: new Set(['task', 'other']),
    wordCleanupDeferred: false,
  }
  // Vitest calls the returned function after the test. It also takes back the variables that
  // single tests stub, such as `PYTHON` and `QV_GUARD_DIR`; otherwise the next test would start
  // with a broken interpreter or guard folder.
  return () => vi.unstubAllEnvs()
})

test.each([
  ['a Python script', 'a.py', 'import sys, os; print(sys.argv[1:], os.path.basename(os.getcwd()))'],
  ['a script for Node', 'a.js', 'console.log(process.argv.slice(2), require("path").basename(process.cwd()))'],
  ['a module for Node', 'a.mjs', 'console.log(process.argv.slice(2), process.cwd().split("/").pop())'],
])('%s gets its arguments as they are and works in the output folder', async (_what, name, text) => {
  // The script is named by `path` here and by `script` in most tests; both are accepted. Its
  // folder has a blank and brackets, and `$(id)` and `a|b` would come out changed if a shell
  // interpreted them.
  const answer = await run({ path: write(`脚本 (1)/${name}`, text), args: ['R&D.docx', 'a|b', '$(id)', 7] })
  expect(answer).toMatchObject({ success: true, exitCode: 0, message: '脚本执行成功（退出码 0）', stderr: '' })
  // Python and Node space their lists differently, so blanks are removed before comparing. The
  // number 7 arrives as text.
  expect(answer.stdout?.replaceAll(/\s/g, '')).toBe("['R&D.docx','a|b','$(id)','7']out")
})

test('a script that writes a text under the name of a Word file hasn’t succeeded, and its model hears why', async () => {
  const script = write('a.js', "require('fs').writeFileSync(process.argv[2], process.argv[3])")
  const [path, reason] = [join(out, '周报.docx'), expect.stringContaining('不是真正的 Word 文件')]
  // The script itself ends without an error; the run fails because of the file it leaves.
  expect(await run({ script, args: ['周报.docx', '本周'] })).toMatchObject({ success: false, path, reason })
  // A real Word file is a ZIP archive, which begins with `PK`. These two letters are enough to
  // pass here.
  expect(await run({ script, args: ['周报.docx', 'PK'] })).toMatchObject({ success: true })
})

// A text that holds a JSON list becomes several arguments, whereas a plain text stays one, even
// with a blank in it. An object is passed on as its JSON.
test.each([
  ['100.5', '100.5'],
  [100.5, '100.5'],
  ['图 一.png', '图 一.png'],
  ['["a", "b c"]', 'a|b c'],
  [{ n: 1 }, '{"n":1}'],
  ['', ''],
  [undefined, ''],
])('arguments that come as %j', async (args, expected) => {
  const script = write('a.js', 'console.log(process.argv.slice(2).join("|"))')
  expect((await run({ script, args })).stdout?.trim()).toBe(expected)
})

test.each([
  ['data', 'data'],
  ['missing', 'out'],
  ['a.py', 'out'],
])('asked to work in "%s", a script works in "%s"', async (cwd, folder) => {
  const script = write('a.py', 'import os; print(os.getcwd())')
  // The output folder is gone before the run, so the two cases that fall back to it also show that
  // it is created when needed. `a.py` falls back because it is a file.
  rmdirSync(out)
  expect((await run({ script, cwd: join(root, cwd) })).stdout).toBe(`${join(root, folder)}\n`)
})

test('a failed script answers with its code and its real output', async () => {
  // `sys.exit` with a text writes that text to stderr and ends with code 1.
  const script = write('out/a.py', 'import sys; print("你好"); sys.exit("坏了")')
  expect(await run({ script })).toMatchObject({
    success: false,
    exitCode: 1,
    message: '脚本执行失败（退出码 1）',
    stdout: '你好\n',
    stderr: '坏了\n',
  })
})

test('of a workbook that another program holds, user and model learn what to do', async () => {
  const path = write('out/费用.xlsx', '')
  // The error is raised by hand, so the test needs no program that really locks the workbook.
  const script = write('a.py', "raise PermissionError(13, 'Permission denied', '费用.xlsx')")
  const reason = expect.stringContaining('请先在那里关闭它')
  expect(await run({ script })).toMatchObject({ success: false, path, reason, message: reason })
})

test('of a long output the end is kept; text of Chinese Windows can be read', async () => {
  const long = write('out/a.py', 'print("x" + "汉" * 120_000 + "结果")')
  const { stdout } = await run({ script: long })
  // The limit is 20,000 characters, not bytes: 19,997 + 2 for `结果` + 1 for the line break. The `x`
  // at the start is cut off.
  expect(stdout).toBe(`${'汉'.repeat(19_997)}结果\n`)
  const gbk = write('out/b.py', 'import sys; sys.stdout.buffer.write("文件不存在\\n".encode("gbk") * 20_000)')
  // A line has 6 characters with its break. 3,334 lines make 20,004, of which the last 20,000 are
  // kept, so the first line lacks 4.
  expect((await run({ script: gbk })).stdout).toBe('文件不存在\n'.repeat(3334).slice(-20_000))
})

// Bad arguments give an answer with `success: false` instead of an exception. The last case is the
// Node program itself, which exists but isn't a script.
test.each<[string, ToolArguments, string]>([
  ['no script', { code: 'print(1)' }, 'script 不能为空'],
  ['a relative path', { script: 'gen.py' }, 'script 必须是 Windows 绝对路径，收到：gen.py'],
  ['a missing script', { script: '/nowhere/gen.py' }, '脚本不存在：/nowhere/gen.py'],
  ['a program', { script: process.execPath }, '不支持的脚本类型：（仅支持'],
])('%s is refused with what the model has to change', async (_what, args, message) => {
  const answer = await run(args)
  expect(answer.success).toBe(false)
  expect(answer.message).toContain(message)
})

test('an interpreter that is missing is a failed start', async () => {
  vi.stubEnv('PYTHON', '/nowhere/python')
  const answer = await run({ script: write('out/a.py', '') })
  expect(answer).toMatchObject({
    success: false,
    exitCode: -1,
    message: expect.stringMatching(/^启动脚本失败：这里需要 Python.*python\.org/),
  })
  // A start that failed must leave no entry behind, or a later stop would deal with a process that
  // doesn't exist.
  expect(context.scriptChildren.size).toBe(0)
})

test('a misspelt script path runs the real script, and the model is told', async () => {
  const script = write('测试文件/gen.py', 'print(1)')
  const wrong = join(root, '测试 文件', 'Gen.py')
  const first = await run({ script: wrong })
  expect(first).toMatchObject({ success: true, script, stdout: '1\n' })
  expect(first.message).toContain(`实际按「${script}」执行`)
  expect(first.message).not.toContain('请照做')
  // The second wrong spelling in a row brings the firm note. The correct path in the next run
  // clears the count, so the wrong one after it counts as the first again.
  expect((await run({ script: wrong })).message).toContain('你已连续 2 次')
  await run({ script })
  expect((await run({ script: wrong })).message).not.toContain('请照做')
})

/**
 * Starts a child that sleeps and writes its pid to the file named by the first argument. With a
 * second argument the child gets a session of its own and thus leaves the script's process group.
 * Tests append what the script does afterwards.
 */
const SLEEPER = `
import subprocess, sys, time
child = subprocess.Popen([sys.executable, '-c', 'import time; time.sleep(600)'], start_new_session=len(sys.argv) > 2)
open(sys.argv[1], 'w').write(str(child.pid))
`

test.each([['in its group'], ['in a group of their own']])(
  'a stop ends the scripts of one task, with all they have started %s',
  async where => {
    const script = write('a.py', `${SLEEPER}time.sleep(600)`)
    const more = where.includes('own') ? ['own'] : []
    // Neither run is awaited yet: both scripts sleep for 600 seconds, and the stop has to come
    // while they run.
    const own = run({ script, args: [join(out, 'pid'), ...more] })
    const other = run({ script, args: [join(out, 'other'), ...more] }, { taskId: 'other' })
    const [grandchild, others] = [await pidIn(join(out, 'pid')), await pidIn(join(out, 'other'))]
    killActiveScripts(context, 'task')
    expect(await own).toMatchObject({ success: false, exitCode: -1 })
    // Processes may take a moment to disappear after the stop, so this is polled. The check on the
    // other task follows at once, as its child must still be there.
    await vi.waitFor(() => expect(isRunning(grandchild)).toBe(false))
    expect(isRunning(others)).toBe(true)
    // Without a task id the scripts of all tasks are ended, which also lets the second run settle.
    killActiveScripts(context)
    await other
    await vi.waitFor(() => expect(isRunning(others)).toBe(false))
  },
)

test('a service that an ended script has started lives on, and may go on writing', async () => {
  // The service inherits the script's output and prints every 0.02 seconds for about two minutes.
  // The run therefore has to answer when the script ends, not when its output closes.
  const service = 'import os, time\\nfor n in range(6000): print(n, flush=True); time.sleep(0.02)'
  const script = write('a.py', SLEEPER.replace('import time; time.sleep(600)', service))
  const answer = await run({ script, args: [join(out, 'pid')] })
  expect(answer.success).toBe(true)
  expect(context.scriptChildren.size).toBe(0)
  const pid = await pidIn(join(out, 'pid'))
  killActiveScripts(context)
  // In 300 ms the service prints about 15 more times, so it would fail here if writing to its
  // output had become impossible.
  await new Promise(resolve => setTimeout(resolve, 300))
  expect(isRunning(pid)).toBe(true)
  // Nothing else ends the service, so the test has to.
  killTree(pid)
})

test('too long a run is ended', async () => {
  // Without `flush`, Python would hold the text back in its buffer and lose it when the process is
  // killed.
  const script = write('a.py', `${SLEEPER}print("半", flush=True); time.sleep(600)`)
  // 5 ms is raised to 10 seconds, as the message shows, so this test takes at least that long.
  const answer = await run({ script, args: [join(out, 'pid')], timeoutMs: 5 })
  expect(answer).toMatchObject({ success: false, exitCode: -1, stdout: '半\n' })
  expect(answer.message).toContain('脚本执行超时（10 秒）')
  const grandchild = await pidIn(join(out, 'pid'))
  await vi.waitFor(() => expect(isRunning(grandchild)).toBe(false))
})

test('a script that deletes outside its folders goes on without harm; trusted, it may, until it changes', async () => {
  const photo = write('photos/a.png', 'p')
  const inside = write('out/old.txt', 'x')
  // Another user of the machine was there first.
  write('tmp/quorvane-script-guard', '')
  // `JSON.stringify` quotes the path so that Python can read it as a string.
  const script = write(
    'clean.py',
    `import os\nos.remove(${JSON.stringify(photo)})\nos.remove('old.txt')\nprint('done')`,
  )

  const kept = await run({ script })
  // The forbidden removal is skipped without an error: the script goes on to delete `old.txt` and
  // print `done`, and the run still succeeds.
  expect(kept).toMatchObject({ success: true, stdout: 'done\n', guard: { mode: 'block', skipped: 1, allowed: 0 } })
  expect(kept.message).toContain(
    `【跳过 1 处任务范围外的删除/移动】（这些文件都还在原处，没有被删除、移动或改名，不能算作完成）：remove(${photo})`,
  )
  expect(kept.stderr).toContain('已跳过任务范围外的删除/移动')
  expect([existsSync(photo), existsSync(inside)]).toEqual([true, false])

  trust(script)
  // The added blank changes the checksum after the script was trusted, so this run is blocked like
  // the first.
  writeFileSync(script, `${readFileSync(script, 'utf8')} `)
  // The run before has deleted this file; without a new one `os.remove` would fail for a reason
  // that has nothing to do with the guard.
  writeFileSync(inside, '')
  const changed = await run({ script })
  expect(changed.message).toContain('指纹不一致，白名单本次不生效')
  expect(existsSync(photo)).toBe(true)

  trust(script)
  writeFileSync(inside, '')
  // For a trusted script both removals are let through and counted, including the one in the
  // output folder.
  expect(await run({ script })).toMatchObject({ success: true, guard: { mode: 'warn', skipped: 0, allowed: 2 } })
  expect(existsSync(photo)).toBe(false)

  expect(audit()).toMatchObject([
    { kind: 'run', script, mode: 'block', ownerId: 'task', skipped: [{ op: 'remove', target: photo }] },
    { kind: 'run', mode: 'block' },
    { kind: 'run', mode: 'warn', allowed: [{ target: photo }, { target: inside }] },
  ])
})

test('files of a project, or of a folder that the user names, can be renamed, and what a script fails to rename makes it fail', async () => {
  const folder = dirname(write('project/简历/1.docx', 'x'))
  const script = write(
    'rename.py',
    "import os, sys\nfor name in sorted(os.listdir(sys.argv[1])): os.rename(sys.argv[1] + '/' + name, sys.argv[1] + '/张三_' + name)",
  )
  const refused = await run({ script, args: [folder] })
  // Unlike the skipped removal in the test above, a skipped rename makes the run fail.
  expect(refused).toMatchObject({ success: false, guard: { skipped: 1 } })
  expect(refused.message).toContain('没有被删除、移动或改名')
  context.deps.projects = { current: () => ({ dir: join(root, 'project') }) }
  expect(await run({ script, args: [folder] })).toMatchObject({ success: true })
  // The project is taken away again, so that the next run can be allowed by the task text alone.
  context.deps.projects = undefined
  // The path stands directly between Chinese characters, with no blank to mark where it ends.
  const taskText = `请把${join(root, 'project')}里的文件都改名`
  expect(await run({ script, args: [folder] }, { taskText })).toMatchObject({ success: true })
  // The two permitted runs have put the prefix there twice; the refused one has added nothing.
  expect(readdirSync(folder)).toEqual(['张三_张三_1.docx'])
})

test('the libraries that make documents work in a watched script', async () => {
  const script = write(
    'out/make.py',
    `import docx, fitz, os, shutil, tempfile
document = docx.Document()
document.add_paragraph('深基坑')
with tempfile.TemporaryDirectory() as folder:
    document.save(folder + '/a.docx')
    shutil.move(folder + '/a.docx', '成果.docx')
pdf = fitz.open()
pdf.new_page().insert_text((50, 50), 'text')
pdf.save('draft.pdf')
os.replace('draft.pdf', '成果.pdf')
os.makedirs('build/x')
shutil.rmtree('build')
pdf = fitz.open('成果.pdf')
print(docx.Document('成果.docx').paragraphs[0].text, pdf[0].get_text())`,
  )
  const answer = await run({ script })
  // `get_text` ends with a line break of its own and `print` adds the second.
  expect(answer).toMatchObject({ success: true, stdout: '深基坑 text\n\n', stderr: '' })
  expect(answer.guard).toBeUndefined()
  // The draft and the build folder are gone, so the moves and removals inside the output folder
  // have really happened and weren't just skipped.
  expect(readdirSync(out).sort()).toEqual(['make.py', '成果.docx', '成果.pdf'])
})

test('without the watchdog only scripts that delete nothing run', async () => {
  // The guard's folder is pointed at an ordinary file, so nothing can be put into it.
  vi.stubEnv('QV_GUARD_DIR', write('a-file', ''))
  const harmless = await run({ script: write('a.py', 'print(1)') })
  expect(harmless.success).toBe(true)
  const script = write('b.py', 'import os\nos.remove("x")')
  const answer = await run({ script })
  // The code -1 stands for a script that didn't end by itself; here it wasn't started, because its
  // text contains a removal.
  expect(answer).toMatchObject({ success: false, exitCode: -1, script })
  expect(answer.message).toMatch(/^脚本安全看门狗无法启用（/)
})

test('the screen is recorded only when the task asks for it', async () => {
  const script = write('home/skills/screen-recorder/go.py', 'print("recording")')
  // The text mentions screen recording but only asks for an introduction to it, so the word alone
  // must not open the gate.
  const refused = await run({ script }, { taskText: '介绍录屏技巧' })
  expect(refused).toMatchObject({
    success: false,
    exitCode: -1,
    message: expect.stringContaining('本次任务没有要求录屏'),
  })
  // Audit and log are checked before the next refused run, which could add entries of its own.
  expect(audit()).toMatchObject([{ kind: 'skill-gate', script, reason: 'sensitive-skill-not-requested' }])
  expect(logged).toEqual(['[skill-gate] 已拦截敏感技能脚本：go.py（任务未要求录屏）'])
  expect((await run({ script: join(root, 'home/skills/x/..//./screen-recorder/go.py') })).success).toBe(false)
  expect((await run({ script }, { taskText: '帮我录屏' })).stdout).toBe('recording\n')
  // A call that comes by local command passes although the default task text says nothing of
  // recording.
  expect((await run({ script }, { viaLocalCommand: true })).success).toBe(true)
})

test('Word is cleaned away after scripts that work it', async () => {
  // The script consists of a comment that names `win32com`: the text decides, not what the script
  // does.
  await run({ script: write('a.py', '# win32com') })
  expect(context.wordCleanupDeferred).toBe(true)
})
