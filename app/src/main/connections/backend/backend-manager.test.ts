/*
 * Tries the backend manager on real processes. A test writes a small program into a scratch
 * folder, has the manager start it on a free port, and judges by the reported statuses and by the
 * files the program leaves in that folder. The program adds a line to "starts" whenever it comes
 * up, so the lines there count the processes. Signals stand for accidents: SIGKILL for a death,
 * SIGSTOP for a hang. Other servers on the same port play a backend that already runs, or a
 * stranger.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startBackendServer } from '../../../../test/support/backend-server'
import { freePort } from '../../../../test/support/free-port'
import { startModelServer } from '../../../../test/support/model-server'
import { PATIENCE_MS } from '../../../../test/support/patience.mts'
import { isRunning } from '../../../../test/support/processes'
import { scratchDir } from '../../../../test/support/scratch'
import type { BackendStatus } from '../../../shared/connections/backend'
import type { Settings } from '../../../shared/settings'
import { BackendManager } from '.'

/** A backend program of a few lines. Its variations are what a test tries the manager with. */
const PROGRAM = `#!${process.execPath}
const { createServer } = require('node:http')
const { spawn } = require('node:child_process')
const { appendFileSync } = require('node:fs')
const port = Number(process.argv[process.argv.indexOf('--port') + 1])
appendFileSync('starts', process.pid + ' ' + process.argv.slice(2).join(' ') + ' ' + process.env.DSH_HOME + '\\n')
const answer = JSON.stringify({ type: 'server-response', result: { ok: true, value: { namespaces: [] } } })
`
/**
 * Gives the same backend-like reply to whatever is asked, which is enough for the manager to take
 * it for a backend.
 */
const SERVES = `createServer((request, response) => response.end(answer)).listen(port, '127.0.0.1')\n`
const IGNORES_REQUESTS_TO_END = `process.on('SIGTERM', () => {})\n`
/**
 * Never listens, and the timer keeps it alive. The file tells the test that the program has got
 * this far, and which process to signal.
 */
const TELLS_IT_WAITS = `appendFileSync('waits', String(process.pid)); setInterval(() => {}, 1000)\n`
/**
 * Detached, the child leads a process group of its own, so a signal to the backend's group
 * wouldn't reach it.
 */
const HAS_A_CHILD = `appendFileSync('child', String(spawn('sleep', ['60'], { detached: true }).pid))\n`

async function manage(program: string, settings: Partial<Settings> = {}, startMs = 120_000) {
  const folder = scratchDir()
  const dshCommand = join(folder, 'backend')
  writeFileSync(dshCommand, PROGRAM + program)
  chmodSync(dshCommand, 0o755)
  const backendPort = await freePort()
  const statuses: BackendStatus[] = []
  const manager = new BackendManager({
    // The test's settings come last and win over the port and command made here. The backendPort
    // that is returned stays the free one even then.
    getSettings: () => ({ backendPort, dshCommand, ...settings }),
    onStatus: status => statuses.push(status),
    log: () => {},
    userDataDir: folder,
    timing: { startMs, pollMs: 50, watchMs: 200, graceMs: 300 },
  })
  // Runs after a failed expectation too, so that no program outlives its test.
  onTestFinished(async () => void (await manager.stop()))
  // Waits until the file is there, not for a certain number of lines. Whoever expects a further
  // start has to wait for that separately.
  const read = (name: string) => vi.waitFor(() => readFileSync(join(folder, name), 'utf8'))
  return { manager, statuses, backendPort, read }
}

test('two starts at once make one process, which is told its port and home and is gone after a stop', async () => {
  const { manager, statuses, backendPort, read } = await manage(SERVES, { dshHome: '/some/home' })
  const answers = await Promise.all([manager.start(), manager.start()])
  expect(answers).toMatchObject([{ status: 'running', port: backendPort, error: '' }, { status: 'running' }])
  const starts = (await read('starts')).trim().split('\n')
  expect(starts).toEqual([expect.stringMatching(new RegExp(`^\\d+ web --port ${backendPort} /some/home$`))])
  expect(statuses.map(({ status }) => status)).toEqual(['starting', 'running'])
  expect(await manager.stop()).toMatchObject({ status: 'stopped' })
  // Checked without waiting: stop may answer only when the process has really ended.
  expect(isRunning(Number(starts[0]!.split(' ')[0]))).toBe(false)
})

test('what ignores the request to end is ended by force, with everything it started', async () => {
  const { manager, read } = await manage(SERVES + IGNORES_REQUESTS_TO_END + HAS_A_CHILD)
  await manager.start()
  const pids = [await read('starts'), await read('child')].map(text => Number.parseInt(text, 10))
  expect(pids.map(isRunning)).toEqual([true, true])
  await manager.stop()
  await vi.waitFor(() => expect(pids.map(isRunning)).toEqual([false, false]))
})

test('a backend that dies is started again, until it has died too often', async () => {
  const { manager, statuses, read } = await manage(SERVES)
  await manager.start()
  // Each line begins with the pid, and parseFloat reads just that. parseInt wouldn't do here,
  // because map would hand it the index as its radix.
  const pids = async () => (await read('starts')).trim().split('\n').map(Number.parseFloat)
  for (let starts = 1; starts <= 6; starts++) {
    await vi.waitFor(async () => expect(await pids()).toHaveLength(starts), PATIENCE_MS)
    await vi.waitFor(() => expect(manager.status).toBe('running'), PATIENCE_MS)
    process.kill((await pids()).at(-1)!, 'SIGKILL')
    // After the sixth kill this lets the manager notice the death before its status is read below.
    // Five deaths are made good, the sixth ends in an error, and a start by hand still works after
    // that.
    await vi.waitFor(() => expect(manager.status).not.toBe('running'), PATIENCE_MS)
  }
  expect(manager.statusInfo()).toMatchObject({ status: 'error', error: '平台后台进程已退出（code=null）' })
  expect(statuses.filter(({ status }) => status === 'running')).toHaveLength(6)
  expect(await manager.start()).toMatchObject({ status: 'running', error: '' })
})

test('a backend that dies while it starts is started again', async () => {
  // The program has already added its own line when it counts, so one line means the first
  // process. That one hangs until it is killed, and the second serves.
  const isFirst = `require('node:fs').readFileSync('starts', 'utf8').trim().split('\\n').length === 1`
  const { manager, statuses, read } = await manage(`if (${isFirst}) { ${TELLS_IT_WAITS} } else ${SERVES}`)
  const start = manager.start()
  process.kill(Number(await read('waits')), 'SIGKILL')
  expect(await start).toMatchObject({ status: 'running', error: '' })
  expect((await read('starts')).trim().split('\n')).toHaveLength(2)
  expect(statuses.map(({ status }) => status)).toEqual(['starting', 'starting', 'running'])
})

test('a backend that stalls stays in use, and one that hangs gives way to a new one on the same port', async () => {
  const { manager, statuses, read } = await manage(SERVES)
  await manager.start()
  const pid = Number.parseInt(await read('starts'), 10)
  process.kill(pid, 'SIGSTOP')
  // Longer than two rounds of watching at 200 ms, so the stall falls into them and must still not
  // count as a loss.
  await wait(500)
  process.kill(pid, 'SIGCONT')
  await vi.waitFor(async () => expect((await manager.health()).ok).toBe(true), PATIENCE_MS)
  expect(statuses.map(({ status }) => status)).toEqual(['starting', 'running'])
  // Nothing wakes it this time. A stopped process doesn't act on SIGTERM until it continues, so
  // the manager needs force to get the port back.
  process.kill(pid, 'SIGSTOP')
  expect(await manager.start()).toMatchObject({ status: 'running', error: '' })
  expect((await read('starts')).trim().split('\n')).toHaveLength(2)
})

test("a program that takes a used backend's port is no backend", async () => {
  const { manager, backendPort } = await manage(SERVES)
  const backend = await startBackendServer({}, backendPort)
  await manager.start()
  await backend.close()
  // The port answers again, but not as a backend does. An open port alone must not pass for the
  // lost connection.
  const stranger = createServer((_request, response) => response.end('<html>')).listen(backendPort, '127.0.0.1')
  onTestFinished(() => void stranger.close())
  await vi.waitFor(() => expect(manager.statusInfo()).toMatchObject({ status: 'error', error: '后台连接中断' }))
})

test('a backend that was already running is used, watched, and left running', async () => {
  const { manager, backendPort, read } = await manage(SERVES)
  const backend = await startBackendServer({}, backendPort)
  // No start time marks a backend that the manager didn't start itself. That is also why the stop
  // below leaves it running.
  expect(await manager.start()).toMatchObject({ status: 'running', startedAt: null })
  expect(await manager.stop()).toMatchObject({ status: 'running' })
  expect((await manager.health()).ok).toBe(true)
  await backend.close()
  await vi.waitFor(() => expect(manager.statusInfo()).toMatchObject({ status: 'error', error: '后台连接中断' }))
  expect(await manager.start()).toMatchObject({ status: 'running' })
  expect(await read('starts')).toMatch(/^\d+ web/)
})

test('a restart replaces the process', async () => {
  const { manager, read } = await manage(SERVES)
  await manager.start()
  expect(await manager.restart()).toMatchObject({ status: 'running' })
  expect((await read('starts')).trim().split('\n')).toHaveLength(2)
})

test('a stop overtakes a start, and a start waits for a stop', async () => {
  // The 300 ms between the line in "starts" and the listening leave room for the stop to arrive in
  // the middle of the start.
  const { manager, read } = await manage(`setTimeout(() => { ${SERVES} }, 300)\n`)
  const start = manager.start()
  await read('starts')
  const stop = manager.stop()
  const next = manager.start()
  expect(await stop).toMatchObject({ status: 'stopped' })
  expect(await start).not.toMatchObject({ status: 'running' })
  expect(await next).toMatchObject({ status: 'running', error: '' })
})

test("a stranger's server on the port is sent nothing but a question, and no backend is started", async () => {
  await using stranger = await startModelServer(() => ({ body: '<html>welcome' }))
  const { manager } = await manage(SERVES, { backendPort: Number(new URL(stranger.baseURL).port) })
  expect(await manager.start()).toMatchObject({
    status: 'error',
    startedAt: null,
    error: expect.stringContaining('已被其他程序占用'),
  })
  // Both paths only ask who is there.
  expect(stranger.requests.map(({ path }) => path)).toEqual(['/', '/api/settings.describe'])
})

test('a program that takes the port while the backend starts is named as the reason', async () => {
  // By itself this exit would be reported with code=1. With the port taken in the meantime, the
  // error has to name that instead.
  const { manager, backendPort, read } = await manage('setTimeout(() => process.exit(1), 300)')
  const start = manager.start()
  await read('starts')
  const stranger = createServer((_request, response) => response.end('<html>')).listen(backendPort, '127.0.0.1')
  onTestFinished(() => void stranger.close())
  expect(await start).toMatchObject({ status: 'error', error: expect.stringContaining('已被其他程序占用') })
})

// Each row gives a program, settings and the expected error. A missing command fails after the
// spawn, while one with a null character makes the spawn call itself throw, so both ways need a
// row.
test.each<[string, string, Partial<Settings>, RegExp, startMs?: number]>([
  [
    'a missing command',
    '',
    { dshCommand: '/nowhere/dsh' },
    /^平台后台启动失败：找不到程序「.*（请确认已部署平台后台与 Node.js）$/,
  ],
  ['a program that ends at once', 'process.exit(3)', {}, /^平台后台进程已退出（code=3）$/],
  ['a program that never answers', 'setInterval(() => {}, 1000)', {}, /^平台后台启动超时（60s）/, 1000],
  ['a port that there is not', '', { backendPort: 70_000 }, /^后台端口 70000 无效/],
  ['a command that no system takes', '', { dshCommand: 'a\0b' }, /^无法启动 平台后台（a\0b）：/],
])('a start that fails says so: %s', async (_what, program, settings, error, startMs) => {
  const { manager } = await manage(program, settings, startMs)
  const status = await manager.start()
  expect(status.status).toBe('error')
  expect(status.error).toMatch(error)
})

test('a program that came up too late is used after all, and still ended', async () => {
  // The handler is set before "waits" is written. A SIGUSR2 that came earlier would end the
  // process.
  const { manager, read, backendPort } = await manage(
    `process.once('SIGUSR2', () => { ${SERVES} })\n${TELLS_IT_WAITS}`,
    {},
    300,
  )
  expect(await manager.start()).toMatchObject({ status: 'error' })
  process.kill(Number(await read('waits')), 'SIGUSR2')
  await vi.waitFor(() => fetch(`http://127.0.0.1:${backendPort}`))
  expect(await manager.start()).toMatchObject({ status: 'running' })
  const starts = (await read('starts')).trim().split('\n')
  expect(starts).toHaveLength(1)
  // Although its start had failed, the process is still the manager's own, so a stop ends it,
  // unlike a backend that was found running.
  await manager.stop()
  expect(isRunning(Number.parseInt(starts[0]!, 10))).toBe(false)
})
