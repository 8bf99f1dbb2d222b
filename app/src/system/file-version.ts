/**
 * Whether a file has changed. Its size and time tell it at once, also of hundreds of files. `fileFingerprint` reads the
 * file: it knows one that only got another time, and one that somebody has written back as it was.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import type { FileFingerprint } from '../shared/tasks'
import { statOf } from './lenient-files'

/** Old records may not say it. */
interface Written {
  size?: number | undefined
  mtimeMs?: number | undefined
}

/** Differs as soon as the file was written. Copies keep a time to the millisecond only. */
export const versionOf = ({ size = 0, mtimeMs = 0 }: Written): string => `${size}|${Math.round(mtimeMs)}`

/** Also when one of them isn't there. */
export const isSameVersion = (one: Written | undefined, other: Written | undefined): boolean =>
  one && other ? versionOf(one) === versionOf(other) : one === other

/** Empty where there is no file. */
export async function versionAt(path: string): Promise<string> {
  const found = await statOf(path)
  return found?.isFile() ? versionOf(found) : ''
}

/** Answers the `known` one itself while the file has its size and time, and then doesn't read the file. */
export async function fileFingerprint(path: string, known?: FileFingerprint): Promise<FileFingerprint> {
  const state = await statOf(path)
  if (!state) return { exists: false, size: 0, mtime: 0, hash: '' }
  if (known && isSameVersion(writtenIn(known), state)) return known
  return { exists: true, size: state.size, mtime: state.mtimeMs, hash: await hashOf(path).catch(() => 'unreadable') }
}

/** Whether nobody has written the file in between, not even the same content. */
export const isSameFingerprint = (one: FileFingerprint, other: FileFingerprint): boolean =>
  one.hash === other.hash && isSameVersion(writtenIn(one), writtenIn(other))

const writtenIn = ({ exists, size, mtime }: FileFingerprint): Written | undefined =>
  exists ? { size, mtimeMs: mtime } : undefined

async function hashOf(path: string): Promise<string> {
  const hash = createHash('sha1')
  for await (const piece of createReadStream(path, { highWaterMark: 1024 * 1024 })) hash.update(piece)
  return hash.digest('hex').slice(0, 12)
}
