/**
 * Whose skill a folder holds. Skill folders are shared by all scopes and with the agent backend, so a file among them
 * says which scope each one belongs to.
 */
import { join } from 'node:path'
import { recordIn } from '../../shared/json'
import { textToChange } from '../../system/patient-reading'
import { ensureDir } from '../../system/util'
import { replaceFile } from '../../system/whole-files'

/** From a skill's name to its scope. */
export type Owners = Map<string, string>

const OWNERS_FILE = '.owners.json'

/** Writes the file only when the change made a difference. */
export function changeOwners(skillsDir: string, change: (owners: Owners) => void): void {
  const file = join(skillsDir, OWNERS_FILE)
  const stored = readOwners(file)
  const owners = stored ?? new Map()
  const before = asText(owners)
  change(owners)
  if (!stored || asText(owners) === before) return
  try {
    ensureDir(skillsDir)
    replaceFile(file, asText(owners))
  } catch (error) {
    // The next listing assigns the owners again.
    console.error('[skills] save owners failed:', (error as Error).message)
  }
}

const asText = (owners: Owners): string => JSON.stringify(Object.fromEntries(owners), null, 2)

/** None while the file can't be read, which is then left as it is. */
function readOwners(file: string): Owners | undefined {
  try {
    return new Map(Object.entries(recordIn(textToChange(file) ?? ''))) as Owners
  } catch {
    return undefined
  }
}
