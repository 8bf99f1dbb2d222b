/** Which files of a folder take part, and their texts. This runs in the indexing thread, which may wait for the disk. */
import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { extname, join } from 'node:path'
import type { KbFolderPreview } from '../../../../shared/knowledge/documents'
import { entriesInSync } from '../../../../system/lenient-files'
import { decodeText, readBeginning } from '../../../../system/util'
import type { WordFileReader } from '../../../documents/document-text'

const SUPPORTED_EXT = ['.txt', '.md', '.markdown', '.csv', '.json', '.html', '.htm', '.docx']
const SKIPPED_FOLDERS = ['.quorvane-kb', 'node_modules', '.git']
const MAX_TEXT_BYTES = 4 * 1024 * 1024
const PREVIEWED_FILES = 50

export interface FileEntry {
  rel: string
  size: number
  mtimeMs: number
}

const extensionOf = (file: string) => extname(file).toLowerCase()

/** Relative paths, or nothing when the folder itself can't be listed. No link is followed, so none leads outside. */
function collectFiles(root: string, below = ''): string[] | undefined {
  return entriesInSync(join(root, below))?.flatMap(entry => {
    const rel = join(below, entry.name)
    if (entry.isDirectory()) return SKIPPED_FOLDERS.includes(entry.name) ? [] : (collectFiles(root, rel) ?? [])
    return entry.isFile() && SUPPORTED_EXT.includes(extensionOf(rel)) ? [rel] : []
  })
}

export function entriesOf(root: string): FileEntry[] | undefined {
  return collectFiles(root)
    ?.sort()
    .flatMap(rel => {
      try {
        const { size, mtimeMs } = statSync(join(root, rel))
        return [{ rel, size, mtimeMs: Math.round(mtimeMs) }]
      } catch {
        return []
      }
    })
}

export const sha1 = (text: string): string => createHash('sha1').update(text).digest('hex')

export const entryLine = ({ rel, size, mtimeMs }: FileEntry): string => `${rel}|${size}|${Math.round(mtimeMs)}`

export const fingerprintOf = (entries: FileEntry[]): string => sha1(entries.map(entryLine).sort().join('\n'))

/** Empty for a file that can't be read. */
export async function readText(file: string, wordFiles: WordFileReader): Promise<string> {
  try {
    if (extensionOf(file) === '.docx') return (await wordFiles.read(file)).text
    const bytes = readBeginning(file, MAX_TEXT_BYTES)
    return decodeText(bytes, bytes.length === MAX_TEXT_BYTES)
  } catch {
    return ''
  }
}

export function previewOf(root: string): KbFolderPreview {
  const files = collectFiles(root) ?? []
  const byExt: Record<string, number> = {}
  for (const extension of files.map(extensionOf)) byExt[extension] = (byExt[extension] ?? 0) + 1
  files.sort(new Intl.Collator('zh-CN').compare)
  return { total: files.length, byExt, files: files.slice(0, PREVIEWED_FILES), root }
}
