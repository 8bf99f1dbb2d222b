/**
 * System skills, agents and teams on their way to other machines: as a folder (`package-folder.ts`), or with the whole
 * platform as one file (`installer.ts`).
 *
 * A package is a folder of skills with a manifest of agents and teams. An installer is a small self-extractor of our
 * own (`scripts/installer/`), 7-Zip's archiver, and an archive of the application folder that `scripts/application.mjs`
 * lays out. An installed copy carries those tools, so it can build an installer without a checkout.
 */
import { existsSync, readFileSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { PackageCounts, PackageOrder, PackageProgress, PackageSelection } from '../../../shared/distribution'
import type { Settings } from '../../../shared/settings'
import type { Common, Log } from '../../../system/common'
import { resourcesDir } from '../../../system/folders'
import { isFolder } from '../../../system/lenient-files'
import { isFileName } from '../../../system/paths'
import { refusedToSave } from '../../../system/storage'
import { errorText, trimmed } from '../../../system/util'
import { buildInstaller } from './installer'
import {
  contentOf,
  countsOf,
  idsIn,
  installPackage,
  MANIFEST_FILE,
  type PackageManifest,
  readManifest,
  skillDigests,
  withSkillsHere,
  writePackage,
} from './package-folder'
import { type Registries, type ResolvedSelection, resolveSelection } from './selection'

const IMPORT_MARKER = 'system-package-imported'
const ARRIVALS = 'package-arrivals-marked'

interface ImportMark {
  imported?: boolean
  /** Packages that have been looked at, so that their files aren't read at every start. */
  packages?: string[]
  /** What was in them. Older versions kept none of this. */
  contents?: string[]
}

interface Arrivals {
  /** What has arrived bears its mark. */
  marked?: boolean
  /** The agents and teams that packages have ever brought. */
  brought?: string[]
  /** The same of skills, by their names, with how they were. */
  skills?: Record<string, string>
}

interface PackageDependencies extends Registries, Common {
  getSettings(): Settings
}

export class PackageService {
  private readonly _quitting = new AbortController()
  private _lastBuild: Promise<unknown> = Promise.resolve()

  constructor(private readonly _deps: PackageDependencies) {}

  resolveSelection(selection?: PackageSelection): ResolvedSelection {
    return resolveSelection(this._deps, selection)
  }

  async exportSystemPackage(order: PackageOrder): Promise<{ ok: true; dir: string } & PackageCounts> {
    const { outDir, name } = checkOrder(order)
    const dir = join(outDir, name)
    if (existsSync(dir)) throw new Error(`「${name}」目录已存在，请更换名称或先删除该目录`)
    await mkdir(dir)
    return { ok: true, dir, ...(await this._write(dir, name, order.selection)) }
  }

  async importSystemPackage(manifestPath?: string): Promise<{ ok: true } & PackageCounts> {
    const file = trimmed(manifestPath)
    if (!file) throw new Error('请选择封装清单文件')
    const bytes = await readFile(file).catch(cause => {
      throw new Error('封装清单文件不存在', { cause })
    })
    const manifest = checkManifest(bytes)
    return { ok: true, ...(await withSkillsHere(file, manifest, copy => this._install(copy, manifest))) }
  }

  /**
   * What the installer has brought along, once for each content: neither a reset nor another installer with the same items
   * brings back what is gone. Never fails.
   */
  autoImportSystemPackage(log: Log): void {
    const { storeRead, storeIsRefused, storeWrite, secretProtector, agents } = this._deps
    const file = join(resourcesDir(), 'system-package', MANIFEST_FILE)
    try {
      if (!existsSync(file)) return
      const mark = storeRead<ImportMark>(secretProtector(), IMPORT_MARKER, {})
      if (storeIsRefused(IMPORT_MARKER)) return
      const manifest = readManifest(readFileSync(file))
      const { packages = [], contents = [] } = mark
      if (!manifest || packages.includes(manifest.packageId)) return
      const skills = skillDigests(file, manifest)
      const content = contentOf(manifest, skills)
      // Older versions only knew that they had imported something. After a reset, nothing is left of that.
      const wasReset =
        mark.imported && !mark.contents && !this._hasArrivals() && !agents.list().some(({ system }) => system)
      if (wasReset) this._noteArrivals(manifest, skills)
      const counts = wasReset || contents.includes(content) ? null : this._install(file, manifest, true)
      storeWrite(secretProtector(), IMPORT_MARKER, {
        imported: true,
        packages: manifest.packageId ? [...packages, manifest.packageId] : packages,
        contents: [...new Set([...contents, content])],
        at: Date.now(),
      })
      if (!counts) return
      log(`[main] system-package imported: skills=${counts.skills} agents=${counts.agents} teams=${counts.teams}`)
    } catch (error) {
      log(`[main] auto import system-package error: ${errorText(error)}`)
    }
  }

  /** One after the other: in a checkout, builds share the folder that is laid out for them. */
  async buildPackage(order: PackageOrder, onProgress: (progress: PackageProgress) => void = () => {}) {
    const checked = checkOrder(order)
    const build = this._lastBuild.then(() =>
      buildInstaller({
        ...checked,
        brand: this._deps.getSettings(),
        writeSystemPackage: folder => this._write(folder, '', order.selection),
        onProgress,
        signal: this._quitting.signal,
      }),
    )
    this._lastBuild = build.catch(() => {})
    return build
  }

  /** When what was being built has tidied up. */
  async dispose(): Promise<void> {
    this._quitting.abort(new Error('软件正在退出'))
    await this._lastBuild
  }

  /** Whoever imports a package by hand wants all of it. */
  private _install(file: string, manifest: PackageManifest, isBuiltIn = false): PackageCounts {
    const { storeRead, secretProtector, skills } = this._deps
    const { marked, brought = [], skills: known = {} } = this._arrivals()
    const digests = skillDigests(file, manifest)
    const hasOlderArrivals =
      !marked && (storeRead<ImportMark>(secretProtector(), IMPORT_MARKER, {}).imported === true || this._hasArrivals())
    const counts = installPackage(this._deps, file, manifest, {
      hasOlderArrivals,
      ...(isBuiltIn && {
        broughtBefore: new Set([...brought, ...Object.keys(known)]),
        unchangedSkills: new Set(Object.keys(digests).filter(name => digests[name] === known[name])),
      }),
    })
    const here = skills.idsInPackages()
    this._noteArrivals(manifest, Object.fromEntries(Object.entries(digests).filter(([name]) => here.has(name))))
    return counts
  }

  private _arrivals(): Arrivals {
    const { storeRead, storeIsRefused, secretProtector } = this._deps
    const arrivals = storeRead<Arrivals>(secretProtector(), ARRIVALS, {})
    if (storeIsRefused(ARRIVALS)) throw refusedToSave(ARRIVALS)
    return arrivals
  }

  private _noteArrivals(manifest: PackageManifest, skills: Record<string, string>): void {
    const { storeWrite, secretProtector } = this._deps
    const before = this._arrivals()
    const brought = [...new Set([...(before.brought ?? []), ...idsIn(manifest)])]
    storeWrite(secretProtector(), ARRIVALS, { marked: true, brought, skills: { ...before.skills, ...skills } })
  }

  private _hasArrivals(): boolean {
    const { skills, teams } = this._deps
    return (
      skills.list().some(({ thirdParty }) => thirdParty) || teams.list().some(({ origin }) => origin === 'imported')
    )
  }

  private async _write(folder: string, name: string, selection?: PackageSelection): Promise<PackageCounts> {
    return countsOf(await writePackage(folder, name, this.resolveSelection(selection), this._quitting.signal))
  }
}

function checkManifest(bytes: Uint8Array): PackageManifest {
  let manifest: PackageManifest | null
  try {
    manifest = readManifest(bytes)
  } catch (cause) {
    throw new Error('封装清单文件格式错误', { cause })
  }
  if (!manifest) throw new Error('不是有效的封装清单文件')
  return manifest
}

function checkOrder(order: PackageOrder): { outDir: string; name: string } {
  const [outDir, name] = [trimmed(order.outDir), trimmed(order.name)]
  if (!outDir) throw new Error('请选择输出路径')
  if (!name) throw new Error('请填写软件名称')
  if (!isFileName(name)) throw new Error('软件名称包含非法字符')
  if (!isFolder(outDir)) throw new Error('输出路径不存在或不是文件夹')
  return { outDir: resolve(outDir), name }
}
