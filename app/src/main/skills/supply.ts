/**
 * Skills that come with the platform or in a package, not from the user.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SkillFolder } from '../../shared/skills'
import { decodeText } from '../../system/encodings'
import { freeName } from '../../system/free-names'
import { isFileName } from '../../system/paths'
import { trimmed } from '../../system/util'
import { copySkill, isPlainName, replaceSkill, SKILL_FILE } from './folders'
import { updateFrontMatter } from './front-matter'
import { readSkillFile, type SkillPlaces } from './places'
import type { SkillRecords } from './records'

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

/**
 * Installs the skills of a package, and answers all that have ever come in one, with their names there. An entry that
 * can't be used is passed over, and so is what the user has deleted of those `broughtBefore`.
 */
export function importPackages(
  { places, records }: { places: SkillPlaces; records: SkillRecords },
  protectedSkills: ReadonlySet<string>,
  entries: readonly SkillFolder[],
  broughtBefore: ReadonlySet<string> = new Set(),
): Map<string, string> {
  const fromPackages = new Map(records.fromPackages)
  const isUsers = (name: string) =>
    places.copiesOf(name).length > 0 && !fromPackages.has(name) && records.named(name)?.source !== 'system'
  for (const entry of entries) {
    const [name, dir] = [trimmed(entry.name), trimmed(entry.dir)]
    if (!isPlainName(name) || !isFileName(name) || !dir || !existsSync(join(dir, SKILL_FILE))) continue
    const before = [...fromPackages].find(([, packagedAs]) => packagedAs === name)?.[0]
    const isHere = before !== undefined && places.folderOf(before) !== undefined
    if (broughtBefore.has(name) && !isHere) continue
    const isProtected = protectedSkills.has(name)
    const localName = before ?? (isProtected ? name : freeName(name, isUsers, '-'))
    if (importPackaged(places, { name, dir }, localName, isProtected)) fromPackages.set(localName, name)
  }
  return fromPackages
}

/** Answers whether the skill is there now, under the name that it gets here. */
function importPackaged(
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
