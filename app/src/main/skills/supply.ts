/**
 * Skills that come with the platform or in a package, not from the user.
 */
import { join } from 'node:path'
import type { SkillFolder } from '../../shared/skills'
import { copySkill, replaceSkill } from './folders'
import { readSkillFile, type SkillPlaces } from './places'

/** Installs a shipped skill that is missing. One that is there follows the shipped copy only when it is protected. */
export function syncShipped(
  places: SkillPlaces,
  name: string,
  isProtected: boolean,
): 'installed' | 'updated' | 'unchanged' {
  const shipped = join(places.shippedDir(), name)
  const text = readSkillFile(shipped)
  if (text === null) return 'unchanged'
  const copies = places.copiesOf(name)
  const [installed] = copies
  if (installed && (!isProtected || !text || text === readSkillFile(installed))) return 'unchanged'
  try {
    // In the place of the old copy, so that a disabled skill stays disabled.
    const target = installed ?? places.of(name)[0]
    replaceSkill(copies, places.backupOf(name), target, () => copySkill(shipped, target))
    return installed ? 'updated' : 'installed'
  } catch (error) {
    console.error(`[skills] ${installed ? 'update' : 'sync'} system skill failed:`, name, (error as Error).message)
    return 'unchanged'
  }
}

/** Answers whether the skill is there now. */
export function importPackaged(places: SkillPlaces, { name, dir }: SkillFolder, isProtected: boolean): boolean {
  const copies = places.copiesOf(name)
  // A built-in skill keeps following the shipped copy.
  if (copies.length > 0 && isProtected) return true
  const [target] = places.of(name)
  try {
    replaceSkill(copies, places.backupOf(name), target, () => copySkill(dir, target))
    return true
  } catch (error) {
    console.error('[skills] import system skill failed:', name, (error as Error).message)
    return false
  }
}
