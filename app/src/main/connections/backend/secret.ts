/**
 * The platform's own backend serves its own application only: every user of the machine can reach its port. It makes a
 * secret at each start and keeps it in its folder, where only its user can read it.
 */
import { randomBytes } from 'node:crypto'
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { ensureDir } from '../../../system/util'

export const SECRET_HEADER = 'x-oltrane-secret'

export const backendFolder = (userDataDir: string): string => join(userDataDir, 'agent-backend')

/** One for each port: whoever listens on another one never hears this secret. */
const secretFile = (userDataDir: string, port: number): string => join(backendFolder(userDataDir), `secret-${port}`)

/** For the backend, once the port is its own. The file goes with the process. */
export function makeSecret(userDataDir: string, port: number): string {
  const secret = randomBytes(32).toString('hex')
  const file = secretFile(userDataDir, port)
  const remove = () => rmSync(file, { force: true })
  ensureDir(backendFolder(userDataDir))
  remove()
  writeFileSync(file, secret, { mode: 0o600, flag: 'wx' })
  process.once('exit', remove)
  return secret
}

/** None for an outside backend, which has no login. */
export function secretHeaders(userDataDir: string | undefined, port: number): Record<string, string> {
  try {
    return userDataDir ? { [SECRET_HEADER]: readFileSync(secretFile(userDataDir, port), 'utf8') } : {}
  } catch {
    return {}
  }
}
