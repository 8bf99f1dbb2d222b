/** How the guard and the whitelist recognise a script: by its path and by its content. */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { pathKey } from '../paths'

export function normalizePathKey(path: string): string {
  try {
    return pathKey(path)
  } catch {
    return String(path ?? '').toLowerCase()
  }
}

/** The SHA-256 digest of the file's bytes in hexadecimal digits, or nothing when it can't be read. */
export function sha256File(path: string): string {
  try {
    return createHash('sha256').update(readFileSync(path)).digest('hex')
  } catch {
    return ''
  }
}
