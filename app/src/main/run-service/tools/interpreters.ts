/** The programs that run scripts, by the scripts' extension. */
import { extname } from 'node:path'
import { pythonCmd } from '../limits'

export interface Command {
  program: string
  args: string[]
}

type Interpreter = (script: string, args: readonly string[]) => Command

/** Windows starts these as they are, with the arguments escaped for its command shell. Nobody else knows them. */
const batch: Interpreter = (script, args) =>
  process.platform === 'win32'
    ? { program: script, args: [...args] }
    : { program: 'cmd', args: ['/c', script, ...args] }

/** The platform itself runs on Node, so there is always one. */
const node: Interpreter = (script, args) => ({ program: process.execPath, args: [script, ...args] })

const INTERPRETERS: Record<string, Interpreter> = {
  '.py': (script, args) => ({ program: pythonCmd(), args: [script, ...args] }),
  '.ps1': (script, args) => ({
    program: 'powershell',
    args: ['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', script, ...args],
  }),
  '.bat': batch,
  '.cmd': batch,
  '.js': node,
  '.mjs': node,
}

/** Nothing for a file that is no script. */
export const interpreterOf = (script: string): Interpreter | undefined => INTERPRETERS[extname(script).toLowerCase()]
