/** Files and folders whose paths the user has typed into a message become its attachments. */
import nodePath, { basename, join, type PlatformPath } from 'node:path'
import type { Attachment } from '../../../shared/tasks'
import { entriesIn, statOf } from '../../../system/lenient-files'
import { isLocalAbsolute, pathKey } from '../../../system/paths'

const REST = `[^\\s，。；;"'（）()【】]+`
const WINDOWS_PATH = new RegExp(`(?:[A-Za-z]:[\\\\/]|\\\\\\\\)${REST}`, 'g')
/** Not the slash of "and/or", of a date or of a web address. */
const ROOTED_PATH = new RegExp(`(?<![\\w.:/~-])/(?!/)${REST}`, 'g')

const DOCUMENT = /\.(docx?|xlsx?|pptx?|pdf|txt|md|json|csv|png|jpe?g|webp)$/i
const MAX_DEPTH = 3
const MAX_FILES_OF_A_FOLDER = 31

export const pathsTypedIn = (text: string, rules: PlatformPath = nodePath): string[] => [
  ...new Set(text.match(isLocalAbsolute('/', rules) ? ROOTED_PATH : WINDOWS_PATH)),
]

/** Those that aren't attached yet. What doesn't exist or can't be read is passed over. */
export async function collectLocalFiles(text: string, given: readonly Attachment[]): Promise<Attachment[]> {
  const known = new Set(given.map(({ path }) => pathKey(path)))
  const found: Attachment[] = []
  for (const typed of pathsTypedIn(text)) {
    const status = await statOf(typed)
    for (const path of status?.isDirectory() ? await documentsIn(typed) : status?.isFile() ? [typed] : []) {
      if (!known.has(pathKey(path))) found.push({ name: basename(path), path })
      known.add(pathKey(path))
    }
  }
  return found
}

/** The folder may be a whole drive, so the walk ends as soon as it has enough. */
async function documentsIn(folder: string, depth = 0, found: string[] = []): Promise<string[]> {
  for (const entry of await entriesIn(folder)) {
    if (found.length === MAX_FILES_OF_A_FOLDER) break
    if (entry.isDirectory() && depth < MAX_DEPTH) await documentsIn(join(folder, entry.name), depth + 1, found)
    else if (entry.isFile() && DOCUMENT.test(entry.name)) found.push(join(folder, entry.name))
  }
  return found
}
