/** Which Word files go into a merge that no model makes. */
import { basename, dirname, join } from 'node:path'
import { namesIn, statOf } from '../../../system/lenient-files'
import { samePath } from '../../../system/paths'
import { type FoundFile, walkFiles } from '../../tasks/folder-walk'
import { isDocx } from '../../tasks/word-files'
import { EARLIER_VERSION, stemOf } from './file-names'

const MIN_BYTES = 2000
const MAX_FILES = 12
const RECENT_MS = 72 * 3600_000
const MAX_NEIGHBOURS = 6
/** Word's own lock files, and what earlier merges have made. */
const NEVER = new RegExp(`^~\\$|-合并|兜底|纯文字合并|${EARLIER_VERSION}`)
const LIKELY = /技术标|投标|施组|施工组织|方案|章节|汇总|标书|报告/

/** Oldest first. A round that has made only one is filled up from the recent folders beside its own. */
export async function collectDocxCandidates(folder: string, targetName: string): Promise<FoundFile[]> {
  const found = await wordFilesIn(folder, 3)
  // With none, it would hand over other teams' documents as its result.
  if (found.length === 1) {
    for (const neighbour of await recentFolders(dirname(folder))) {
      if (samePath(neighbour, folder)) continue
      found.push(...(await wordFilesIn(neighbour, 2)).filter(({ path }) => LIKELY.test(basename(path))))
    }
  }
  const kind = stemOf(targetName)
    .replace(/（[^）]*）|\([^)]*\)/g, '')
    .trim()
  const ofKind = kind.length >= 2 ? found.filter(({ path }) => basename(path).includes(kind)) : []
  return (ofKind.length >= 2 ? ofKind : found).sort((one, other) => one.mtimeMs - other.mtimeMs).slice(0, MAX_FILES)
}

async function wordFilesIn(folder: string, maxDepth: number): Promise<FoundFile[]> {
  const files = await walkFiles(folder, { maxDepth, skip: [], followLinks: false })
  return files.filter(({ path, size }) => isDocx(path) && size >= MIN_BYTES && !NEVER.test(basename(path)))
}

async function recentFolders(parent: string): Promise<string[]> {
  const folders: { path: string; mtimeMs: number }[] = []
  for (const name of await namesIn(parent)) {
    const path = join(parent, name)
    const status = await statOf(path)
    if (status?.isDirectory() && Date.now() - status.mtimeMs <= RECENT_MS)
      folders.push({ path, mtimeMs: status.mtimeMs })
  }
  return folders
    .sort((one, other) => other.mtimeMs - one.mtimeMs)
    .slice(0, MAX_NEIGHBOURS)
    .map(({ path }) => path)
}
