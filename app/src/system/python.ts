/**
 * The one Python that everything runs on, so that what a skill's check finds missing is missing for its scripts too.
 *
 * It is the one on the search path, where users have installed their packages so far. A first name there may be a stub
 * that leads to a store, or a shim of nothing, so a Python counts only when it starts.
 */
import { spawnSync } from 'node:child_process'
import { lstatSync } from 'node:fs'
import nodePath, { type PlatformPath } from 'node:path'
import { namesInSync } from './lenient-files'
import { runProcess } from './processes'

/** What the answer depends on; tests describe another machine. */
export interface Machine {
  path: PlatformPath
  env: NodeJS.ProcessEnv
  exists(file: string): boolean
  namesIn(folder: string): string[]
}

interface Candidate {
  program: string
  args: string[]
}

const TELL_PLACE = 'import sys; sys.version_info[0] == 3 and sys.stdout.buffer.write(sys.executable.encode())'
const PATIENCE_MS = 10_000

/** The Store's programs are aliases, which can't be opened to look at them. */
const exists = (file: string): boolean => {
  try {
    return lstatSync(file, { throwIfNoEntry: false }) !== undefined
  } catch {
    return false
  }
}

const thisMachine = (): Machine => ({ path: nodePath, env: process.env, exists, namesIn: namesInSync })

/** In the order of preference. Folders that every user of the machine may create, such as `C:\Python39`, aren't among them. */
export function pythonCandidates({ path, env, exists, namesIn }: Machine = thisMachine()): Candidate[] {
  const folders = (env.PATH ?? env.Path ?? '').split(path.delimiter).filter(folder => path.isAbsolute(folder))
  const onPath = (name: string) => folders.map(folder => path.join(folder, name)).filter(exists)
  const plain = (programs: string[]) => programs.map(program => ({ program, args: [] }))
  if (path.sep === '/') return plain([...onPath('python'), ...onPath('python3')])
  const roots = [env.LOCALAPPDATA && path.join(env.LOCALAPPDATA, 'Programs', 'Python'), env.ProgramFiles]
  const installed = roots.flatMap(root =>
    root ? namesIn(root).flatMap(name => (/^Python3\d/i.test(name) ? [path.join(root, name, 'python.exe')] : [])) : [],
  )
  const minorOf = (program: string) => Number(/\\Python3(\d+)(?!\d)[^\\]*\\python\.exe$/i.exec(program)?.[1])
  return [
    ...plain(onPath('python.exe')),
    ...onPath('py.exe').map(program => ({ program, args: ['-3'] })),
    ...plain(installed.filter(exists).sort((one, other) => minorOf(other) - minorOf(one))),
  ]
}

/** The one that has been found to start. */
let found: string | undefined

/** Where there is none, the plain name: whoever runs it is told that Python is missing. */
export function findPython(): string {
  const named = process.env.PYTHON?.trim()
  if (named) return named
  if (found && exists(found)) return found
  found = undefined
  for (const { program, args } of pythonCandidates()) {
    const options = { timeout: PATIENCE_MS, windowsHide: true, encoding: 'utf8' } as const
    const { stdout } = spawnSync(program, [...args, '-c', TELL_PLACE], options)
    if (!stdout) continue
    found = placeOf({ program, args }, stdout)
    return found
  }
  return 'python'
}

/** For the start: the answer is then there when it is first asked for, which would hold up everything else. */
export async function lookForPython(): Promise<void> {
  if (!process.env.PYTHON?.trim()) found = await firstPython(TELL_PLACE)
}

/** The first Python for which the code prints something. */
export async function firstPython(code: string): Promise<string | undefined> {
  const named = process.env.PYTHON?.trim()
  for (const candidate of [...(named ? [{ program: named, args: [] }] : []), ...pythonCandidates()]) {
    const run = runProcess(candidate.program, [...candidate.args, '-c', code], { timeoutMs: PATIENCE_MS })
    const said = await run.then(
      ({ stdout }) => stdout.toString(),
      () => '',
    )
    if (said) return placeOf(candidate, said)
  }
  return undefined
}

/** The launcher would read a script's first line and might choose another one. */
const placeOf = ({ program, args }: Candidate, executable: string): string => (args.length > 0 ? executable : program)
