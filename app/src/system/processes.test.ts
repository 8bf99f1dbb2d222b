/*
 * Starts real Node processes and checks what comes back from them, how they end and what goes on
 * running afterwards. Most programs are short texts handed to Node with `-e`. One that has to be
 * followed notes its process number in a scratch file, where the test reads it to ask whether it
 * still runs. What would run on for ever is ended with `killTree`. The Windows rules are asked of
 * functions that take command, arguments or machine as plain values, so no Windows is needed for
 * them.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { isRunning, pidIn } from '../../test/support/processes'
import { scratchDir } from '../../test/support/scratch'
import { inQuotes, refuseTraps } from './command-shell'
import { killTree } from './process-trees'
import { isMissingPython, runProcess, spawnSettings, startProcess } from './processes'

const node = process.execPath
const run = (code: string, args: string[] = [], options = {}) => runProcess(node, ['-e', code, ...args], options)

/** A program that starts another, which holds its output and notes its own number in a file. */
const parentOf = (file: string, extra: string) => `
  const child = require('node:child_process').spawn(process.execPath, ['-e',
    'require("node:fs").writeFileSync(${JSON.stringify(JSON.stringify(file)).slice(1, -1)}, String(process.pid)); setInterval(() => {}, 1000)'
  ], { stdio: 'inherit', detached: process.argv.includes('own-group') })
  ${extra}`

test('arguments arrive as they are, whatever a shell would make of them', async () => {
  const hostile = ['$(id)', '`id`', '; rm -rf x', '"&calc&"', "it's", '%PATH%', 'a\nb', '*', '', '中文 😀', '-\\\\"']
  // Without `--`, Node would take an argument that starts with a dash for an option of its own.
  // After `-e` there is no script path, so the arguments begin at index 1 of `process.argv`.
  const { code, stdout } = await run('process.stdout.write(JSON.stringify(process.argv.slice(1)))', ['--', ...hostile])
  expect(code).toBe(0)
  expect(JSON.parse(stdout.toString())).toEqual(hostile)
})

test.each([
  ['plain text', 'a b&c', false],
  ['a JSON text', '{"port": 1}', false],
  ['a command behind a quote', 'x" & calc', true],
  ['a command before a quote', 'x|calc "', true],
  ['a line break', 'a\nb', true],
  ['a quote cut out of a variable', '%CMDCMDLINE:~-1%&calc', true],
  ['an encoded web address', 'https://a.cn:80/%E4%BD%A0?b=%20', false],
])('a batch file does not get %s: %j', (_what, argument, refused) => {
  // The trap stands second here, so looking at the first argument alone would not be enough.
  if (refused) expect(() => refuseTraps(['ok', argument])).toThrow('批处理')
  else refuseTraps([argument])
})

test.each([
  ['C:/a=b/x.bat', '""C:\\a=b\\x.bat" ^"1^""'],
  // In quotes it would be filled in.
  ['C:\\%TEMP%\\x.bat', '"C:\\^%TEMP^%\\x.bat ^"1^""'],
])('the path of a batch file reaches the command shell whole: %s', (path, line) => {
  // The path as it already stands in the command line: backslashes only, and a caret before each
  // percent sign. The first path gets quotes of its own, the second line comes back unchanged.
  const escaped = path.replaceAll('/', '\\').replaceAll('%', '^%')
  expect(inQuotes(path, ['/c', `"${escaped} ^"1^""`], ['/c', `"${escaped}"`])).toEqual(['/c', line])
})

test('a program settles as soon as it has ended, although a grandchild holds its output', async () => {
  const file = join(scratchDir(), 'pid')
  // The parent waits for the grandchild's file before it prints, then lets go of its timer and its
  // child, so that nothing keeps it from ending by itself. The grandchild has inherited the
  // output, so `close` doesn't come and the run settles by the drain timer after `exit`.
  const { code, stdout } = await run(
    parentOf(
      file,
      'const wait = setInterval(() => { if (require("node:fs").existsSync(' +
        JSON.stringify(file) +
        ')) { process.stdout.write("done"); clearInterval(wait); child.unref() } }, 10)',
    ),
  )
  const grandchild = await pidIn(file)
  expect({ code, output: stdout.toString() }).toEqual({ code: 0, output: 'done' })
  expect(isRunning(grandchild)).toBe(true)
  killTree(grandchild)
})

// In a group of its own, the grandchild isn't reached by a signal to the parent's group; off
// Windows, `killTree` finds it by its parent's number.
test.each(['same group', 'own-group'])('too long a run ends with all that it started (%s)', async group => {
  const file = join(scratchDir(), 'pid')
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] })
  const running = run(parentOf(file, ''), [group], { timeoutMs: 600_000 })
  const grandchild = await pidIn(file)
  vi.advanceTimersByTime(600_000)
  // Real timers must be back before the run is awaited: the exit arrives only later, and a drain
  // timer set on the fake clock would stand still.
  vi.useRealTimers()
  expect(await running).toMatchObject({ code: null, timedOut: true, aborted: false })
  // The run settles with the program itself, so the grandchild may need a moment longer.
  await vi.waitFor(() => expect(isRunning(grandchild)).toBe(false))
})

test('a run can be called off, before and after its start', async () => {
  const controller = new AbortController()
  const running = run('setInterval(() => {}, 1000)', [], {
    signal: controller.signal,
    onStart: () => setTimeout(() => controller.abort(), 50),
  })
  expect(await running).toMatchObject({ aborted: true, timedOut: false })
  const file = join(scratchDir(), 'ran')
  // The signal is already aborted, so the run resolves before anything is started and the file
  // never appears.
  expect(
    await run(`require('node:fs').writeFileSync(${JSON.stringify(file)}, '')`, [], { signal: controller.signal }),
  ).toMatchObject({ aborted: true })
  expect(existsSync(file)).toBe(false)
})

test('of a long output the end is kept', async () => {
  // The last 1000 bytes are 997 times `a` and the three of `end`.
  const { stdout } = await run('process.stdout.write("a".repeat(5_000_000) + "end")', [], { maxOutputBytes: 1000 })
  expect(stdout.toString()).toBe(`${'a'.repeat(997)}end`)
})

test('a program that is missing fails the run; one that fails says how', async () => {
  // Only a failed start rejects; a program that ends with code 3 resolves with that code.
  await expect(runProcess('no-such-program', [])).rejects.toThrow('ENOENT')
  const { code, stderr } = await run('console.error("why"); process.exit(3)')
  expect({ code, error: stderr.toString().trim() }).toEqual({ code: 3, error: 'why' })
})

test('a detached program outlives the one that started it', async () => {
  const folder = scratchDir()
  const file = join(folder, 'pid')
  const program = join(folder, 'own.js')
  writeFileSync(
    program,
    `require('node:fs').writeFileSync(${JSON.stringify(file)}, String(process.pid)); setInterval(() => {}, 1000)`,
  )
  const child = startProcess(node, [program], { detached: true })
  // The same number on both sides shows that the child is the program itself, with no shell in
  // between.
  expect(await pidIn(file)).toBe(child.pid)
  killTree(child.pid)
  await vi.waitFor(() => expect(isRunning(child.pid!)).toBe(false))
})

test.each([
  ['node.exe', false, true],
  ['powershell.exe', false, false],
  ['C:\\Windows\\PowerShell', false, false],
  ['C:\\npm\\dsh.cmd', true, false],
])(
  'on Windows, %s that is to outlive us is detached only if it can do without a console',
  (command, throughCmd, detached) => {
    const machine = { isWindows: true, throughCmd }
    expect(spawnSettings(command, { detached: true }, machine)).toMatchObject({ detached, windowsHide: true })
    // Without `detached` even `node.exe` stays attached, and `showWindow` is what turns hiding
    // off.
    expect(spawnSettings(command, { showWindow: true }, machine)).toMatchObject({ detached: false, windowsHide: false })
  },
)

// Both are needed: 9009 from another command is that command's own code, and a Python that ends
// with 1 did run.
test('only Python’s own stub counts as no Python', () => {
  expect([isMissingPython('python', 9009), isMissingPython('python', 1), isMissingPython('a.bat', 9009)]).toEqual([
    true,
    false,
    false,
  ])
})
