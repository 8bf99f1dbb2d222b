/**
 * Skills: folders whose `SKILL.md` tells a model how to do one kind of job. The agent backend uses what lies in its own
 * skills folder, so a skill is disabled by moving it out of there. The registry follows whatever the folders hold.
 *
 * `places.ts` says where skills lie, `registry.ts` follows the folders, `records.ts` and `owners.ts` keep what those
 * can't say. The user's skills come in by `source.ts` and `install.ts` and are then looked over by `health.ts`; shipped
 * and packaged ones by `supply.ts`. `promotion.ts` makes a system skill of one. In `development/` a model
 * writes one, and `developed.ts` remembers it until somebody installs it.
 *
 * Every `list` compares the folders, reads only the texts that have changed, and writes only when something is new.
 * While a folder can't be listed, the registry stands: a network drive that is away for a moment must not cost agents
 * their skills. For the same reason a skill whose folder is gone is remembered, and has its old id when that comes back.
 *
 * Whatever replaces a skill (an install, an update, a package) goes through `replaceSkill`: the new folder is complete
 * before the old one moves to the backups, and any failure puts the old one back.
 */

import { dirname } from 'node:path'
import type {
  SkillBatchResult,
  SkillFolder,
  SkillInstallResult,
  SkillProgramInventory,
  SkillRecord,
  SkillSyncResult,
  SkillView,
} from '../../shared/skills'
import { type Common, type Emit, GUEST_SCOPE } from '../../system/common'
import { isFolder, statOf } from '../../system/lenient-files'
import { isFileName } from '../../system/paths'
import { existsInTime, isSilent, refuseSilent, untilAnswered } from '../../system/silent-disks'
import { ensureDir, isUuid, trimmed } from '../../system/util'
import { DevelopedSkills } from './developed'
import { deleteFolders, deleteSubfolders, isPlainName, listFolders, moveFolder, withCopiesAside } from './folders'
import { type InstallContext, installSkill } from './install'
import { scanSkillLocalRules } from './local-rules'
import { changeOwners, type Owners } from './owners'
import { type PlacesDependencies, SkillPlaces } from './places'
import { notFound, takeInventory } from './programs'
import { type FollowRename, type PromotionParams, promote } from './promotion'
import { SkillRecords } from './records'
import { newSkill, SkillRegistry } from './registry'
import { importPackages, syncShipped } from './supply'

const PATIENCE_MS = 500

interface SkillsDependencies extends Common, PlacesDependencies {
  emit: Emit
  /** Shipped skills that can't be removed or renamed and that follow the shipped copy. */
  protectedSkills: ReadonlySet<string>
  /** Whether the skills of scopes that can't be entered fall to the current one. */
  singleUser?: boolean
}

export interface UploadParams {
  files?: string[]
  overwrite?: boolean
}

export class SkillsService {
  readonly developed: DevelopedSkills
  private readonly _records: SkillRecords
  private readonly _places: SkillPlaces
  private readonly _registry: SkillRegistry
  private readonly _install: InstallContext

  constructor(private readonly _deps: SkillsDependencies) {
    this._records = new SkillRecords(_deps)
    this._places = new SkillPlaces(_deps)
    this._registry = new SkillRegistry(this._places, this._records, _deps.singleUser ?? true)
    this.developed = new DevelopedSkills(_deps)
    this._install = { places: this._places, records: this._records, developed: this.developed, emit: _deps.emit }
  }

  dshSkillsDir(): string {
    return this._places.enabledDir()
  }

  disabledDir(): string {
    return this._places.disabledDir()
  }

  systemSkillsDir(): string {
    return this._places.shippedDir()
  }

  /**
   * Finds out whether the agent backend's home answers. Everything here looks there at once, and leaves it alone as long
   * as it is known to be silent.
   */
  async findSilence(): Promise<void> {
    if (!this.isHomeSilent) await existsInTime(this._home, PATIENCE_MS)
  }

  get isHomeSilent(): boolean {
    return isSilent(this._home)
  }

  untilHomeAnswers(): Promise<void> {
    return untilAnswered(this._home)
  }

  private get _home(): string {
    return dirname(this.dshSkillsDir())
  }

  list(): SkillView[] {
    const found = this._registry.follow()
    const folders = found && new Map(found.map(({ name, folder }) => [name, folder]))
    const { registry, fromPackages } = this._records
    return registry
      .filter(({ name, isGone }) => folders?.has(name) ?? !isGone)
      .map(skill => ({
        ...skill,
        protected: this._isProtectedName(skill.name),
        thirdParty: fromPackages.has(skill.name),
        localRules: scanSkillLocalRules(folders?.get(skill.name) ?? '').rules.map(rule => ({
          ...rule,
          sourceSkill: skill.name,
        })),
      }))
  }

  toggle(id: string): SkillView[] {
    const skill = this._findWithinReach(id)
    const [enabled, disabled] = this._places.of(skill.name)
    const [from, to] = skill.enabled ? [enabled, disabled] : [disabled, enabled]
    const hasFolder = isFolder(from)
    if (hasFolder) moveFolder(from, to)
    try {
      this._records.put({ ...skill, enabled: !skill.enabled })
    } catch (error) {
      if (hasFolder) moveFolder(to, from)
      throw error
    }
    return this.list()
  }

  remove(id: string): SkillView[] {
    const { name, source } = this._findWithinReach(id)
    if (this._isProtectedName(name)) throw new Error('该技能为系统技能，不可删除')
    // Moved first: a folder that a program holds open would lose some of its files and keep the rest.
    const removed = withCopiesAside(this._places.copiesOf(name), this._places.backupOf(name), () => {
      // Without its mark, a shipped skill would be back at the next start.
      if (source === 'system') this._records.markDeleted(name)
      this._records.saveRegistry(this._records.registry.filter(skill => skill.id !== id))
    })
    deleteFolders(removed)
    if (source !== 'system')
      this._changeOwners((owners, scope) => {
        if (owners.get(name) === scope) owners.delete(name)
      })
    return this.list()
  }

  updateRemark(id: string, remark?: string): SkillView[] {
    this._records.put({ ...this._records.find(id), remark: remark ?? '' })
    return this.list()
  }

  mergeFromGuest(): boolean {
    if (!this._records.mergeFromGuest()) return false
    this._changeOwners((owners, scope) => {
      for (const { name, source } of this._records.registry) {
        if (source !== 'system' && owners.get(name) === GUEST_SCOPE) owners.set(name, scope)
      }
    })
    return true
  }

  /** Back to a fresh installation, with nothing but the shipped skills. */
  reset(): SkillView[] {
    for (const dir of [this.dshSkillsDir(), this.disabledDir()]) deleteSubfolders(dir)
    this._records.saveRegistry([])
    this._records.saveDeletedSystem([])
    this._records.saveCustomSystem([])
    this._changeOwners(owners => owners.clear())
    return this.syncSystemSkills().registry
  }

  async upload({ files = [], overwrite = false }: UploadParams = {}): Promise<SkillView[]> {
    const [file] = files
    if (!file) throw new Error('未选择技能文件')
    return this._listAfter(await installSkill(this._install, file, overwrite))
  }

  async batchUpload({ files = [], overwrite = false }: UploadParams = {}): Promise<SkillBatchResult> {
    if (files.length === 0) throw new Error('未选择技能文件')
    const results: SkillInstallResult[] = []
    for (const file of files) results.push(await installSkill(this._install, file, overwrite))
    const installed = results.filter(({ ok }) => ok).length
    return { ok: true, results, installed, failed: results.length - installed, registry: this.list() }
  }

  async installFromDir(dir: string, overwrite = true): Promise<SkillView[]> {
    if (!dir || !(await statOf(dir))) throw new Error(`技能目录不存在：${dir}`)
    return this._listAfter(await installSkill(this._install, dir, overwrite))
  }

  /** Installs shipped skills that are missing, and brings protected ones up to date. */
  syncSystemSkills(): SkillSyncResult {
    this._makeFolder()
    const { deletedSystem } = this._records
    const outcomes = listFolders(this.systemSkillsDir())
      .filter(name => !deletedSystem.includes(name))
      .map(name => syncShipped(this._places, name, this._deps.protectedSkills.has(name)))
    return {
      synced: outcomes.filter(outcome => outcome === 'installed').length,
      updated: outcomes.filter(outcome => outcome === 'updated').length,
      registry: this.list(),
    }
  }

  /** Makes one of the user's skills a system skill, which can't be removed. */
  promoteToSystemSkill(params: PromotionParams = {}, follow: FollowRename = () => {}): SkillView[] {
    promote(this._install, this._deps.protectedSkills, params, follow)
    this._records.renamePackaged(trimmed(params.name), trimmed(params.newName))
    return this.list()
  }

  getSystemSkillsForExport(): SkillFolder[] {
    return this.getSkillDirsForNames(this._records.customSystem)
  }

  /** Names without a folder are left out. */
  getSkillDirsForNames(names: readonly string[]): SkillFolder[] {
    return [...new Set(names.map(name => String(name).trim()))].flatMap(name => {
      const dir = this._places.folderOf(name)
      return dir ? [{ name, dir }] : []
    })
  }

  /**
   * The skills of a package become system skills. What a package has brought before is updated; where the user has a
   * skill of that name, the newcomer gets another.
   */
  importSystemSkills(entries: SkillFolder[], broughtBefore?: ReadonlySet<string>): SkillView[] {
    this._makeFolder()
    // So that it is known which skills are the user's.
    this.list()
    const fromPackages = importPackages(this._install, this._deps.protectedSkills, entries, broughtBefore)
    this._records.saveCustomSystem([...new Set([...this._records.customSystem, ...fromPackages.keys()])])
    this._records.saveFromPackages(fromPackages)
    return this.list()
  }

  /** The ids of skills by the names that packages know them by. */
  idsInPackages(): Map<string, string> {
    const skills = this.list()
    const ids = new Map(skills.map(({ name, id }) => [name, id]))
    for (const [name, packagedAs] of this._records.fromPackages) {
      const id = ids.get(name)
      if (id) ids.set(packagedAs, id)
    }
    return ids
  }

  /** Also those whose folders are away. */
  known(): readonly SkillRecord[] {
    return this._records.registry
  }

  /** Skills that somebody is bound to although they aren't here: not yet, or their folders are away. */
  awaited(): SkillRecord[] {
    this.list()
    return this._records.registry.filter(({ isGone }) => isGone)
  }

  /** A skill that isn't here yet will have this id when its folder comes, so that whoever names it finds it then. */
  idOf(name: string): string {
    this.list()
    const known = this._records.named(name)
    // An id is all that was left of a skill that had been deleted where its agent comes from.
    if (known || !isFileName(name) || isUuid(name)) return known?.id ?? name
    const awaited = { ...newSkill(name, this._records.scope, this._places.isShipped(name)), isGone: true }
    this._records.put(awaited)
    return awaited.id
  }

  /** The text of the skill's `SKILL.md`. */
  readSkillContent(name: string): string | null {
    return this._places.read(name)
  }

  async listPrograms(name: string): Promise<SkillProgramInventory> {
    const skillName = trimmed(name)
    if (!isPlainName(skillName) || skillName.includes('..')) {
      return { ok: false, error: '技能名不合法', skillName, found: false, programs: [] }
    }
    const folder = this._places.folderOf(skillName)
    return folder ? takeInventory(skillName, folder, dirname(folder) === this.disabledDir()) : notFound(skillName)
  }

  private _listAfter({ ok, error, code }: SkillInstallResult): SkillView[] {
    if (!ok) throw Object.assign(new Error(error), { code })
    return this.list()
  }

  private _makeFolder(): void {
    refuseSilent(this.dshSkillsDir())
    ensureDir(this.dshSkillsDir())
  }

  /** While the folder is away, a change would seem to work and be undone as soon as it is back. */
  private _findWithinReach(id: string): SkillRecord {
    listFolders(this.dshSkillsDir())
    return this._records.find(id)
  }

  private _changeOwners(change: (owners: Owners, scope: string) => void): void {
    changeOwners(this.dshSkillsDir(), owners => change(owners, this._records.scope))
  }

  private _isProtectedName(name: string): boolean {
    return this._deps.protectedSkills.has(name) || this._records.customSystem.includes(name)
  }
}
