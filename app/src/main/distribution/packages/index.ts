/**
 * System skills, agents and teams on their way to other machines: as a folder (`package-folder.ts`), or with the whole
 * platform as one file (`installer.ts`). `arrivals.ts` keeps in mind what they have brought here.
 *
 * A package is a folder of skills with a manifest of agents and teams. An installer is a small self-extractor of our
 * own (`scripts/installer/`), 7-Zip's archiver, and an archive of the application folder that `scripts/application.mjs`
 * lays out. An installed copy carries those tools, so it can build an installer without a checkout.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { PackageCounts, PackageOrder, PackageProgress, PackageSelection } from '../../../shared/distribution'
import type { Settings } from '../../../shared/settings'
import type { Common, Log } from '../../../system/common'
import { resourcesDir } from '../../../system/folders'
import { isFolder } from '../../../system/lenient-files'
import { isFileName } from '../../../system/paths'
import { errorText, trimmed } from '../../../system/util'
import { Arrivals } from './arrivals'
import { buildInstaller } from './installer'
import {
  countsOf,
  MANIFEST_FILE,
  type PackageManifest,
  readManifest,
  withSkillsHere,
  writePackage,
} from './package-folder'
import { type Registries, type ResolvedSelection, resolveSelection } from './selection'

interface PackageDependencies extends Registries, Common {
  getSettings(): Settings
}

export class PackageService {
  private readonly _quitting = new AbortController()
  private _lastBuild: Promise<unknown> = Promise.resolve()

  private readonly _arrivals: Arrivals

  constructor(private readonly _deps: PackageDependencies) {
    this._arrivals = new Arrivals(_deps)
  }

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
    return { ok: true, ...(await withSkillsHere(file, manifest, copy => this._arrivals.install(copy, manifest))) }
  }

  /** What the installer has brought along. Never fails. */
  autoImportSystemPackage(log: Log): void {
    const file = join(resourcesDir(), 'system-package', MANIFEST_FILE)
    try {
      const counts = existsSync(file) ? this._arrivals.installBuiltIn(file) : undefined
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
