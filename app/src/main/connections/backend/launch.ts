/**
 * How the agent backend is started. On Windows a command that npm installed is a launcher script, which names the
 * program to run; that program is run without the script where it can be found. Where the usual command is missing,
 * the backend that comes with the platform takes its place.
 */
import type { ChildProcess } from 'node:child_process'
import { readFileSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import nodePath, { type PlatformPath } from 'node:path'
import { startProcess } from '../../../system/processes'
import { ensureDir } from '../../../system/util'

export const USUAL_COMMAND = 'dsh'

const ENTRY_SCRIPT = /node_modules[\\/][^\s"%]{0,200}bin\.js/i

export interface Launch {
  kind: 'node' | 'shell' | 'plain' | 'built-in'
  command: string
  args: string[]
}

/** What the answer depends on; tests describe another machine. */
export interface Machine {
  isWindows: boolean
  path: PlatformPath
  env: NodeJS.ProcessEnv
  home: string
  isFile(path: string): boolean
  read(path: string): string
  /** The program of the platform's own backend. */
  builtIn: Launch
}

export const thisMachine = (builtInProgram: string): Machine => ({
  isWindows: process.platform === 'win32',
  path: nodePath,
  env: process.env,
  home: homedir(),
  isFile: path => {
    try {
      return statSync(path).isFile()
    } catch {
      // Search paths name folders that nobody may read, and drives that are away.
      return false
    }
  },
  read: path => readFileSync(path, 'utf8'),
  builtIn: { kind: 'built-in', command: process.execPath, args: [builtInProgram] },
})

export function resolveLaunch(command: string, machine: Machine): Launch {
  const launcher = machine.isWindows ? launcherCandidates(command, machine).find(machine.isFile) : undefined
  if (launcher) return launchOf(launcher, machine)
  if (command === USUAL_COMMAND && !isOnSearchPath(command, machine)) return machine.builtIn
  return { kind: machine.isWindows ? 'shell' : 'plain', command, args: [] }
}

interface Wanted {
  port: number
  home: string | undefined
  userDataDir: string | undefined
}

export const startBackend = ({ command, args }: Launch, { port, home, userDataDir }: Wanted): ChildProcess =>
  startProcess(command, [...args, 'web', '--port', String(port)], {
    cwd: userDataDir ? ensureDir(userDataDir) : homedir(),
    env: {
      ...process.env,
      ...(home && { DSH_HOME: home }),
      ...(userDataDir && { QUOR_VANE_USER_DATA: userDataDir }),
      OLTRANE_PID: String(process.pid),
    },
    detached: true,
  })

function launcherCandidates(command: string, { path, env, home }: Machine): string[] {
  if (path.isAbsolute(command) && /\.(cmd|ps1)$/i.test(command)) return [command]
  const name = /\.(cmd|bat)$/i.test(command) ? command.slice(0, -4) : command.replace(/\.ps1$/i, '')
  return [env.APPDATA, env.LOCALAPPDATA, home].flatMap(folder =>
    folder ? ['.cmd', '.ps1'].map(ending => path.join(folder, 'npm', name + ending)) : [],
  )
}

function launchOf(launcher: string, { path, isFile, read }: Machine): Launch {
  const folder = path.dirname(launcher)
  const script = entryScript(launcher, read)
  const entry = script && path.resolve(folder, script)
  if (entry && isFile(entry)) {
    const node = path.join(folder, 'node.exe')
    return { kind: 'node', command: isFile(node) ? node : 'node', args: [entry] }
  }
  if (!/\.ps1$/i.test(launcher)) return { kind: 'shell', command: launcher, args: [] }
  return {
    kind: 'shell',
    command: 'powershell.exe',
    args: ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', launcher],
  }
}

function entryScript(launcher: string, read: Machine['read']): string | undefined {
  try {
    return read(launcher).match(ENTRY_SCRIPT)?.[0]
  } catch {
    return undefined
  }
}

function isOnSearchPath(command: string, { isWindows, path, env, isFile }: Machine): boolean {
  const endings = isWindows ? (env.PATHEXT || '.COM;.EXE;.BAT;.CMD').split(';') : ['']
  return (env.PATH ?? '')
    .split(path.delimiter)
    .filter(folder => folder !== '')
    .some(folder => endings.some(ending => isFile(path.join(folder, command + ending))))
}
