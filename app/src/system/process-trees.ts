/** Ends processes together with all that they have started. */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

const endings = new Set<Promise<void>>()

/** For the quit. On Windows another program ends the trees, and it would go with us before it is done. */
export const treesEnded = (): Promise<unknown> => Promise.all(endings)

/** Ends a process with everything that it started. Processes that are gone are no failure. */
export function killTree(pid: number | undefined): void {
  if (!pid) return
  if (process.platform === 'win32') {
    const taskkill = spawn('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' })
    const ended = once(taskkill, 'exit').catch(() => [1])
    const ending = ended.then(([code]) => {
      // Where it can't help, at least the process itself ends.
      if (code !== 0) endOne(pid)
      endings.delete(ending)
    })
    endings.add(ending)
    return
  }
  // Read before anything ends: an orphan no longer names its parent.
  const tree = [pid, ...descendantsOf(pid)]
  for (const target of [-pid, ...tree]) endOne(target)
}

function endOne(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended by itself.
  }
}

/** One of another user's is, too. */
export function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** Asks a process to end. What is left after the grace time, of it and of all that it started, is ended by force. */
export async function endProcess(child: ChildProcess, graceMs: number): Promise<void> {
  const { pid } = child
  if (!pid) return
  const tree = process.platform === 'win32' ? [] : [pid, ...descendantsOf(pid)]
  // Windows has no request to end that a program without a window would hear.
  if (process.platform === 'win32') killTree(pid)
  else child.kill()
  const isLeft = () => {
    if (child.exitCode === null && child.signalCode === null) return true
    return tree.length > 1 && runningProcesses().some(([running]) => tree.includes(running))
  }
  const endsInTime = async () => {
    for (const deadline = performance.now() + graceMs; isLeft() && performance.now() < deadline; ) await wait(50)
    return !isLeft()
  }
  if (await endsInTime()) return
  killTree(pid)
  tree.forEach(killTree)
  // Until it has ended it holds what it had, such as its port.
  await endsInTime()
}

function descendantsOf(root: number): number[] {
  const childrenOf = new Map<number, number[]>()
  for (const [pid, parent] of runningProcesses()) {
    childrenOf.set(parent, [...(childrenOf.get(parent) ?? []), pid])
  }
  const found: number[] = []
  for (let next = [root]; next.length > 0; ) {
    next = next.flatMap(pid => childrenOf.get(pid) ?? [])
    found.push(...next)
  }
  return found
}

function runningProcesses(): [pid: number, parent: number][] {
  if (process.platform === 'linux') {
    return readdirSync('/proc')
      .filter(name => /^\d+$/.test(name))
      .flatMap(name => {
        try {
          // The program's name stands in brackets and may hold anything; the parent is the second field behind it.
          const stat = readFileSync(`/proc/${name}/stat`, 'utf8')
          const [state, parent] = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
          // Zombies have ended; somebody has yet to ask how.
          return state === 'Z' ? [] : [[Number(name), Number(parent)] satisfies [number, number]]
        } catch {
          return []
        }
      })
  }
  const { stdout } = spawnSync('ps', ['-A', '-o', 'pid=,ppid='], { encoding: 'utf8' })
  return (stdout ?? '')
    .trim()
    .split('\n')
    .map(line => line.trim().split(/\s+/).map(Number) as [number, number])
}
