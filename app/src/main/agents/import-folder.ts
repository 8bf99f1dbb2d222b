/**
 * The folder into which users copy the agents of another machine.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'

/** An imported file that couldn't be moved away, known by its content. */
export interface StuckFile {
  file: string
  digest: string
}

export const digestOf = (bytes: Buffer): string => createHash('sha256').update(bytes).digest('hex')

export const listImportFiles = (dir: string): string[] =>
  readdirSync(dir, { withFileTypes: true })
    .filter(entry => !entry.isDirectory() && /\.json$/i.test(entry.name))
    .map(entry => entry.name)

/** Creates the folder for files that are done. Where that fails, each file that can't be moved there says so. */
export function prepareDoneFolder(dir: string): void {
  try {
    mkdirSync(doneFolder(dir), { recursive: true })
  } catch {
    // Something else bears that name.
  }
}

/** Answers those that couldn't be moved there. */
export const moveToDone = <File extends StuckFile>(
  dir: string,
  files: readonly File[],
): (File & { error: unknown })[] =>
  files.flatMap(each => {
    try {
      renameSync(join(dir, each.file), join(doneFolder(dir), each.file))
      return []
    } catch (error) {
      return { ...each, error }
    }
  })

const doneFolder = (dir: string): string => join(dir, 'imported')
