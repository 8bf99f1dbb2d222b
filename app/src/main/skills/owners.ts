/**
 * Whose skill a folder holds. Skill folders are shared by all scopes and with the agent backend, so a file among them
 * says which scope each one belongs to.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { ensureDir } from '../../system/util'
import { replaceFile } from '../../system/whole-files'

/** From a skill's name to its scope. */
export type Owners = Map<string, string>

const OWNERS_FILE = '.owners.json'

/** Writes the file only when the change made a difference. */
export function changeOwners(skillsDir: string, change: (owners: Owners) => void): void {
  const file = join(skillsDir, OWNERS_FILE)
  const owners = readOwners(file)
  const before = asText(owners)
  change(owners)
  if (asText(owners) === before) return
  try {
    ensureDir(skillsDir)
    replaceFile(file, asText(owners))
  } catch (error) {
    // The next listing assigns the owners again.
    console.error('[skills] save owners failed:', (error as Error).message)
  }
}

const asText = (owners: Owners): string => JSON.stringify(Object.fromEntries(owners), null, 2)

function readOwners(file: string): Owners {
  try {
    return new Map(Object.entries(JSON.parse(readFileSync(file, 'utf8')) ?? {}))
  } catch {
    return new Map()
  }
}
