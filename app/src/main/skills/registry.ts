/**
 * The list of registered skills, which always follows the folders on disk.
 */
import type { SkillRecord } from '../../shared/skills'
import { nameKey } from '../../system/paths'
import { uuid } from '../../system/util'
import type { Owners } from './owners'

interface Finding {
  name: string
  enabled: boolean
  /** Nothing when the skill doesn't describe itself properly. */
  description: string | null
}

interface Surroundings {
  scope: string
  /** Whether skills of scopes that can't be entered fall to the current one. */
  singleUser: boolean
  isShipped(name: string): boolean
  hasFolder(name: string): boolean
}

/**
 * Known skills keep their place, id and remark; new ones are appended; the owners are brought up to date. One whose
 * folder is gone is remembered: it may come back with the drive or the settings, and its agents still name its id.
 */
export function rebuildRegistry(
  registry: readonly SkillRecord[],
  findings: readonly Finding[],
  owners: Owners,
  { scope, singleUser, isShipped, hasFolder }: Surroundings,
): SkillRecord[] {
  const present = new Set(findings.map(({ name }) => nameKey(name)))
  if (singleUser) claimOrphans(owners, present, scope)

  const skills = new Map(
    registry.map(skill => [nameKey(skill.name), hasFolder(skill.name) ? skill : { ...skill, isGone: true }]),
  )
  for (const { name, enabled, description } of findings) {
    const owner = owners.get(name)
    if (owner !== scope && !isShipped(name)) {
      if (owner) continue
      owners.set(name, scope)
    }
    const { isGone, ...known } = skills.get(nameKey(name)) ?? newSkill(name, scope, isShipped(name))
    skills.set(nameKey(name), { ...known, name, description: description ?? known.description, enabled })
  }
  return [...skills.values()]
}

export const newSkill = (name: string, scope: string, isSystem: boolean): SkillRecord => ({
  id: uuid(),
  name,
  description: '',
  source: isSystem ? 'system' : 'user',
  owner: isSystem ? '' : scope,
  enabled: true,
  remark: '',
  createdAt: Date.now(),
})

/** Otherwise a skill of another scope would be invisible, couldn't be removed, and would block its name. */
function claimOrphans(owners: Owners, present: ReadonlySet<string>, scope: string): void {
  for (const [name, owner] of owners) {
    if (owner === scope) continue
    if (present.has(nameKey(name))) owners.set(name, scope)
    else owners.delete(name)
  }
}
