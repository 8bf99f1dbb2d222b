/**
 * Packages that arrive here, and the memory of what they have brought: what the user has deleted since then comes back with
 * no newer one.
 */
import { readFileSync } from 'node:fs'
import type { PackageCounts } from '../../../shared/distribution'
import type { Common } from '../../../system/common'
import { refusedToSave } from '../../../system/storage'
import { contentOf, idsIn, installPackage, type PackageManifest, readManifest, skillDigests } from './package-folder'
import type { Registries } from './selection'

const BUILT_IN = 'system-package-imported'
const BROUGHT = 'package-arrivals-marked'

/** Of the packages that installers have brought along. */
interface BuiltIn {
  imported?: boolean
  /** Those that have been looked at, so that their files aren't read at every start. */
  packages?: string[]
  /** What was in them. Older versions kept none of this. */
  contents?: string[]
}

interface Brought {
  /** What has arrived bears its mark. */
  marked?: boolean
  /** The agents and teams that packages have ever brought. */
  brought?: string[]
  /** The same of skills, by their names, with how they were. */
  skills?: Record<string, string>
}

export class Arrivals {
  constructor(private readonly _deps: Registries & Common) {}

  /** All of it: somebody imports it by hand. */
  install(file: string, manifest: PackageManifest): PackageCounts {
    return this._install(file, manifest, false)
  }

  /**
   * Once for each content: neither a reset nor another installer with the same items brings back what is gone. Answers
   * nothing where there is nothing new.
   */
  installBuiltIn(file: string): PackageCounts | undefined {
    const { storeIsRefused, storeWrite, secretProtector } = this._deps
    const known = this._builtIn()
    if (storeIsRefused(BUILT_IN)) return undefined
    const { packages = [], contents = [] } = known
    const manifest = readManifest(readFileSync(file))
    if (!manifest || packages.includes(manifest.packageId)) return undefined
    const skills = skillDigests(file, manifest)
    const content = contentOf(manifest, skills)
    const wasReset = this._wasReset(known)
    if (wasReset) this._note(manifest, skills)
    const counts = wasReset || contents.includes(content) ? undefined : this._install(file, manifest, true)
    storeWrite(secretProtector(), BUILT_IN, {
      imported: true,
      packages: manifest.packageId ? [...packages, manifest.packageId] : packages,
      contents: [...new Set([...contents, content])],
      at: Date.now(),
    })
    return counts
  }

  private _install(file: string, manifest: PackageManifest, isBuiltIn: boolean): PackageCounts {
    const { marked, brought = [], skills: known = {} } = this._brought()
    const digests = skillDigests(file, manifest)
    const counts = installPackage(this._deps, file, manifest, {
      hasOlderArrivals: !marked && (this._builtIn().imported === true || this._hasAny()),
      ...(isBuiltIn && {
        broughtBefore: new Set([...brought, ...Object.keys(known)]),
        unchangedSkills: new Set(Object.keys(digests).filter(name => digests[name] === known[name])),
      }),
    })
    const here = this._deps.skills.idsInPackages()
    this._note(manifest, Object.fromEntries(Object.entries(digests).filter(([name]) => here.has(name))))
    return counts
  }

  /** Older versions only knew that they had imported something. After a reset, nothing is left of that. */
  private _wasReset({ imported = false, contents }: BuiltIn): boolean {
    return imported && !contents && !this._hasAny() && !this._deps.agents.list().some(({ system }) => system)
  }

  private _hasAny(): boolean {
    const { skills, teams } = this._deps
    return (
      skills.list().some(({ thirdParty }) => thirdParty) || teams.list().some(({ origin }) => origin === 'imported')
    )
  }

  private _builtIn(): BuiltIn {
    const { storeRead, secretProtector } = this._deps
    return storeRead<BuiltIn>(secretProtector(), BUILT_IN, {})
  }

  private _brought(): Brought {
    const { storeRead, storeIsRefused, secretProtector } = this._deps
    const brought = storeRead<Brought>(secretProtector(), BROUGHT, {})
    if (storeIsRefused(BROUGHT)) throw refusedToSave(BROUGHT)
    return brought
  }

  private _note(manifest: PackageManifest, skills: Record<string, string>): void {
    const { storeWrite, secretProtector } = this._deps
    const before = this._brought()
    const brought = [...new Set([...(before.brought ?? []), ...idsIn(manifest)])]
    storeWrite(secretProtector(), BROUGHT, { marked: true, brought, skills: { ...before.skills, ...skills } })
  }
}
