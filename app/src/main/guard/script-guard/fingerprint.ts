/** How the guard recognises a script that the user trusts: by its path and by its content. */
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { PlatformPath } from 'node:path'
import type { ScriptWhitelistEntry } from '../../../shared/settings'
import { pathKey } from '../../../system/paths'

export function normalizePathKey(file: string, path?: PlatformPath): string {
  try {
    return pathKey(file, path)
  } catch {
    return String(file ?? '').toLowerCase()
  }
}

/** The SHA-256 digest of the file's bytes in hexadecimal digits, or nothing when it can't be read. */
export function sha256File(file: string): string {
  try {
    return createHash('sha256').update(readFileSync(file)).digest('hex')
  } catch {
    return ''
  }
}

interface WhitelistLookup {
  entry?: ScriptWhitelistEntry
  /** The script has changed since the user let it through. */
  stale: boolean
  /** The user has switched its entry off. */
  disabled: boolean
}

export function findWhitelistEntry(whitelist: readonly ScriptWhitelistEntry[], scriptPath: string): WhitelistLookup {
  const key = normalizePathKey(scriptPath)
  const entry = whitelist.find(({ path }) => path && normalizePathKey(path) === key)
  if (!entry) return { stale: false, disabled: false }
  if (entry.enabled === false) return { stale: false, disabled: true }
  const fingerprint = sha256File(scriptPath)
  if (!fingerprint || fingerprint !== entry.sha256.toLowerCase()) return { stale: true, disabled: false }
  return { entry, stale: false, disabled: false }
}
