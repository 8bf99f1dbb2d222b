/**
 * The platform's own backend serves its own application only, and the application tells its keys to no other program:
 * every user of the machine can reach the port, or take it first. The backend makes a secret at each start and keeps it
 * in its folder, where only its user can read it.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { introduce, randomDigits } from '../../../system/proof'
import { ensureDir } from '../../../system/util'

export const backendFolder = (userDataDir: string): string => join(userDataDir, 'agent-backend')

/** One for each port: whoever listens on another one never meets this secret. */
const secretFile = (userDataDir: string, port: number): string => join(backendFolder(userDataDir), `secret-${port}`)

/** For the backend, once the port is its own. The file goes with the process. */
export function makeSecret(userDataDir: string, port: number): string {
  const secret = randomDigits()
  const file = secretFile(userDataDir, port)
  const remove = () => rmSync(file, { force: true })
  ensureDir(backendFolder(userDataDir))
  remove()
  writeFileSync(file, secret, { mode: 0o600, flag: 'wx' })
  process.once('exit', remove)
  return secret
}

export type Admission = Record<string, string>

/** What lets requests into the platform's own backend; nothing when it isn't the one that answers. */
export async function admissionTo(port: number, userDataDir: string | undefined): Promise<Admission | undefined> {
  const secret = userDataDir && secretAt(secretFile(userDataDir, port))
  return secret ? introduce({ port, path: '/', secret }) : undefined
}

function secretAt(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}
