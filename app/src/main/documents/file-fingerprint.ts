/** What tells whether a step has changed a file. */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import type { FileFingerprint } from '../../shared/tasks'
import { statOf } from '../../system/lenient-files'

export async function fileFingerprint(path: string): Promise<FileFingerprint> {
  const state = await statOf(path)
  if (!state) return { exists: false, size: 0, mtime: 0, hash: '' }
  // When reading fails after the state was found, a fixed word stands for the hash, so two such
  // states differ only by size or time.
  return { exists: true, size: state.size, mtime: state.mtimeMs, hash: await hashOf(path).catch(() => 'unreadable') }
}

async function hashOf(path: string): Promise<string> {
  const hash = createHash('sha1')
  // Pieces of 1 MiB keep a large file from lying in memory whole.
  for await (const piece of createReadStream(path, { highWaterMark: 1024 * 1024 })) hash.update(piece)
  return hash.digest('hex').slice(0, 12)
}
