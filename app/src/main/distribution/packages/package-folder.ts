/** A package is a folder: its manifest, and `skills` with a folder for each. */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { cp, mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import type { AgentRecord } from '../../../shared/agents'
import type { PackageCounts } from '../../../shared/distribution'
import { listOf } from '../../../shared/json'
import type { SkillFolder } from '../../../shared/skills'
import type { ExportedTeam } from '../../../shared/teams'
import { statOf } from '../../../system/lenient-files'
import { asText } from '../../../system/util'
import { writeJsonFile } from '../../../system/whole-files'
import { isPartOfSkill, SKILL_FILE, SKIPPED_NAMES } from '../../skills/folders'
import { isPlainFolderName, type Registries, type ResolvedSelection } from './selection'

const PACKAGE_TYPE = 'oltrane-platform-package'
export const MANIFEST_FILE = '封装清单.json'

export interface PackageManifest {
  type: typeof PACKAGE_TYPE
  version: 1
  /** Empty inside an installer. */
  name: string
  exportedAt: number
  packageId: string
  systemSkills: string[]
  agents: AgentRecord[]
  teams: ExportedTeam[]
}

export const countsOf = ({ systemSkills, agents, teams }: PackageManifest): PackageCounts => ({
  skills: listOf(systemSkills).length,
  agents: listOf(agents).length,
  teams: listOf(teams).length,
})

/** A file that can't be read fails it: nobody would notice the gap before the skill is needed. */
export async function writePackage(
  folder: string,
  name: string,
  { skillEntries, skillNames, agents, teams }: ResolvedSelection,
  signal: AbortSignal,
): Promise<PackageManifest> {
  await mkdir(join(folder, 'skills'), { recursive: true })
  for (const skill of skillEntries) {
    const filter = (path: string) => {
      signal.throwIfAborted()
      return path === skill.dir || isPartOfSkill(skill.dir, path)
    }
    await cp(skill.dir, join(folder, 'skills', skill.name), { recursive: true, dereference: true, filter })
  }
  const manifest: PackageManifest = {
    type: PACKAGE_TYPE,
    version: 1,
    name,
    exportedAt: Date.now(),
    packageId: `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 10).padEnd(8, '0')}`,
    systemSkills: skillNames,
    agents,
    teams,
  }
  await writeJsonFile(join(folder, MANIFEST_FILE), manifest)
  return manifest
}

/** Nothing for JSON that is something else. Fails for what is no JSON in UTF-8: its names would arrive garbled. */
export function readManifest(bytes: Uint8Array): PackageManifest | null {
  const manifest = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  return manifest?.type === PACKAGE_TYPE ? manifest : null
}

const skillNamesIn = ({ systemSkills }: PackageManifest): string[] =>
  [...new Set(listOf(systemSkills))].filter(isPlainFolderName)

/**
 * Copies a package's skills to this machine and hands on where its manifest would lie there. Installing holds up
 * everything else, and the package may be on a server that is slow, or hangs.
 */
export async function withSkillsHere<Result>(
  file: string,
  manifest: PackageManifest,
  install: (file: string) => Result,
): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), 'quor-vane-package-'))
  const filter = (path: string) => !SKIPPED_NAMES.has(basename(path))
  try {
    for (const name of skillNamesIn(manifest)) {
      const skill = await realpath(join(dirname(file), 'skills', name)).catch(() => '')
      if (!skill || !(await statOf(join(skill, SKILL_FILE)))) continue
      await cp(skill, join(folder, 'skills', name), { recursive: true, verbatimSymlinks: true, filter })
    }
    return install(join(folder, basename(file)))
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

/** Tells a skill's texts and files from those of another version. Only of those that are really in the package. */
export function skillDigests(file: string, manifest: PackageManifest): Record<string, string> {
  const digests = entriesIn(file, manifest).map(({ name, dir }) => {
    const digest = createHash('sha256')
    for (const path of readdirSync(dir, { recursive: true, encoding: 'utf8' }).sort()) {
      const found = join(dir, path)
      if (statSync(found).isFile()) digest.update(`\0${path}\0`).update(readFileSync(found))
    }
    return [name, digest.digest('hex')]
  })
  return Object.fromEntries(digests)
}

/** The same items make the same content, also when they are packed again. */
export const contentOf = ({ agents, teams }: PackageManifest, skills: Record<string, string>): string =>
  createHash('sha256')
    .update(JSON.stringify([agents, teams, skills]))
    .digest('hex')

/** As the package's agents and teams are known where they come from. */
export const idsIn = ({ agents, teams }: PackageManifest): string[] =>
  [...listOf(agents), ...listOf(teams)].map(item => asText(item?.id) || `name:${asText(item?.name).trim()}`)

const entriesIn = (file: string, manifest: PackageManifest): SkillFolder[] =>
  skillNamesIn(manifest)
    .map(name => ({ name, dir: join(dirname(file), 'skills', name) }))
    .filter(({ dir }) => existsSync(join(dir, SKILL_FILE)))

interface Before {
  /** Whether a version that marked no arrivals has brought some. */
  hasOlderArrivals: boolean
  /** What packages have brought before. What is gone of that was deleted, and stays so. */
  broughtBefore?: ReadonlySet<string>
  /** Skills that are as they were brought before. Whatever the user has done with them stands. */
  unchangedSkills?: ReadonlySet<string>
}

/** Skills first, since agents and teams need their new ids. Answers what was installed; the rest is passed over. */
export function installPackage(
  registries: Registries,
  file: string,
  manifest: PackageManifest,
  { hasOlderArrivals, broughtBefore, unchangedSkills }: Before,
): PackageCounts {
  const entries = entriesIn(file, manifest)
  registries.skills.importSystemSkills(
    entries.filter(({ name }) => !unchangedSkills?.has(name)),
    broughtBefore,
  )
  const nameToId = registries.skills.idsInPackages()
  const isNamed = (record: { name: unknown } | null) => typeof record?.name === 'string' && record.name !== ''
  const agents = listOf(manifest.agents).filter(agent => isNamed(agent) && agent.modelConfigId)
  const teams = listOf(manifest.teams).filter(isNamed)
  // Those that didn't come along are waited for.
  const holders = [...agents, ...teams.flatMap(({ pm, members }) => [pm, ...listOf(members)])]
  for (const name of holders.flatMap(holder => listOf(holder?.skillIds).map(asText))) {
    if (!nameToId.has(name)) registries.skills.idOf(name)
  }
  const installed = registries.agents.importSystemAgents(agents, { nameToId, hasOlderArrivals, broughtBefore })
  const agentsById = new Map(installed.flatMap(agent => (agent.arrival ? [[agent.arrival.id, agent]] : [])))
  registries.teams.importSystemTeams(teams, { nameToId, agentsById, broughtBefore })
  const skills = entries.filter(({ name }) => nameToId.has(name)).length
  return { skills, agents: agents.length, teams: teams.length }
}
