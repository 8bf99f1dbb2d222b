/**
 * Scripts whose application was killed. Each script is noted in the user's data while it runs, with when it began: a
 * process id alone may be a stranger's by the time that somebody looks.
 */
import type { ChildProcess } from 'node:child_process'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { killTree, runProcess } from './processes'
import { ensureDir, namesIn } from './util'

interface Known {
  pid: number
  /** On Linux the kernel's own words for its start, on Windows the time of it. */
  began: string | number
}

/** The system has created a process a moment before we read the clock. */
const WINDOWS_SLACK_MS = 2000

const folderOf = (userDataDir: string): string => join(userDataDir, 'running-scripts')

const known = (pid: number, at: number): Known => ({ pid, began: process.platform === 'win32' ? at : linuxStart(pid) })

/** Until it ends. What it leaves running then is a service, and stays. */
export function noteRunning(userDataDir: string | undefined, child: ChildProcess): void {
  if (!userDataDir || !child.pid) return
  const note = { script: known(child.pid, Date.now()), owner: known(process.pid, performance.timeOrigin) }
  try {
    const file = join(ensureDir(folderOf(userDataDir)), `${process.pid}-${child.pid}.json`)
    writeFileSync(file, JSON.stringify(note))
    child.once('exit', () => forget(file))
  } catch {
    // A full disk doesn't keep the script from running.
  }
}

/** Ends the noted scripts whose owner is gone, with all that they have started. Never fails. */
export async function endOrphans(userDataDir: string): Promise<void> {
  for (const name of namesIn(folderOf(userDataDir))) {
    const file = join(folderOf(userDataDir), name)
    try {
      const { script, owner }: Record<string, Known> = JSON.parse(readFileSync(file, 'utf8'))
      if (await stillRuns(owner)) continue
      if (await stillRuns(script)) killTree(script.pid)
    } catch {
      // Half a note, or one that its owner has just taken away.
    }
    forget(file)
  }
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
  const command = `([DateTimeOffset](Get-Process -Id ${Number(pid)}).StartTime).ToUnixTimeMilliseconds()`
  const { stdout } = await runProcess('powershell.exe', ['-NoProfile', '-Command', command], { timeoutMs: 30_000 })
  return Math.abs(Number(stdout.toString()) - Number(began)) < WINDOWS_SLACK_MS
}

/** Empty for a process that has ended. */
function linuxStart(pid: number): string {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
    return fields[0] === 'Z' ? '' : `${readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()} ${fields[19]}`
  } catch {
    return ''
  }
}
