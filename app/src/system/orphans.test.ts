/*
 * Checks endOrphans with live processes and, for Windows, with shell snippets in place of its
 * commands. A test lets watchScript write a note, rewrites it with an owner whose `began` cannot
 * match, so that the owner counts as gone, and calls endOrphans. The signal a process ends by then
 * tells the outcome: SIGKILL came from endOrphans, SIGTERM from the test itself because the
 * process had been spared.
 */
import { type ChildProcess, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isRunning, pidIn } from '../../test/support/processes'
import { scratchDir } from '../../test/support/scratch'
import { asOnWindows } from '../../test/support/windows'
import { endOrphans, watchScript } from './orphans'
import { killTree, treesEnded } from './process-trees'
import { startProcess } from './processes'

/** Leaves only the note that every system has: Linux's own, by the mark, would find the script first. */
function noteById(data: string, child: ChildProcess): void {
  const { env, onStart } = watchScript(data)
  onStart(child)
  // `force` because the note by the mark exists on Linux only. The child never carries that mark,
  // having been started before `env` was made.
  rmSync(join(data, 'running-scripts', `${env.OLTRANE_SCRIPT}.json`), { force: true })
}

test('neither the script of an owner who runs is ended, nor a stranger who has got a noted id', async () => {
  const data = scratchDir()
  const folder = join(data, 'running-scripts')
  const child = startProcess('sleep', ['600'])
  onTestFinished(() => killTree(child.pid))
  noteById(data, child)
  await endOrphans(data)
  // The note is still there because its owner is this very test process. Had endOrphans taken the
  // owner for dead, there would be no file to read.
  const file = join(folder, readdirSync(folder)[0]!)
  const { script, owner } = JSON.parse(readFileSync(file, 'utf8'))

  writeFileSync(
    file,
    JSON.stringify({ script: { ...script, began: 'earlier' }, owner: { ...owner, began: 'earlier' } }),
  )
  await endOrphans(data)
  expect(readdirSync(folder)).toEqual([])
  // A signal that is sent later would not be the one that it ends by.
  child.kill('SIGTERM')
  await expect.poll(() => child.signalCode).toBe('SIGTERM')
  expect(isRunning(script.pid)).toBe(false)
})

test.each([
  ['is ended', 0, 'SIGKILL'],
  ['stays when it began after the script was last seen, as a stranger’s would', 60, 'SIGTERM'],
])('what a script has started that died with its owner %s', async (_what, secondsAgo, signal) => {
  const data = scratchDir()
  const [pidFile, heard] = [join(data, 'pid'), join(data, 'heard')]
  // SIGKILL cannot be trapped, so `heard` appears only if the helper lived until the SIGTERM. The
  // sleeps are short because a shell runs its trap only after the current command.
  const helper = `trap 'echo > ${heard}; exit' TERM; printf $$ > ${pidFile}; while :; do sleep 0.05; done`
  const child = startProcess('sh', ['-c', 'sh -c "$0" >/dev/null 2>&1 & wait', helper])
  onTestFinished(() => killTree(child.pid))
  noteById(data, child)
  const file = join(data, 'running-scripts', readdirSync(join(data, 'running-scripts'))[0]!)
  const { script, owner } = JSON.parse(readFileSync(file, 'utf8'))
  // The helper writes its id after setting the trap, so from here on a SIGTERM is sure to be
  // heard.
  const left = await pidIn(pidFile)
  child.kill('SIGKILL')
  // On exit the note is removed and its time no longer renewed. Rewritten any earlier, it would be
  // lost to that.
  await once(child, 'exit')

  // As an owner leaves it who was killed.
  writeFileSync(file, JSON.stringify({ script, owner: { ...owner, began: 'earlier' } }))
  const lastSeen = Date.now() / 1000 - secondsAgo
  // Starts up to two seconds after this time still count as the script's. With 0 the helper falls
  // within; with 60 the limit lies 58 seconds back, before it began.
  utimesSync(file, lastSeen, lastSeen)
  await endOrphans(data)
  spawnSync('sh', ['-c', `kill ${left}`])
  await expect.poll(() => isRunning(left)).toBe(false)
  expect(existsSync(heard) ? 'SIGTERM' : 'SIGKILL').toBe(signal)
})

test.runIf(process.platform === 'linux')(
  'a script whose owner died before it could note it is found by its mark',
  async () => {
    const data = scratchDir()
    // `onStart` is never called, so the note holds a mark but no process id.
    const { env } = watchScript(data)
    const sleeping = (own: typeof env) => startProcess('sleep', ['600'], { env: { ...process.env, ...own } })
    const [marked, other] = [sleeping(env), sleeping(watchScript(scratchDir()).env)]
    onTestFinished(() => [marked, other].forEach(({ pid }) => void killTree(pid)))
    const file = join(data, 'running-scripts', readdirSync(join(data, 'running-scripts'))[0]!)
    const { mark, owner } = JSON.parse(readFileSync(file, 'utf8'))
    writeFileSync(file, JSON.stringify({ mark, owner: { ...owner, began: 'earlier' } }))
    await endOrphans(data)
    other.kill('SIGTERM')
    await expect.poll(() => [marked.signalCode, other.signalCode]).toEqual(['SIGKILL', 'SIGTERM'])
  },
)

test('on Windows, of those who name a dead script as their parent only its own children are ended', async () => {
  const now = Date.now()
  const began = now - 60_000
  // Asked for a start time, this prints nothing, which reads as 0, so owner 4 and script 8 both
  // count as gone. Of the children, 12 began before the script and 20 long after the note's time;
  // only 16 fits between.
  const folder = asOnWindows({
    'powershell.exe': `case "$3" in *ParentProcessId=8*) echo 12 ${began - 5000}; echo 16 ${began + 5000}; echo 20 ${now + 60_000} ;; esac`,
    taskkill: 'echo $2 >> "$0.ended"',
  })
  mkdirSync(join(folder, 'running-scripts'))
  const note = { script: { pid: 8, began }, owner: { pid: 4, began } }
  writeFileSync(join(folder, 'running-scripts', '4-8.json'), JSON.stringify(note))
  await endOrphans(folder)
  // endOrphans doesn't wait for the trees it kills, so the record may not be written yet.
  await treesEnded()
  expect(readFileSync(join(folder, 'taskkill.ended'), 'utf8')).toBe('16\n')
})
