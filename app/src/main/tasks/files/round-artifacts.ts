/**
 * Which files a round has created or changed, found by comparing the output folder before and after it. Tasks may share
 * a folder; the first to finish claims what has changed by then.
 */
import { basename } from 'node:path'
import type { RoundArtifact } from '../../../shared/tasks'
import { isSameVersion } from '../../../system/file-version'
import { pathKey } from '../../../system/paths'
import { type FoundFile, walkFiles } from './folder-walk'

/** The files of a folder by a form of their path that serves for comparing only. */
export type FolderSnapshot = ReadonlyMap<string, FoundFile>

/** Which task recorded a file last, and when. */
export type ArtifactClaims = Map<string, { taskId: string; at: number }>

interface ArtifactOwner {
  taskId: string
  roundStartMs: number
}

const TOOL_FOLDERS = ['node_modules', '.git', '__pycache__', '.venv', 'venv', 'env']
const MAX_DEPTH = 10
const MAX_FILE_BYTES = 512 * 1024 * 1024
const MAX_ARTIFACTS = 400
const MAX_CLAIMS = 4000
const CLAIMS_DROPPED_AT_ONCE = 1000

export async function snapshotDir(folder: string): Promise<FolderSnapshot> {
  const files = await walkFiles(folder, { maxDepth: MAX_DEPTH, skip: TOOL_FOLDERS, followLinks: true })
  return new Map(files.filter(({ size }) => size <= MAX_FILE_BYTES).map(file => [pathKey(file.path), file]))
}

/** The newest of the files that have changed, and how many there are. */
export async function changedFiles(
  ...change: Parameters<typeof diffDir>
): Promise<{ files: RoundArtifact[]; total: number }> {
  const files = await allChanged(...change)
  return { files: files.slice(0, MAX_ARTIFACTS), total: files.length }
}

export const diffDir = async (
  claims: ArtifactClaims,
  folder: string,
  before: FolderSnapshot,
  owner?: ArtifactOwner,
): Promise<RoundArtifact[]> => (await allChanged(claims, folder, before, owner)).slice(0, MAX_ARTIFACTS)

async function allChanged(
  claims: ArtifactClaims,
  folder: string,
  before: FolderSnapshot,
  owner?: ArtifactOwner,
): Promise<RoundArtifact[]> {
  const changed = [...(await snapshotDir(folder))].filter(([key, file]) => !isSameVersion(before.get(key), file))
  const own = owner ? changed.filter(([key]) => claimArtifact(claims, key, owner)) : changed
  return own
    .map(
      ([key, file]): Required<RoundArtifact> => ({
        ...file,
        name: basename(file.path),
        mode: before.has(key) ? 'updated' : 'created',
      }),
    )
    .sort((a, b) => b.mtimeMs - a.mtimeMs)
}

/** Answers whether the file is the owner's: another task may have recorded it since the owner's round began. */
function claimArtifact(claims: ArtifactClaims, key: string, { taskId, roundStartMs }: ArtifactOwner): boolean {
  const claim = claims.get(key)
  if (claim && claim.taskId !== taskId && claim.at >= roundStartMs) return false
  claims.set(key, { taskId, at: Date.now() })
  if (claims.size > MAX_CLAIMS) {
    for (const oldest of [...claims.keys()].slice(0, CLAIMS_DROPPED_AT_ONCE)) claims.delete(oldest)
  }
  return true
}
