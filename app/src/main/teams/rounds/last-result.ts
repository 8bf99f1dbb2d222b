/** What a team has delivered last, as far as a manager must know it to see whether a message is about it. */
import { basename } from 'node:path'
import type { Attachment } from '../../../shared/tasks'
import type { TeamHistoryEntry } from '../../../shared/teams'
import { statOf } from '../../../system/lenient-files'
import { samePath } from '../../../system/paths'
import { existsInTime } from '../../../system/silent-disks'
import { truncate } from '../../../system/util'
import { isMadeOf, textOf } from '../../documents/compared-versions'
import { readWordHeadings } from '../../documents/document-text'
import { markdownHeadings } from '../../knowledge/documents/indexing/chunking'
import { isWordPackage, readArtifactText } from '../delivery/texts'

const PATIENCE_MS = 5_000
const HEADING_CHARS = 40
const MAX_HEADINGS = 80
const SUMMARY_CHARS = 600

interface LastResult {
  /** As the file marks them. One without any is known by its first line. */
  headings: string[]
  text: string
}

export const isThere = (path: string): Promise<boolean | undefined> => existsInTime(path, PATIENCE_MS)

/** Nothing of a file that isn't there, or can't be read. */
export async function readResult(path: string | null): Promise<LastResult> {
  if (!path || !(await isThere(path))) return { headings: [], text: '' }
  const text = await readArtifactText(path)
  const headings = (await isWordPackage(path))
    ? await readWordHeadings(path).catch(() => [])
    : markdownHeadings(text).map(({ title }) => title)
  const told = headings.length > 0 ? headings : text.trim().split('\n', 1).filter(Boolean)
  return { headings: told.slice(0, MAX_HEADINGS).map(heading => truncate(heading, HEADING_CHARS)), text }
}

/**
 * Without those that the result was made from, and that have lain there since: who goes on with it is to read the newest
 * text only. Whatever came later is the user's own new version.
 */
export async function withoutOlder(
  attachments: readonly Attachment[],
  finalFile: string | null,
): Promise<Attachment[]> {
  const result = finalFile ? await statOf(finalFile) : undefined
  if (!finalFile || !result) return [...attachments]
  const isOlder = async ({ path }: Attachment) => {
    const found = samePath(path, finalFile) ? undefined : await statOf(path)
    if (!found || Math.max(found.birthtimeMs, found.ctimeMs, found.mtimeMs) >= result.mtimeMs) return false
    return isMadeOf(await textOf(finalFile), await textOf(path))
  }
  const areOlder = await Promise.all(attachments.map(file => isOlder(file).catch(() => false)))
  return attachments.filter((_file, index) => !areOlder[index])
}

export async function resultInWords({ userText, finalFile }: TeamHistoryEntry): Promise<string> {
  const task = `任务：${userText.replace(/\s+/g, ' ')}`
  if (!finalFile) return task
  const { headings } = await readResult(finalFile)
  const summary = truncate(headings.join('、'), SUMMARY_CHARS)
  return `「${basename(finalFile)}」（${task}${summary && `；标题：${summary}`}）`
}
