/** Lists the files below a folder without holding up other work. What can't be read is passed over. */
import type { Dirent } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { entriesIn, statOf } from '../../../system/lenient-files'
import { isBesideOpenDocument } from '../../../system/paths'
import { bilingual } from '../../../system/user-language'

export interface FoundFile {
  path: string
  size: number
  mtimeMs: number
}

interface Walk {
  /** Folders this far below the first one are still read. */
  maxDepth: number
  /** Files and folders of these names are left out with all that they hold. */
  skip: readonly string[]
  followLinks: boolean
}

/** Holds what steps may write over, while they run. It is nobody's result. */
export const KEPT_FOLDER = '改动前备份'
const ENGLISH_KEPT_FOLDER = 'Before changes'

export const keptFolder = (): string => bilingual(KEPT_FOLDER, ENGLISH_KEPT_FOLDER)

export const isKeptFolder = (name: string): boolean => name === KEPT_FOLDER || name === ENGLISH_KEPT_FOLDER

/** So many entries are examined at the same time. */
const GROUP_SIZE = 64

export async function walkFiles(root: string, walk: Walk): Promise<FoundFile[]> {
  const found: FoundFile[] = []
  // A link may lead back to a folder above it.
  const linkedFolders = new Set([await realpath(root).catch(() => root)])

  const readFolder = async (folder: string, depth: number): Promise<void> => {
    const listed = await entriesIn(folder)
    const entries = listed.filter(
      ({ name }) => !isKeptFolder(name) && !isBesideOpenDocument(name) && !walk.skip.includes(name),
    )
    const folders: string[] = []
    for (let start = 0; start < entries.length; start += GROUP_SIZE) {
      const group = entries.slice(start, start + GROUP_SIZE)
      folders.push(...(await Promise.all(group.map(entry => examine(folder, entry)))).flat())
    }
    if (depth === walk.maxDepth) return
    for (const path of folders) await readFolder(path, depth + 1)
  }

  /** Answers the folder that is to be read next, if the entry is one. */
  const examine = async (folder: string, entry: Dirent): Promise<string[]> => {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) return [path]
    if (entry.isSymbolicLink() && !walk.followLinks) return []
    const state = await statOf(path)
    if (state?.isFile()) found.push({ path, size: state.size, mtimeMs: state.mtimeMs })
    if (!state?.isDirectory()) return []
    const target = await realpath(path).catch(() => path)
    if (linkedFolders.has(target)) return []
    linkedFolders.add(target)
    return [path]
  }

  await readFolder(root, 0)
  return found
}
