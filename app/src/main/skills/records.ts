/**
 * What the record store keeps about skills. Every change is written before it counts.
 */
import { listOf } from '../../shared/json'
import type { SkillRecord } from '../../shared/skills'
import { type Common, GUEST_SCOPE } from '../../system/common'
import { nameKey } from '../../system/paths'
import { listForm, ScopedRecord } from '../../system/scoped-record'
import { refusedToSave } from '../../system/storage'
import { put } from '../../system/util'

const DELETED_SYSTEM = 'skills-system-deleted'
/** Before there were scopes, one record held both the skills and the names of removed ones. */
const BEFORE_SCOPES = 'skills'

export type PackagedNames = ReadonlyMap<string, string>

interface StoredNames {
  names?: string[]
  packagedAs?: Record<string, string>
}

export class SkillRecords {
  private readonly _registry: ScopedRecord<readonly SkillRecord[]>
  private readonly _customSystem: ScopedRecord<readonly string[]>
  private readonly _fromPackages: ScopedRecord<PackagedNames>

  constructor(private readonly _common: Common) {
    this._registry = new ScopedRecord(_common, 'skills', { ...listForm('registry'), nameBeforeScopes: BEFORE_SCOPES })
    this._customSystem = new ScopedRecord(_common, 'custom-system-skills', listForm('names'))
    this._fromPackages = new ScopedRecord(_common, 'custom-system-skills:thirdparty', {
      open: ({ names, packagedAs = {} }: StoredNames) =>
        new Map(listOf(names).map(name => [name, packagedAs[name] ?? name])),
      stored: named => ({ names: [...named.keys()], packagedAs: Object.fromEntries(named) }),
    })
  }

  get scope(): string {
    return this._common.getScope()
  }

  get registry(): readonly SkillRecord[] {
    return this._registry.value
  }

  /** Shipped skills that the user removed or replaced. They never come back by themselves, in no scope. */
  get deletedSystem(): readonly string[] {
    const { storeRead, storeIsRefused, secretProtector } = this._common
    const read = (name: string) => {
      const { deletedSystem } = storeRead<{ deletedSystem?: string[] }>(secretProtector(), name, {})
      if (storeIsRefused(name)) throw refusedToSave(name)
      return deletedSystem
    }
    return listOf(read(DELETED_SYSTEM) ?? read(BEFORE_SCOPES))
  }

  /** Skills that the user or a package made system skills. */
  get customSystem(): readonly string[] {
    return this._customSystem.value
  }

  /** Skills that came in a package, with the names that they have there. */
  get fromPackages(): PackagedNames {
    return this._fromPackages.value
  }

  find(id: string): SkillRecord {
    const skill = this.registry.find(other => other.id === id)
    if (!skill) throw new Error('技能不存在')
    return skill
  }

  named(name: string): SkillRecord | undefined {
    return this.registry.find(skill => nameKey(skill.name) === nameKey(name))
  }

  saveRegistry(registry: readonly SkillRecord[]): void {
    this._registry.save(registry)
  }

  /** In the place of the skill with the same name, or at the end. */
  put(skill: SkillRecord): void {
    this.saveRegistry(put(this.registry, skill, this.named(skill.name)))
  }

  markDeleted(name: string): void {
    const { deletedSystem } = this
    if (!deletedSystem.includes(name)) this.saveDeletedSystem([...deletedSystem, name])
  }

  saveDeletedSystem(deletedSystem: readonly string[]): void {
    this._common.storeWrite(this._common.secretProtector(), DELETED_SYSTEM, { deletedSystem })
  }

  saveCustomSystem(names: readonly string[]): void {
    this._customSystem.save(names)
  }

  /** A package no longer updates a skill that the user has replaced. */
  becomesUsers(name: string): void {
    if (!this.fromPackages.has(name)) return
    this.saveFromPackages(new Map([...this.fromPackages].filter(([other]) => other !== name)))
  }

  renamePackaged(from: string, to: string): void {
    if (from === to || !this.fromPackages.has(from)) return
    this.saveFromPackages(new Map([...this.fromPackages].map(([name, as]) => [name === from ? to : name, as])))
  }

  saveFromPackages(named: PackagedNames): void {
    this._fromPackages.save(named)
  }

  /** Moves the guest's registry into a scope that has none yet. */
  mergeFromGuest(): boolean {
    return this._registry.takeOverFromGuest((registry, scope) =>
      registry.map(skill => (skill.owner && skill.owner !== GUEST_SCOPE ? skill : { ...skill, owner: scope })),
    )
  }
}
