/**
 * Child processes: started hidden, without a command shell (but for batch files, `command-shell.ts`), and in a group of
 * their own, so that `process-trees.ts` can end all that they have started.
 */

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { closeSync, existsSync, openSync } from 'node:fs'
import { Socket } from 'node:net'
import { setAwakeTimeout } from './awake-time'
import { refuseTraps, shellFor } from './command-shell'
import { killTree } from './process-trees'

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
    const child = spawn(shell?.command ?? command, shell?.args ?? args, {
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

export function tailOf(stream: ChildProcess['stdout'], maxBytes: number): () => Buffer {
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
