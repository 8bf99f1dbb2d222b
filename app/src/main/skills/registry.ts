/**
 * The list of registered skills, which always follows the folders on disk.
 */
import type { SkillRecord } from '../../shared/skills'
import { nameKey } from '../../system/paths'
import { uuid } from '../../system/util'
import { type FoundSkill, findSkills } from './folders'
import { parseSkillFrontmatter } from './front-matter'
import { changeOwners, type Owners } from './owners'
import { readSkillFile, type SkillPlaces } from './places'
import type { SkillRecords } from './records'

export class SkillRegistry {
  /** What each `SKILL.md` says, so that unchanged ones aren't read again. */
  private readonly _descriptions = new Map<string, { stamp: string; description: string | null }>()

  constructor(
    private readonly _places: SkillPlaces,
    private readonly _records: SkillRecords,
    private readonly _singleUser: boolean,
  ) {}

  /** Answers what the folders hold. While they can't be listed, that is nothing, and the registry stands as it is. */
  follow(): FoundSkill[] | undefined {
    const found = this._find()
    if (found) this._rebuildRegistry(found)
    return found
  }

  private _find(): FoundSkill[] | undefined {
    try {
      return findSkills(this._places.enabledDir(), this._places.disabledDir())
    } catch {
      return undefined
    }
  }

  /** Writes only what has changed. */
  private _rebuildRegistry(found: FoundSkill[]): void {
    const findings = found.map(({ name, folder, stamp, enabled }) => ({
      name,
      enabled,
      description: this._describe(folder, stamp),
    }))
    const { registry, scope } = this._records
    let rebuilt: SkillRecord[] = []
    changeOwners(this._places.enabledDir(), owners => {
      rebuilt = rebuildRegistry(registry, findings, owners, {
        scope,
        singleUser: this._singleUser,
        isShipped: name => this._places.isShipped(name),
        hasFolder: name => this._places.folderOf(name) !== undefined,
      })
    })
    if (JSON.stringify(rebuilt) !== JSON.stringify(registry)) this._records.saveRegistry(rebuilt)
  }

  private _describe(folder: string, stamp: string): string | null {
    const known = this._descriptions.get(folder)
    if (known?.stamp === stamp) return known.description
    const text = readSkillFile(folder)
    if (text === null) return null
    const description = parseSkillFrontmatter(text)?.description ?? null
    this._descriptions.set(folder, { stamp, description })
    return description
  }
}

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
function rebuildRegistry(
  registry: readonly SkillRecord[],
  findings: readonly Finding[],
  owners: Owners,
  { scope, singleUser, isShipped, hasFolder }: Surroundings,
): SkillRecord[] {
  const present = new Set(findings.map(({ name }) => nameKey(name)))
  if (singleUser) claimOrphans(owners, present, scope)

  const isThere = (name: string) => present.has(nameKey(name)) || hasFolder(name)
  const skills = new Map(
    registry.map(skill => [nameKey(skill.name), isThere(skill.name) ? skill : { ...skill, isGone: true }]),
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
