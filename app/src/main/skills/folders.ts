/**
 * Skill folders on disk: finding them, moving them, and putting one in the place of another without losing either.
 */
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, parse, resolve } from 'node:path'
import { versionOf } from '../../system/file-version'
import { nameKey } from '../../system/paths'
import { insist } from '../../system/patient-reading'
import { isInside } from '../../system/real-paths'
import { refuseSilent } from '../../system/silent-disks'
import { ensureDir } from '../../system/util'

export const SKILL_FILE = 'SKILL.md'
/** What tools leave behind; it belongs to no skill. */
export const SKIPPED_NAMES: ReadonlySet<string> = new Set(['node_modules', '.git', '__pycache__'])

export interface FoundSkill {
  name: string
  folder: string
  /** Changes with the skill's `SKILL.md`. */
  stamp: string
  enabled: boolean
}

/** A name from outside becomes part of a path only when it names a folder and not a way to one. */
export const isPlainName = (name: string): boolean => !/^[. ]*$|[\\/\0]/.test(name)

/** Fails when a folder can't be listed: what is in it then is unknown, which isn't the same as nothing. */
export function findSkills(enabledDir: string, disabledDir: string): FoundSkill[] {
  const enabled = skillsIn(enabledDir, true)
  const names = new Set(enabled.map(({ name }) => nameKey(name)))
  return [...enabled, ...skillsIn(disabledDir, false).filter(({ name }) => !names.has(nameKey(name)))]
}

const skillsIn = (dir: string, enabled: boolean): FoundSkill[] =>
  listFolders(dir).flatMap(name => {
    const folder = join(dir, name)
    const stamp = stampOf(join(folder, SKILL_FILE))
    return stamp === undefined ? [] : [{ name, folder, stamp, enabled }]
  })

/** A file that can't be inspected at this moment counts as one that is there. */
function stampOf(file: string): string | undefined {
  try {
    const status = statSync(file, { throwIfNoEntry: false })
    return status?.isFile() ? versionOf(status) : undefined
  } catch {
    return ''
  }
}

/** Real folders only, no links to some. */
export function listFolders(dir: string): string[] {
  refuseSilent(dir)
  try {
    return readdirSync(dir, { withFileTypes: true })
      .filter(entry => entry.isDirectory())
      .map(entry => entry.name)
  } catch (error) {
    // A network drive that is away for a moment makes its folders look missing too.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT' && existsSync(parse(resolve(dir)).root)) return []
    throw error
  }
}

export const deleteSubfolders = (dir: string): void => deleteFolders(listFolders(dir).map(name => join(dir, name)))

export function deleteFolders(folders: readonly string[]): void {
  for (const folder of folders) {
    try {
      rmSync(folder, { recursive: true, force: true })
    } catch {
      // In use by another program.
    }
  }
}

/** Whether a skill's file belongs to it: not what tools have left behind, and not what a link fetches from elsewhere. */
export const isPartOfSkill = (skill: string, path: string): boolean =>
  !SKIPPED_NAMES.has(basename(path)) && isInside(skill, path)

/** Copies file by file, whole or not at all: half a skill would be taken for the real one. */
export function copySkill(from: string, to: string): void {
  copyFiles(from, from, to)
  if (!existsSync(join(to, SKILL_FILE))) throw new Error(`技能未能复制到 ${to}`)
}

function copyFiles(skill: string, from: string, to: string, above: readonly string[] = []): void {
  const here = realpathSync(from)
  // A link to a folder above would never end.
  if (above.includes(here)) return
  mkdirSync(to, { recursive: true })
  for (const name of readdirSync(from)) {
    const source = join(from, name)
    if (!isPartOfSkill(skill, source) || leadsNowhere(source)) continue
    if (statSync(source).isDirectory()) copyFiles(skill, source, join(to, name), [...above, here])
    else writeFileSync(join(to, name), readFileSync(source))
  }
}

const leadsNowhere = (path: string): boolean => lstatSync(path).isSymbolicLink() && !existsSync(path)

/** Moves a folder, also to another drive. When that fails, the folder is where it was. */
export function moveFolder(from: string, to: string): void {
  if (existsSync(to)) throw new Error(`目标位置已有同名文件夹：${to}`)
  ensureDir(dirname(to))
  try {
    renameSync(from, to)
    return
  } catch {
    // Another drive, or a file in use: a copy may still do.
  }
  const copy = (folder: string) => cpSync(from, folder, { recursive: true, verbatimSymlinks: true })
  besideFolder(to, copy, folder => insist(() => renameSync(folder, to)))
  try {
    removeFolder(from)
  } catch (error) {
    removeFolder(to)
    throw error
  }
}

/**
 * Has a folder written beside its place before it gets there. Long work may be cut off at any moment, by a server that
 * drops out for example, and must leave nothing that looks like a skill.
 */
function besideFolder<Result>(
  place: string,
  write: (folder: string) => void,
  finish: (folder: string) => Result,
): Result {
  const aside = mkdtempSync(join(ensureDir(dirname(place)), '.unfinished-'))
  const folder = join(aside, basename(place))
  try {
    write(folder)
    return finish(folder)
  } finally {
    deleteFolders([aside])
  }
}

/** Its name is free at once or not at all; what another program holds open may stay aside. */
const removeFolder = (folder: string): void =>
  besideFolder(
    folder,
    aside => insist(() => renameSync(folder, aside)),
    () => {},
  )

/**
 * Puts a skill in its place, after the copies that are there have moved to the backup folder. It is written first. When
 * anything fails, `save` included, the copies are where they were. Answers where the backup lies, if one was needed.
 */
export function replaceSkill(
  copies: string[],
  backup: { root: string; name: string },
  target: string,
  write: (folder: string) => void,
  save: () => void = () => {},
): string | undefined {
  const putInPlace = (folder: string) => {
    insist(() => renameSync(folder, target))
    try {
      save()
    } catch (error) {
      removeFolder(target)
      throw error
    }
  }
  return besideFolder(target, write, folder => withCopiesAside(copies, backup, () => putInPlace(folder)))[0]
}

/** Has the copies moved away before `work` is done, and back when it fails. Answers where they lie. */
export function withCopiesAside(copies: string[], backup: { root: string; name: string }, work: () => void): string[] {
  const moves = backupMoves(copies, backup)
  const moved: typeof moves = []
  try {
    for (const move of moves) {
      moveFolder(move.from, move.to)
      moved.push(move)
    }
    work()
  } catch (error) {
    for (const { from, to } of moved) moveFolder(to, from)
    throw error
  }
  return moves.map(({ to }) => to)
}

/** The first copy gets the plain backup name, a second one the same with an ending. */
function backupMoves(copies: string[], { root, name }: { root: string; name: string }): { from: string; to: string }[] {
  if (copies.length === 0) return []
  ensureDir(root)
  const [day, time] = new Date().toISOString().replace(/[-:]/g, '').split(/[T.]/)
  const plain = join(root, `${name}-${day}-${time}`)
  const endings = ['', '-disabled']
  let free = plain
  for (let number = 1; endings.some(ending => existsSync(free + ending)); number++) free = `${plain}-${number}`
  return copies.map((from, index) => ({ from, to: free + endings[index] }))
}
