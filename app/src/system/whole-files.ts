/** Files that are written over older ones: whoever reads them sees the old content or the new one, never a part. */
import { renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { mkdir, readdir, realpath, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { noteBegun } from './begun-files'
import { fileTrouble } from './file-trouble'

/** What stands behind a file's name until it is whole. */
const UNFINISHED = /\.\d+\.\d{13}\.tmp$/

/** With what stands behind it until it is whole, no name may have more than 255. */
const LONGEST_NAME_BYTES = 220

let lastTime = 0

/** Makes the folder too. When it fails, the file is as it was. A link stays one, and a script can still be run. */
export async function writeWholeFile(path: string, content: FileContent, mode?: number): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const file = await realpath(path).catch(() => path)
  await replaceFileLater(file, content, { mode })
}

function unfinishedName(file: string): string {
  // No two writes of this process get the same time, and so the same name.
  lastTime = Math.max(Date.now(), lastTime + 1)
  const name = basename(file)
  const beginning = Buffer.byteLength(name) > LONGEST_NAME_BYTES ? name.slice(0, LONGEST_NAME_BYTES / 4) : name
  return join(dirname(file), `${beginning}.${process.pid}.${lastTime}.tmp`)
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

/** Whenever the process ends or the power goes, a reader finds either the old content or the new one. */
export const replaceFile = (file: string, content: string | Uint8Array, mode?: number): void =>
  replaceFiles(new Map([[file, content]]), undefined, mode)

/**
 * For files that change together with a record. All that a full disk could refuse is done before `save` is called, and
 * no file is replaced before it has returned.
 */
export function replaceFiles(
  files: ReadonlyMap<string, string | Uint8Array>,
  save: () => void = () => {},
  mode?: number,
): void {
  const temporary = (file: string) => `${file}.tmp`
  try {
    for (const [file, content] of files) {
      writeFileSync(temporary(file), content, { flush: true, mode: mode ?? modeOf(file) })
    }
    save()
    for (const file of files.keys()) {
      for (let attempt = 1; !tookPlaceOf(file, temporary(file), attempt); attempt++) pause(attempt * 10)
    }
  } catch (error) {
    // On a full disk, the piece that was written would keep everybody else from saving.
    for (const file of files.keys()) rmSync(temporary(file), { force: true, recursive: true })
    throw forTheUser(error as NodeJS.ErrnoException)
  }
}

function modeOf(file: string): number | undefined {
  const status = statSync(file, { throwIfNoEntry: false })
  return status && status.mode & 0o777
}

/** In pieces when it is too large to be held at once. */
type FileContent = string | Uint8Array | Iterable<Uint8Array> | AsyncIterable<string | Uint8Array>

/**
 * The same beside the event loop. The file is replaced only if that is still wanted at the last moment. Whoever gives the
 * `temporary` name removes what a kill leaves there.
 */
export async function replaceFileLater(
  file: string,
  content: FileContent,
  { isWanted = (): boolean => true, temporary = '', mode = modeOf(file) } = {},
): Promise<void> {
  if (!isWanted()) return
  const unfinished = temporary || unfinishedName(file)
  const isOver = temporary ? async () => {} : await noteBegun(unfinished)
  try {
    await writeFile(unfinished, content, { flush: true, mode })
    await takePlaceOf(file, unfinished, isWanted)
  } catch (error) {
    throw forTheUser(error as NodeJS.ErrnoException, file)
  } finally {
    await rm(unfinished, { force: true }).catch(() => {})
    await isOver()
  }
}

/** Renames, and tries again for a while when somebody has one of the two open. */
export async function takePlaceOf(file: string, temporary: string, isWanted = (): boolean => true): Promise<void> {
  for (let attempt = 1; isWanted() && !tookPlaceOf(file, temporary, attempt); attempt++) await wait(attempt * 10)
}

/** Whoever saves passes the message on to the page. */
export function forTheUser(error: NodeJS.ErrnoException, file?: string): Error {
  const reasons: Record<string, string> = {
    ENOSPC: '磁盘空间不足',
    EDQUOT: '磁盘空间不足',
    EACCES: '没有写入权限',
    EBUSY: '文件被其他程序占用',
    EPERM: '文件被其他程序占用，或没有写入权限',
    EROFS: '磁盘为只读',
    ENOENT: '文件夹不在了，或者所在的磁盘没有连接',
  }
  const held = file && ['EBUSY', 'EPERM', 'EACCES'].includes(error.code ?? '') && fileTrouble(error, file)
  const reason = held || reasons[error.code ?? '']
  return reason ? Object.assign(new Error(`未能保存：${reason}`, { cause: error }), { code: error.code }) : error
}

const PAUSE = new Int32Array(new SharedArrayBuffer(4))

/** Holds the whole process, so only for what can't wait beside the event loop. */
export const pause = (ms: number): unknown => Atomics.wait(PAUSE, 0, 0, ms)

/** Virus scanners and search indexes look into new files, and Windows replaces none that somebody has open. */
function tookPlaceOf(file: string, temporary: string, attempt: number): boolean {
  try {
    renameSync(temporary, file)
    return true
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    if (process.platform !== 'win32' || !['EPERM', 'EACCES', 'EBUSY'].includes(code) || attempt === 10) throw error
    return false
  }
}
