/**
 * Skills that come with the platform or in a package, not from the user.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SkillFolder } from '../../shared/skills'
import { decodeText } from '../../system/encodings'
import { copySkill, replaceSkill, SKILL_FILE } from './folders'
import { updateFrontMatter } from './front-matter'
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
    replaceSkill(copies, places.backupOf(name), target, folder => copySkill(shipped, folder))
    return installed ? 'updated' : 'installed'
  } catch (error) {
    console.error(`[skills] ${installed ? 'update' : 'sync'} system skill failed:`, name, (error as Error).message)
    return 'unchanged'
  }
}

/** Answers whether the skill is there now, under the name that it gets here. */
export function importPackaged(
  places: SkillPlaces,
  { name, dir }: SkillFolder,
  localName: string,
  isProtected: boolean,
): boolean {
  const copies = places.copiesOf(localName)
  // A built-in skill keeps following the shipped copy.
  if (copies.length > 0 && isProtected) return true
  // A skill that was switched off stays so.
  const target = copies[0] ?? places.of(localName)[0]
  try {
    replaceSkill(copies, places.backupOf(localName), target, folder => {
      copySkill(dir, folder)
      if (localName === name) return
      const file = join(folder, SKILL_FILE)
      writeFileSync(file, updateFrontMatter(decodeText(readFileSync(file)), localName, ''))
    })
    return true
  } catch (error) {
    console.error('[skills] import system skill failed:', name, (error as Error).message)
    return false
  }
}
