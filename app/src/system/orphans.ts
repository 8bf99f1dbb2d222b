/**
 * Scripts whose application was killed. Each script is noted in the user's data while it runs, with when it began: a
 * process id alone may be a stranger's by the time that somebody looks.
 *
 * A script may die with its owner and leave what it has started: Windows ends it at once, elsewhere its next output
 * does. So the note's own time says until when the id was certainly the script's.
 *
 * Linux also shows a process' environment. There a script and all that it starts carry a mark, which is noted before the
 * script exists: no kill comes too early for that, and no child too late.
 */
import type { ChildProcess } from 'node:child_process'
import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { utimes } from 'node:fs/promises'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { namesInSync } from './lenient-files'
import { killTree } from './process-trees'
import { runProcess } from './processes'
import { ensureDir, uuid } from './util'

interface Known {
  pid: number
  /** On Linux the kernel's own words for its start, on Windows the time of it. */
  began: string | number
}

/** The system has created a process a moment before we read the clock. */
const WINDOWS_SLACK_MS = 2000
const SEEN_EVERY_MS = 1000
const MS_PER_TICK = 10

const folderOf = (userDataDir: string): string => join(userDataDir, 'running-scripts')

const known = (pid: number, at: number): Known => ({ pid, began: process.platform === 'win32' ? at : linuxStart(pid) })

const ourselves = (): Known => known(process.pid, performance.timeOrigin)

const MARK_VARIABLE = 'OLTRANE_SCRIPT'

/** Before a script is started. It gets `env` on top of its own, and is handed to `onStart`. */
export function watchScript(userDataDir: string): { env: NodeJS.ProcessEnv; onStart(child: ChildProcess): void } {
  const mark = uuid()
  const file = join(folderOf(userDataDir), `${mark}.json`)
  try {
    ensureDir(folderOf(userDataDir))
    if (process.platform === 'linux') writeFileSync(file, JSON.stringify({ mark, owner: ourselves() }))
  } catch {
    // A full disk doesn't keep the script from running.
  }
  return {
    env: { [MARK_VARIABLE]: mark },
    onStart(child) {
      noteRunning(userDataDir, child)
      if (child.pid) child.once('exit', () => forget(file))
      else forget(file)
    },
  }
}

/** Until it ends. What it leaves running then is a service, and stays. */
function noteRunning(userDataDir: string, child: ChildProcess): void {
  if (!child.pid) return
  try {
    const note = { script: known(child.pid, Date.now()), owner: ourselves() }
    const file = join(ensureDir(folderOf(userDataDir)), `${process.pid}-${child.pid}.json`)
    writeFileSync(file, JSON.stringify(note))
    const seeing = setInterval(() => void utimes(file, new Date(), new Date()).catch(() => {}), SEEN_EVERY_MS).unref()
    child.once('exit', () => {
      clearInterval(seeing)
      forget(file)
    })
  } catch {
    // A full disk doesn't keep the script from running.
  }
}

/** Ends the noted scripts whose owner is gone, with all that they have started. Never fails. */
export async function endOrphans(userDataDir: string): Promise<void> {
  for (const name of namesInSync(folderOf(userDataDir))) {
    const file = join(folderOf(userDataDir), name)
    try {
      const note: Note = JSON.parse(readFileSync(file, 'utf8'))
      if (await stillRuns(note.owner)) continue
      for (const pid of await orphansOf(note, statSync(file).mtimeMs)) killTree(pid)
    } catch {
      // Half a note, or one that its owner has just taken away.
    }
    forget(file)
  }
}

type Note = { owner: Known } & ({ mark: string } | { mark?: undefined; script: Known })

/** The script, or what it has started before it ended. */
async function orphansOf(note: Note, seenAt: number): Promise<number[]> {
  if (note.mark !== undefined) return bearersOf(note.mark)
  if (await stillRuns(note.script)) return [note.script.pid]
  const left = await leftBy(note.script)
  return left.filter(({ at }) => at <= seenAt + 2 * SEEN_EVERY_MS).map(({ pid }) => pid)
}

function forget(file: string): void {
  try {
    rmSync(file, { force: true })
  } catch {
    // It is looked at again at the next start.
  }
}

async function stillRuns({ pid, began }: Known): Promise<boolean> {
  if (process.platform !== 'win32') return began !== '' && linuxStart(pid) === began
  const start = await askPowerShell(
    `([DateTimeOffset](Get-Process -Id ${Number(pid)}).StartTime).ToUnixTimeMilliseconds()`,
  )
  return Math.abs(Number(start) - Number(began)) < WINDOWS_SLACK_MS
}

/** The processes that stem from whoever has had this id since the script, each with the time of its start. */
async function leftBy({ pid, began }: Known): Promise<{ pid: number; at: number }[]> {
  if (process.platform === 'win32') {
    const lines = await askPowerShell(
      `Get-CimInstance Win32_Process -Filter 'ParentProcessId=${Number(pid)}' | ForEach-Object ` +
        `{ '{0} {1}' -f $_.ProcessId, ([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds() }`,
    )
    return [...lines.matchAll(/(?<!\d)(\d+) (\d+)/g)]
      .map(([, child, at]) => ({ pid: Number(child), at: Number(at) }))
      .filter(({ at }) => at >= Number(began))
  }
  if (!String(began).startsWith(bootId())) return []
  const bootedAt = Date.now() - uptime() * 1000
  return namesInSync('/proc').flatMap(name => {
    const found = /^\d+$/.test(name) ? linuxProcess(Number(name)) : undefined
    return found?.session === pid ? [{ pid: Number(name), at: bootedAt + found.ticks * MS_PER_TICK }] : []
  })
}

function bearersOf(mark: string): number[] {
  return namesInSync('/proc')
    .map(Number)
    .filter(pid => {
      try {
        return (
          pid > 0 && pid !== process.pid && readFileSync(`/proc/${pid}/environ`).includes(`${MARK_VARIABLE}=${mark}`)
        )
      } catch {
        // Ended, or another user's.
        return false
      }
    })
}

async function askPowerShell(command: string): Promise<string> {
  const { stdout } = await runProcess('powershell.exe', ['-NoProfile', '-Command', command], { timeoutMs: 30_000 })
  return stdout.toString()
}

const bootId = (): string => readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()

/** Empty for a process that has ended. */
function linuxStart(pid: number): string {
  const found = linuxProcess(pid)
  return found ? `${bootId()} ${found.ticks}` : ''
}

/** Its session, and its start counted from that of the machine. Nothing for one that has ended. */
function linuxProcess(pid: number): { session: number; ticks: number } | undefined {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    return fields[0] === 'Z' ? undefined : { session: Number(fields[3]), ticks: Number(fields[19]) }
  } catch {
    return undefined
  }
}
