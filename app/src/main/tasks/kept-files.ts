/**
 * What a step may write over is kept in the task's folder meanwhile: files that the user gave, and results that earlier
 * rounds have finished. Of the user's files the original stays there once a step has changed them. A result whose new
 * version broke off gets its earlier one back.
 */
import { constants } from 'node:fs'
import { access, copyFile, mkdir, open, rename, rm, rmdir, utimes } from 'node:fs/promises'
import { basename, dirname, extname, join, resolve } from 'node:path'
import type { StepNote } from '../../shared/tasks'
import { freeFilePath } from '../../system/free-names'
import { statOf } from '../../system/lenient-files'
import { pathKey, samePath } from '../../system/paths'
import { bilingual } from '../../system/user-language'
import { errorText } from '../../system/util'
import { takePlaceOf } from '../../system/whole-files'
import { keptFolder } from './folder-walk'
import type { FileToKeep, KeptFile, LiveStep } from './records'

type EndedStep = Pick<LiveStep, 'events' | 'status' | '_autoResumeCount' | '_roundLimitHit'>

const PACKAGES = /\.(?:docx|xlsx|xlsm|pptx)$/i
const TEXTS = /\.(?:md|txt)$/i

export class KeptFiles {
  private readonly _kept: Map<string, KeptFile>

  /** With the `kept` ones of a step that the application's end has broken off. */
  constructor(
    private readonly _folder: string,
    kept: readonly KeptFile[] = [],
  ) {
    this._kept = new Map(kept.map(file => [pathKey(file.path), file]))
  }

  get files(): KeptFile[] {
    return [...this._kept.values()]
  }

  /** Before a step that can write. Fails when the user's file can't be kept: then nothing may touch it. */
  async keep(files: readonly FileToKeep[]): Promise<void> {
    for (const file of files) {
      const known = this._kept.get(pathKey(file.path))
      const found = await stateOf(file.path)
      if (!found || known?.state === found.state) continue
      // Somebody else has changed it between two steps.
      if (known) await this._forget(known)
      try {
        const copy = await this._copy(file.path)
        this._kept.set(pathKey(file.path), { ...file, ...found, copy, stays: false })
      } catch (error) {
        if (file.isUsers) throw new Error(`无法保留「${basename(file.path)}」的原件，本步没有开始：${errorText(error)}`)
      }
    }
  }

  /**
   * After a step, however it has ended. Answers what the user must know. Somebody else has saved the `foreign` file
   * meanwhile, so it can't be said that the step has changed it. What the user `wants` shorter may be.
   */
  async settle(step: EndedStep, { foreign = '', wantsLess = false } = {}): Promise<StepNote[]> {
    const changed: (KeptFile & { now: FileState })[] = []
    for (const file of this._kept.values()) {
      const now = await stateOf(file.path)
      if (now?.state === file.state) continue
      if (now) changed.push({ ...file, now })
      else if (!file.isUsers) await this._forget(file)
      else if (!file.stays) changed.push({ ...file, now: { state: '', size: 0, mtimeMs: 0 } })
    }
    const lastWritten = Math.max(...changed.map(({ now }) => now.mtimeMs))
    const brokeOff = step.status !== 'done' || step._roundLimitHit === true
    // It went on after an interruption, but perhaps not with the file.
    const mayHaveBrokenOff = Boolean(step._autoResumeCount) && !wantsLess
    const cutSaves = pathsOfCutSaves(step, this._folder)

    const originals: string[] = []
    const shorter: string[] = []
    const notes: StepNote[] = []
    for (const { now, ...file } of changed) {
      const isShorter = now.size < file.size
      const isMuchShorter = now.size < file.size / 2
      if (file.isUsers) {
        if (!file.stays && !samePath(file.path, foreign)) originals.push(file.copy)
        this._kept.set(pathKey(file.path), { ...file, state: now.state, stays: true })
      } else if (
        cutSaves.has(pathKey(file.path)) ||
        ((brokeOff ? isShorter : mayHaveBrokenOff && isMuchShorter) && now.mtimeMs === lastWritten) ||
        (await isTorn(file.path))
      ) {
        notes.push({ kind: 'restored', path: file.path, unfinished: await this._restore(file) })
      } else if ((brokeOff && isShorter) || (TEXTS.test(file.path) && isMuchShorter)) {
        shorter.push(file.copy)
        this._kept.set(pathKey(file.path), { ...file, state: now.state, stays: true })
      } else await this._forget(file)
    }
    if (originals.length > 0) notes.unshift({ kind: 'originals', paths: originals })
    if (shorter.length > 0) notes.push({ kind: 'shorter', paths: shorter })
    return notes
  }

  /** Where the file is as a step has found it; empty when it isn't kept. */
  copyOf(path: string): string {
    return this._kept.get(pathKey(path))?.copy ?? ''
  }

  /** At the round's end. What nobody has changed needs no copy. */
  async end(): Promise<void> {
    for (const file of this._kept.values()) await this._forget(file)
    await rmdir(join(this._folder, keptFolder())).catch(() => {})
  }

  private async _copy(path: string): Promise<string> {
    const folder = join(this._folder, keptFolder())
    await mkdir(folder, { recursive: true })
    for (;;) {
      const copy = await freeFilePath(join(folder, basename(path)))
      try {
        await copyFile(path, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
        const { atime, mtime } = (await statOf(path)) ?? { atime: new Date(), mtime: new Date() }
        await utimes(copy, atime, mtime).catch(() => {})
        return copy
      } catch (error) {
        // Another task of the same folder keeps a file of this name.
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      }
    }
  }

  /** Answers where the unfinished version is. */
  private async _restore(file: KeptFile): Promise<string> {
    const ending = extname(file.path)
    const name = basename(file.path, ending) + bilingual('（未写完）', ' (unfinished)') + ending
    const unfinished = await freeFilePath(join(dirname(file.path), name))
    await rename(file.path, unfinished)
    await takePlaceOf(file.path, file.copy)
    this._kept.delete(pathKey(file.path))
    return unfinished
  }

  private async _forget(file: KeptFile): Promise<void> {
    this._kept.delete(pathKey(file.path))
    if (!file.stays) await rm(file.copy, { force: true }).catch(() => {})
  }
}

interface FileState {
  state: string
  size: number
  mtimeMs: number
}

/** Nothing for what isn't there, and for what can't be written and so needs no copy. */
async function stateOf(path: string): Promise<FileState | undefined> {
  const found = await statOf(path)
  const isWritable = () =>
    access(path, constants.W_OK).then(
      () => true,
      () => false,
    )
  if (!found?.isFile() || !(await isWritable())) return undefined
  const { size, mtimeMs } = found
  return { state: `${size}|${mtimeMs}`, size, mtimeMs }
}

/** A killed writer leaves an office file without the list of its parts, which stands at its end. */
async function isTorn(path: string): Promise<boolean> {
  if (!PACKAGES.test(path)) return false
  const file = await open(path).catch(() => undefined)
  if (!file) return false
  try {
    const { size } = await file.stat()
    const end = Buffer.alloc(Math.min(size, 65_557))
    await file.read(end, 0, end.length, size - end.length)
    return !end.includes('PK\x05\x06', 0, 'latin1')
  } finally {
    await file.close()
  }
}

/** The files whose last text from the model was cut before its end. */
function pathsOfCutSaves({ events }: Pick<LiveStep, 'events'>, folder: string): Set<string> {
  const cut = new Set<string>()
  let isCut = false
  for (const { type, data } of events) {
    if (type === 'tool/call-args-salvaged') isCut = data?.isCut === true
    if (type !== 'tool/call') continue
    const path = data?.name === 'save_file' && data.arguments?.path
    if (typeof path === 'string') cut[isCut ? 'add' : 'delete'](pathKey(resolve(folder, path)))
    isCut = false
  }
  return cut
}
