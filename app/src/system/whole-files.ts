/** Plain files that other programs read at any moment: they see the old content or the new one, never a part. */
import { mkdir, readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { type FileContent, replaceFileLater } from './storage'

/** What stands behind a file's name until it is whole. */
const UNFINISHED = /\.\d+\.\d{13}\.tmp$/

let lastTime = 0

/** Makes the folder too. When it fails, the file is as it was. */
export async function writeWholeFile(file: string, content: FileContent, mode?: number): Promise<void> {
  // No two writes of this process get the same time, and so the same name.
  lastTime = Math.max(Date.now(), lastTime + 1)
  const temporary = `${file}.${process.pid}.${lastTime}.tmp`
  await mkdir(dirname(file), { recursive: true })
  await replaceFileLater(file, content, { temporary, mode })
}

/** Indented, for people who open it. */
export const writeJsonFile = (file: string, value: unknown): Promise<void> =>
  writeWholeFile(file, JSON.stringify(value, null, 2))

/** Whether a file is one that `writeWholeFile` has begun. */
export const isUnfinishedWrite = (name: string): boolean => UNFINISHED.test(name)

/** What a killed writer had begun. Only for one who knows that nobody is writing this file. */
export async function removeUnfinishedWrites(file: string): Promise<void> {
  for (const name of await readdir(dirname(file))) {
    const isUnfinished = isUnfinishedWrite(name) && name.replace(UNFINISHED, '') === basename(file)
    if (isUnfinished) await rm(join(dirname(file), name), { force: true })
  }
}
