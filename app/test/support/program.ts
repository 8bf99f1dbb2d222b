/** TypeScript programs that tests run in processes of their own, to kill them or to measure them alone. */
import type { ChildProcess } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'esbuild'
import { startProcess } from '../../src/system/processes'

const BUILT = join(import.meta.dirname, '../../../build/main')

/** Starts a program of the test folder. Its home folder is a temporary one, which is gone when the program has ended. */
export async function startProgram(file: string, args: string[]): Promise<ChildProcess> {
  const home = mkdtempSync(join(tmpdir(), 'oltrane-program-'))
  const outfile = join(home, 'program.cjs')
  await build({
    entryPoints: [join(import.meta.dirname, '..', file)],
    bundle: true,
    platform: 'node',
    external: ['@primno/dpapi'],
    // Where the application's code finds its threads.
    define: { __dirname: JSON.stringify(BUILT) },
    outfile,
    logLevel: 'error',
  })
  const env = { ...process.env, HOME: home, DSH_HOME: join(home, '.dsh') }
  const child = startProcess(process.execPath, [outfile, ...args], { env })
  child.stderr!.pipe(process.stderr)
  child.once('exit', () => rmSync(home, { recursive: true, force: true, maxRetries: 3 }))
  return child
}
