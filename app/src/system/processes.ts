/**
 * Child processes: started hidden, without a command shell, in a group of their own, and ended as a whole tree.
 */

import { type ChildProcess, spawn as nodeSpawn, type SpawnOptions, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, existsSync, openSync, readdirSync, readFileSync } from 'node:fs'
import { Socket } from 'node:net'
import { win32 } from 'node:path'
import crossSpawn from 'cross-spawn'
import { setAwakeTimeout } from './awake-timeout'
import { sleep } from './util'

interface ProcessOptions {
  cwd?: string
  env?: NodeJS.ProcessEnv
  /** Lets the process outlive the platform, with no pipe between them. */
  detached?: boolean
  /** Its standard input is a pipe that stays open. */
  openInput?: boolean
  /** For programs that the user is to see. Hiding is handed on to whatever a program opens. */
  showWindow?: boolean
  /** All that it prints is added to this file, in place of the pipes. */
  outputFile?: string
}

/**
 * Starts a program. Its arguments go as a list, so nothing in them is ever read by a shell. Launcher scripts such as
 * `npx` are found as a terminal finds them.
 */
export function startProcess(command: string, args: readonly string[], options: ProcessOptions = {}): ChildProcess {
  const { cwd, env, detached, openInput, outputFile } = options
  const isWindows = process.platform === 'win32'
  const shell = isWindows ? shellFor(command, args, { cwd, env }) : undefined
  if (shell) refuseTraps(args)
  const output = outputFile ? openSync(outputFile, 'a') : detached ? 'ignore' : 'pipe'
  try {
    const child = nodeSpawn(shell?.command ?? command, shell?.args ?? args, {
      ...spawnSettings(command, options, { isWindows, throughCmd: shell !== undefined }),
      windowsVerbatimArguments: shell !== undefined,
      stdio: [openInput ? 'pipe' : 'ignore', output, output],
    })
    if (detached) child.unref()
    return child
  } finally {
    if (typeof output === 'number') closeSync(output)
  }
}

export function spawnSettings(
  command: string,
  { cwd, env, detached = false, showWindow }: ProcessOptions,
  { isWindows, throughCmd }: { isWindows: boolean; throughCmd: boolean },
): SpawnOptions {
  // Detached, these have no console: PowerShell ends without doing anything, and what `cmd` starts opens one of its
  // own. What they start outlives the platform all the same.
  const needsConsole = throughCmd || /(^|[\\/])(powershell|pwsh|cmd)(\.exe)?$/i.test(command)
  return {
    cwd,
    // On Windows, Python would read and print in the system's old encoding.
    env: { PYTHONUTF8: '1', PYTHONIOENCODING: 'utf-8', ...(env ?? process.env) },
    shell: false,
    windowsHide: !showWindow,
    // Off Windows this gives the process a group, by which its whole tree can be ended.
    detached: !isWindows || (detached && !needsConsole),
  }
}

/**
 * Windows runs `.cmd` and `.bat` files, and nothing else, through its command shell. A program from its Store is an
 * alias that can't be looked at, so it seems to be missing, but it starts like any other.
 */
function shellFor(command: string, args: readonly string[], settings: SpawnOptions): ShellCall | undefined {
  const { _parse: parse } = crossSpawn as unknown as {
    _parse(command: string, args: readonly string[], settings: SpawnOptions): ShellCall
  }
  const call = parse(command, args, settings)
  if (call.file === undefined || !call.options.windowsVerbatimArguments) return undefined
  return { ...call, args: inQuotes(command, call.args, parse(command, [], settings).args) }
}

interface ShellCall {
  /** What it would run, if that is there. */
  file?: string
  command: string
  args: string[]
  options: SpawnOptions
}

/**
 * The shell takes what stands before "=", "," or ";" for the whole path, also behind its sign for an escape. Only in
 * quotes it doesn't; but there it would fill in a variable. `alone` is the same call without arguments.
 */
export function inQuotes(path: string, call: readonly string[], alone: readonly string[]): string[] {
  if (/%[^%]+%/.test(path)) return [...call]
  const given = call.at(-1)!.slice(alone.at(-1)!.length - 1)
  return [...call.slice(0, -1), `""${win32.normalize(path)}"${given}`]
}

export const PYTHON_MISSING =
  '这里需要 Python，但这台电脑上没有找到。请到 python.org 下载并安装 Python 3，装好后再试一次'

export class PythonMissingError extends Error {
  readonly code = 'ENOENT'

  constructor(cause?: Error) {
    super(PYTHON_MISSING, { cause })
  }
}

const PYTHON = /(^|[\\/])python[\d.]*(\.exe)?$/i

/** Windows has a stub in the place of a Python that isn't installed, which points to the Store and ends so. */
export const isMissingPython = (command: string, code: number | null): boolean => code === 9009 && PYTHON.test(command)

/** What a person can do about a program that didn't start. */
function startFailure(command: string, error: NodeJS.ErrnoException, cwd: string | undefined): Error {
  // A working folder that is gone gives the same error.
  const isMissing = error.code === 'ENOENT' && PYTHON.test(command) && (!cwd || existsSync(cwd))
  return isMissing ? new PythonMissingError(error) : error
}

/** Cuts a piece out of a variable's text, which may be a quote: `%CMDCMDLINE:~-1%`. */
const PART_OF_VARIABLE = /%[^%]+:~|%[^%][^%:]*:[^%]*=/

/**
 * Such a file reads its arguments a second time, without their escapes. A quote then ends the quoted text, and what
 * follows could run as a command; behind a line break everything is lost.
 */
export function refuseTraps(args: readonly string[]): void {
  const trap = args.find(
    argument =>
      /[\r\n]/.test(argument) ||
      (argument.includes('"') && /[&|<>^]/.test(argument)) ||
      PART_OF_VARIABLE.test(argument),
  )
  if (trap !== undefined) throw new Error(`这个参数无法安全地传给批处理脚本：${trap.slice(0, 100)}`)
}

export interface ProcessResult {
  code: number | null
  stdout: Buffer
  stderr: Buffer
  timedOut: boolean
  aborted: boolean
}

interface RunOptions extends ProcessOptions {
  timeoutMs?: number
  signal?: AbortSignal
  /** Called with the process as soon as it runs, for registries of running processes. */
  onStart?: (child: ChildProcess) => void
  /** Of a longer output only the last bytes are kept. */
  maxOutputBytes?: number
}

/** What is still on its way through the pipes when a process has ended arrives within this time. */
const DRAIN_MS = 200

/**
 * Runs a program to its end. It settles as soon as the program itself has ended or was killed, even when something
 * that it started still holds its output. Fails only when the program can't be started.
 */
export function runProcess(command: string, args: readonly string[], options: RunOptions = {}): Promise<ProcessResult> {
  const { timeoutMs, signal, onStart, maxOutputBytes = 8 * 1024 * 1024, ...rest } = options
  return new Promise((resolve, reject) => {
    if (signal?.aborted) {
      resolve({ code: null, stdout: Buffer.alloc(0), stderr: Buffer.alloc(0), timedOut: false, aborted: true })
      return
    }
    const child = startProcess(command, args, rest)
    const stdout = tailOf(child.stdout, maxOutputBytes)
    const stderr = tailOf(child.stderr, maxOutputBytes)
    let timedOut = false
    const end = () => killTree(child.pid)
    const endLate = () => {
      timedOut = true
      end()
    }
    const stopTimer = timeoutMs ? setAwakeTimeout(endLate, timeoutMs) : undefined
    const release = () => {
      stopTimer?.()
      signal?.removeEventListener('abort', end)
    }
    signal?.addEventListener('abort', end, { once: true })
    child.once('error', error => {
      release()
      reject(startFailure(command, error, options.cwd))
    })
    child.once('exit', code => {
      release()
      if (isMissingPython(command, code)) return reject(new PythonMissingError())
      let settled = false
      const settle = () => {
        if (settled) return
        settled = true
        letGo(child.stdout)
        letGo(child.stderr)
        resolve({ code, stdout: stdout(), stderr: stderr(), timedOut, aborted: signal?.aborted ?? false })
      }
      child.once('close', settle)
      // After a busy moment what has arrived meanwhile is read first.
      setTimeout(() => setImmediate(settle), DRAIN_MS)
    })
    onStart?.(child)
  })
}

/** Whoever still writes there goes on: a closed pipe would end a service that the program has left behind. */
function letGo(stream: ChildProcess['stdout']): void {
  stream?.removeAllListeners('data').resume()
  if (stream instanceof Socket) stream.unref()
}

function tailOf(stream: ChildProcess['stdout'], maxBytes: number): () => Buffer {
  let chunks: Buffer[] = []
  let length = 0
  stream?.on('data', (chunk: Buffer) => {
    chunks.push(chunk)
    length += chunk.length
    if (length > 2 * maxBytes) {
      chunks = [Buffer.concat(chunks).subarray(-maxBytes)]
      length = maxBytes
    }
  })
  return () => Buffer.concat(chunks).subarray(-maxBytes)
}

const endings = new Set<Promise<void>>()

/** For the quit. On Windows another program ends the trees, and it would go with us before it is done. */
export const treesEnded = (): Promise<unknown> => Promise.all(endings)

/** Ends a process with everything that it started. Processes that are gone are no failure. */
export function killTree(pid: number | undefined): void {
  if (!pid) return
  if (process.platform === 'win32') {
    const taskkill = nodeSpawn('taskkill', ['/pid', String(pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' })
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
    for (const deadline = performance.now() + graceMs; isLeft() && performance.now() < deadline; ) await sleep(50)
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
