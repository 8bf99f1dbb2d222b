/**
 * What the record store keeps about skills. Every change is written before it counts.
 */
import { listOf } from '../../shared/json'
import type { SkillRecord } from '../../shared/skills'
import { type Common, GUEST_SCOPE } from '../../system/common'
import { nameKey } from '../../system/paths'
import { put } from '../../system/util'

interface StoredSkills {
  registry?: SkillRecord[]
  deletedSystem?: string[]
  names?: string[]
}

const registryOf = (scope: string): string => `skills:${scope}`
const customSystemOf = (scope: string): string => `custom-system-skills:${scope}`
const fromPackagesOf = (scope: string): string => `custom-system-skills:thirdparty:${scope}`
const DELETED_SYSTEM = 'skills-system-deleted'

export class SkillRecords {
  private _scope: string
  private _registry: readonly SkillRecord[] = []
  private _deletedSystem: readonly string[] = []
  private _customSystem: readonly string[] = []
  private _fromPackages: readonly string[] = []

  constructor(private readonly _common: Common) {
    this._scope = _common.getScope()
    this._load()
  }

  get scope(): string {
    return this._scope
  }

  get registry(): readonly SkillRecord[] {
    return this._registry
  }

  /** Shipped skills that the user removed or replaced. They never come back by themselves, in no scope. */
  get deletedSystem(): readonly string[] {
    return this._deletedSystem
  }

  /** Skills that the user or a package made system skills. */
  get customSystem(): readonly string[] {
    return this._customSystem
  }

  get fromPackages(): readonly string[] {
    return this._fromPackages
  }

  /** Comes before every operation, which then works on the records of the scope that is current now. */
  ensureScope(): void {
    const scope = this._common.getScope()
    if (scope === this._scope) return
    this._scope = scope
    this._load()
  }

  find(id: string): SkillRecord {
    const skill = this._registry.find(other => other.id === id)
    if (!skill) throw new Error('技能不存在')
    return skill
  }

  named(name: string): SkillRecord | undefined {
    return this._registry.find(skill => nameKey(skill.name) === nameKey(name))
  }

  saveRegistry(registry: readonly SkillRecord[]): void {
    this._write(registryOf(this._scope), { registry: [...registry] })
    this._registry = registry
  }

  /** In the place of the skill with the same name, or at the end. */
  put(skill: SkillRecord): void {
    this.saveRegistry(put(this._registry, skill, this.named(skill.name)))
  }

  markDeleted(name: string): void {
    if (!this._deletedSystem.includes(name)) this.saveDeletedSystem([...this._deletedSystem, name])
  }

  saveDeletedSystem(names: readonly string[]): void {
    this._write(DELETED_SYSTEM, { deletedSystem: [...names] })
    this._deletedSystem = names
  }

  saveCustomSystem(names: readonly string[]): void {
    this._write(customSystemOf(this._scope), { names: [...names] })
    this._customSystem = names
  }

  saveFromPackages(names: readonly string[]): void {
    this._write(fromPackagesOf(this._scope), { names: [...names] })
    this._fromPackages = names
  }

  /** Moves the guest's registry into a scope that has none yet. */
  mergeFromGuest(): boolean {
    if (this._scope === GUEST_SCOPE || this._read(registryOf(this._scope)).registry?.length) return false
    const guest = this._read(registryOf(GUEST_SCOPE)).registry
    if (!guest?.length) return false
    this.saveRegistry(
      guest.map(skill => (skill.owner && skill.owner !== GUEST_SCOPE ? skill : { ...skill, owner: this._scope })),
    )
    this._write(registryOf(GUEST_SCOPE), { registry: [] })
    return true
  }

  private _load(): void {
    // Written by versions that had no scopes yet.
    const legacy = this._read('skills')
    const { registry = this._scope === GUEST_SCOPE ? legacy.registry : undefined } = this._read(registryOf(this._scope))
    this._registry = listOf(registry)
    this._deletedSystem = listOf(this._read(DELETED_SYSTEM).deletedSystem ?? legacy.deletedSystem)
    this._customSystem = listOf(this._read(customSystemOf(this._scope)).names)
    this._fromPackages = listOf(this._read(fromPackagesOf(this._scope)).names)
  }

  private _read(name: string): StoredSkills {
    return this._common.storeRead<StoredSkills>(this._common.secretProtector(), name, {})
  }

  private _write(name: string, record: StoredSkills): void {
    this._common.storeWrite(this._common.secretProtector(), name, record)
  }
}
