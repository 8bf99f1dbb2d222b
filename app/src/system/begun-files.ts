/**
 * Files in the user's folders that aren't whole yet, or that nobody needs yet. Each is noted in the user's data until it
 * is, so that the next start removes what a kill has left of it.
 */
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { getEnvironmentData, setEnvironmentData } from 'node:worker_threads'
import { freeFilePath } from './free-names'
import { namesInSync } from './lenient-files'
import { ensureDir, uuid } from './util'

/** Threads write files too, and know it from whoever has started them. */
const FOLDER = 'oltrane: notes on begun files'

/** From now on, files are noted. Never fails. */
export async function removeBegunFiles(userDataDir: string): Promise<void> {
  const folder = join(userDataDir, 'begun-files')
  // Those of earlier runs alone: they are listed before the first of this one is noted.
  const notes = namesInSync(folder).map(name => join(folder, name))
  try {
    setEnvironmentData(FOLDER, ensureDir(folder))
  } catch {
    // On a full disk there are no notes.
  }
  for (const note of notes) {
    try {
      const path = await readFile(note, 'utf8')
      if (path) await rm(path, { force: true })
      await rm(note, { force: true })
    } catch {
      // Tried again at the next start.
    }
  }
}

/** Before the file is written. Answers what to call as soon as it may stay. */
export async function noteBegun(path: string): Promise<() => Promise<void>> {
  const folder = getEnvironmentData(FOLDER)
  const note = typeof folder === 'string' && join(folder, uuid())
  // A full disk may still have room for the file.
  if (!note || !(await isDone(writeFile(note, path)))) return async () => {}
  // A virus scanner may hold the note. Empty, it names nothing that the next start would remove.
  return async () => void ((await isDone(rm(note, { force: true }))) || (await isDone(writeFile(note, ''))))
}

let lastTaken: Promise<unknown> = Promise.resolve()

/**
 * A new file under a free name, noted before it is made: no kill leaves it there empty. Names are taken one after the other,
 * so that none is noted that somebody else has just taken.
 */
export function takeBegunFile(wanted: string): Promise<{ path: string; isOver: () => Promise<void> }> {
  const taken = lastTaken.then(() => take(wanted))
  lastTaken = taken.catch(() => {})
  return taken
}

async function take(wanted: string): ReturnType<typeof takeBegunFile> {
  for (;;) {
    const path = await freeFilePath(wanted)
    const isOver = await noteBegun(path)
    try {
      await writeFile(path, '', { flag: 'wx' })
      return { path, isOver }
    } catch (error) {
      await isOver()
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

const isDone = (work: Promise<void>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  )
