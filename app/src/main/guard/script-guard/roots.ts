/** The folders in which a script may delete and move files. */
import { tmpdir } from 'node:os'
import nodePath, { type PlatformPath } from 'node:path'
import { isBelow } from '../../../system/paths'
import { normalizePathKey } from './fingerprint'

export interface ScriptPlace {
  scriptPath: string
  /** The step's output folder. */
  workDir: string
  /** Folders that hold skills. */
  skillsRoots: readonly string[]
}

export function allowedRoots(place: ScriptPlace, path: PlatformPath = nodePath): string[] {
  const { scriptPath, workDir, skillsRoots } = place
  const roots = [workDir, tmpdir(), findSkillDir(scriptPath, skillsRoots, path)].filter(Boolean)
  const keyOf = (root: string) => normalizePathKey(root, path)
  return roots.filter((root, index) => roots.findIndex(other => keyOf(other) === keyOf(root)) === index)
}

/** The folder of the skill that a script belongs to, or nothing. */
export function findSkillDir(
  scriptPath: string,
  skillsRoots: readonly string[],
  path: PlatformPath = nodePath,
): string {
  if (!scriptPath) return ''
  const root = skillsRoots.find(folder => isBelow(folder, scriptPath, path))
  if (root !== undefined) {
    const below = normalizePathKey(scriptPath, path).slice(normalizePathKey(root, path).length)
    return path.join(root, below.split(path.sep).find(Boolean) ?? '')
  }
  // Climbing parts are worked out first: `skills/..` must not open the folder above.
  return /^.*[\\/]skills[\\/][^\\/]+/i.exec(path.resolve(scriptPath))?.[0] ?? ''
}
