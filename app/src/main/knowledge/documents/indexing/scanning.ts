/** Which files of a folder take part, and their texts. This runs in the indexing thread, which may wait for the disk. */
import { createHash } from 'node:crypto'
import { closeSync, openSync, readdirSync, statSync } from 'node:fs'
import { extname, join } from 'node:path'
import type { KbFolderPreview } from '../../../../shared/knowledge/documents'
import { decodeText } from '../../../../system/encodings'
import { isBesideOpenDocument } from '../../../../system/paths'
import { readBeginning } from '../../../../system/util'
import { WORD_READER_VERSION, type WordFileReader } from '../../../documents/document-text'
import { isDocx } from '../../../documents/file-kinds'
import { type CutText, cutText } from './chunking'

const SUPPORTED_EXT = ['.txt', '.md', '.markdown', '.csv', '.json', '.html', '.htm', '.docx']
/** What offices keep there, too, and no search finds. */
const PASSED_OVER = /\.(?:pdf|docm?|wps|rtf|xls[xm]?|et|pptx?|dps)$/i
const SKIPPED_FOLDERS = ['.quorvane-kb', 'node_modules', '.git']
const MAX_TEXT_BYTES = 4 * 1024 * 1024
const PREVIEWED_FILES = 50

/** Texts that an older reader has made are read anew. */
export const FIRST_READER = 1

export interface FileEntry {
  rel: string
  size: number
  mtimeMs: number
}

export interface Listing {
  entries: FileEntry[]
  /** Folders and files in it that can't be looked at now. What is known of them stays known. */
  unseen: string[]
  /** Documents of kinds that aren't indexed. */
  passedOver: string[]
}

const extensionOf = (file: string) => extname(file).toLowerCase()

const isDocument = (name: string): boolean => SUPPORTED_EXT.includes(extensionOf(name)) && !isBesideOpenDocument(name)

export const readerOf = (file: string): number => (isDocx(file) ? WORD_READER_VERSION : FIRST_READER)

/** Relative paths, or nothing when the folder itself can't be listed. No link is followed, so none leads outside. */
function collectFiles(root: string, unseen: string[] = [], passedOver: string[] = []): string[] | undefined {
  const filesBelow = (below: string): string[] =>
    readdirSync(join(root, below), { withFileTypes: true }).flatMap(entry => {
      const rel = join(below, entry.name)
      if (entry.isFile() && PASSED_OVER.test(entry.name) && !isBesideOpenDocument(entry.name)) passedOver.push(rel)
      if (!entry.isDirectory()) return entry.isFile() && isDocument(entry.name) ? [rel] : []
      if (SKIPPED_FOLDERS.includes(entry.name)) return []
      try {
        return filesBelow(rel)
      } catch {
        unseen.push(rel)
        return []
      }
    })
  try {
    return filesBelow('')
  } catch {
    return undefined
  }
}

export function listFolder(root: string): Listing | undefined {
  const unseen: string[] = []
  const passedOver: string[] = []
  const entries = collectFiles(root, unseen, passedOver)
    ?.sort()
    .flatMap(rel => {
      try {
        const { size, mtimeMs } = statSync(join(root, rel))
        return [{ rel, size, mtimeMs: Math.round(mtimeMs) }]
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') unseen.push(rel)
        return []
      }
    })
  return entries && isThere(root) ? { entries, unseen, passedOver } : undefined
}

/** Also a drive that has gone away while it was read leaves a list, a short one. */
export function isThere(root: string): boolean {
  try {
    return statSync(root).isDirectory()
  } catch {
    return false
  }
}

export const sha1 = (text: string): string => createHash('sha1').update(text).digest('hex')

export const entryLine = ({ rel, size, mtimeMs }: FileEntry): string => `${rel}|${size}|${Math.round(mtimeMs)}`

/** One text, since it goes to the indexing thread with each search. No file's name holds what parts the lines. */
export const listedText = (entries: FileEntry[]): string => entries.map(entryLine).sort().join('\0')

export const filesListed = (listed: string): string[] =>
  listed.split('\0').map(line => line.replace(/\|[^|]*\|[^|]*$/, ''))

/** Of a plain text only the beginning is read. */
export const isCutOff = ({ rel, size }: FileEntry): boolean => size > MAX_TEXT_BYTES && !isDocx(rel)

/**
 * Nothing for a file that can't be opened now. One that can be, but not understood, has no text; `isUnreadable` when a
 * second try would take the machine's memory again.
 */
export async function readText(
  file: string,
  wordFiles: WordFileReader,
): Promise<(CutText & { isUnreadable?: boolean }) | undefined> {
  if (!canOpen(file)) return undefined
  if (!isDocx(file)) {
    try {
      const bytes = readBeginning(file, MAX_TEXT_BYTES)
      return cutText(decodeText(bytes, bytes.length === MAX_TEXT_BYTES))
    } catch {
      return undefined
    }
  }
  try {
    const { text, headings } = await wordFiles.read(file)
    // Without a text, it may have gone away with its drive.
    return text || canOpen(file) ? cutText(text, headings) : undefined
  } catch {
    return { ...cutText(''), isUnreadable: true }
  }
}

function canOpen(file: string): boolean {
  try {
    closeSync(openSync(file, 'r'))
    return true
  } catch {
    return false
  }
}

export function previewOf(root: string): KbFolderPreview {
  const files = collectFiles(root) ?? []
  const byExt: Record<string, number> = {}
  for (const extension of files.map(extensionOf)) byExt[extension] = (byExt[extension] ?? 0) + 1
  files.sort(new Intl.Collator('zh-CN').compare)
  return { total: files.length, byExt, files: files.slice(0, PREVIEWED_FILES), root }
}
