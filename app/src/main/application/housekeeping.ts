/**
 * Once per start, old backups at the top of the user's data folder are deleted, and the log is told what the folder
 * holds. Nothing else is ever deleted, and no error here matters to anybody.
 */
import { rm, stat } from 'node:fs/promises'
import { join, relative } from 'node:path'
import type { Log } from '../../system/common'
import { entriesIn, statOf } from '../../system/lenient-files'

const DAY_MS = 86_400_000
/**
 * The data folder itself is depth 0, so files up to three folders down are counted; what lies
 * deeper is missing from the total.
 */
const MAX_DEPTH = 3

interface FileSize {
  name: string
  size: number
}

interface Usage {
  total: number
  largest: FileSize[]
}

interface CleanUp {
  count: number
  bytes: number
  names: string[]
}

interface CleanUpOptions {
  /** Older backups go. */
  days?: number
  /** At most so many in one run, so that it stays short. */
  maxFiles?: number
}

export async function runStartupHousekeeping(
  folder: string,
  log: Log,
  options: CleanUpOptions = {},
): Promise<(CleanUp & { before: number; after: number }) | undefined> {
  try {
    // Measured before the deletion, because the log line shows both sizes.
    const before = await reportUsage(folder)
    const cleaned = await cleanExpiredBackups(folder, options)
    if (cleaned.count > 0) log(`[housekeeping] 已清理过期备份 ${cleaned.count} 个，释放 ${megabytes(cleaned.bytes)}`)
    // The folder is walked a second time only if something was deleted; otherwise the first result
    // still holds.
    const after = cleaned.count > 0 ? await reportUsage(folder) : before
    const largest = after.largest.map(({ name, size }) => `${name}=${megabytes(size)}`).join('；')
    log(
      `[housekeeping] 数据目录占用 ${megabytes(after.total)}（清理前 ${megabytes(before.total)}），最大占用：${largest}`,
    )
    return { ...cleaned, before: before.total, after: after.total }
  } catch (error) {
    log(`[housekeeping] 自动瘦身失败（忽略，不影响使用）: ${(error as Error).message}`)
    return undefined
  }
}

const isBackupFile = (name: string): boolean => name.toLowerCase().includes('.bak')

/**
 * Goes through the top level in the order the entries come, not by age, so with more than maxFiles
 * expired backups it isn't necessarily the oldest that go first. The rest is left for later runs.
 */
async function cleanExpiredBackups(folder: string, { days, maxFiles }: CleanUpOptions = {}): Promise<CleanUp> {
  const cutOff = Date.now() - positive(days, 30) * DAY_MS
  const limit = positive(maxFiles, 200)
  const names: string[] = []
  let bytes = 0
  for (const entry of await entriesIn(folder)) {
    // Only files that were really deleted are in names, so young or refused ones don't use up the
    // limit.
    if (names.length >= limit) break
    if (!entry.isFile() || !isBackupFile(entry.name)) continue
    try {
      const path = join(folder, entry.name)
      const { mtimeMs, size } = await stat(path)
      // A file exactly at the cut-off is deleted. With 30 days, one changed 29 days ago is kept
      // and one changed 31 days ago goes.
      if (mtimeMs > cutOff) continue
      await rm(path)
      // Name and size are added only after rm has succeeded, so count and bytes leave out files
      // that could not be removed.
      names.push(entry.name)
      bytes += size
    } catch {
      // In use or gone: another start finds it.
    }
  }
  return { count: names.length, bytes, names }
}

async function reportUsage(folder: string): Promise<Usage> {
  const files: FileSize[] = []
  await collectFiles(folder, 0, (path, size) => files.push({ name: relative(folder, path), size }))
  // The sort changes files in place, which is harmless because the total is already summed. Six
  // entries at most go into the log.
  return {
    total: files.reduce((total, { size }) => total + size, 0),
    largest: files.sort((a, b) => b.size - a.size).slice(0, 6),
  }
}

async function collectFiles(folder: string, depth: number, found: (path: string, size: number) => void): Promise<void> {
  for (const entry of await entriesIn(folder)) {
    const path = join(folder, entry.name)
    if (entry.isDirectory() && depth < MAX_DEPTH) await collectFiles(path, depth + 1, found)
    if (!entry.isFile()) continue
    const size = (await statOf(path))?.size
    // An empty file has size 0 and still counts; only one whose size can't be read is skipped.
    if (size !== undefined) found(path, size)
  }
}

/**
 * Undefined, 0, NaN and negative values all give the default, so days: 0 means 30 days and not
 * "delete every backup".
 */
const positive = (value: number | undefined, otherwise: number): number => (value && value > 0 ? value : otherwise)

/**
 * Rounds to one decimal: 3.5 * 1024 * 1024 bytes give 3.5MB, and 40 KB give 0MB.
 */
const megabytes = (bytes: number): string => `${Math.round((bytes / 1024 / 1024) * 10) / 10}MB`
