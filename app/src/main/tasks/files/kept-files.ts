/**
 * What a step writes over stays: files that the user gave or has changed by hand, and what earlier rounds and steps have
 * made. A whole copy is made before each step that can write, in a folder of the task's own. It goes only when the file is
 * as it was, or whole in its place again. The user hears where each of the others is.
 *
 * A version that broke off gives its place back to the one before it (`unfinished-files.ts`).
 */
import { constants, createReadStream } from 'node:fs'
import { access, copyFile, link, mkdir, rm, rmdir, utimes } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { noteBegun, takeBegunFile } from '../../../system/begun-files'
import { versionAt, versionOf } from '../../../system/file-version'
import { freeFilePath } from '../../../system/free-names'
import { statOf } from '../../../system/lenient-files'
import { pathKey, samePath } from '../../../system/paths'
import { bilingual } from '../../../system/user-language'
import { errorText } from '../../../system/util'
import { replaceFileLater, takePlaceOf } from '../../../system/whole-files'
import { lossOf } from '../../documents/compared-versions'
import type { FileToKeep, KeptFile } from '../records'
import { keptFolder, walkFiles } from './folder-walk'
import { type Change, type EndedStep, type FileState, unfinishedOf } from './unfinished-files'

/** Below the task's folder, where a file that was moved is looked for. */
const MOVED_DEPTH = 4

interface Copied {
  copy: string
  /** To be called once a record names the copy, and before anybody writes over the file. */
  isNamed(): Promise<void>
}

interface Settling {
  foreign?: string
  wish?: string
  isLooked?: boolean
  isLessWanted?(): Promise<boolean>
}

export class KeptFiles {
  /** Each has a copy of the version that is in its place. */
  private readonly _kept: Map<string, KeptFile>
  /** How the round's steps have left what they have changed. */
  private readonly _left = new Map<string, string>()
  /** What somebody else has saved while the step was at work. */
  private _theirs: string[]
  /** What the step has changed, as it was before, while its user looks at that. One that nobody can miss goes afterwards. */
  private readonly _looked = new Map<string, { path: string; copy: string; removed?: () => Promise<void> }>()

  /**
   * With the `kept` ones of a step that the application's end has broken off. `remember` puts them into the record of the
   * step that is at work: should the application be killed, the next start finds them there.
   */
  constructor(
    private readonly _folder: string,
    kept: readonly KeptFile[] = [],
    private readonly _remember: (files: KeptFile[]) => Promise<void> = async () => {},
  ) {
    this._kept = new Map(kept.map(file => [pathKey(file.path), file]))
    this._theirs = kept.flatMap(({ theirs = [] }) => theirs)
  }

  /** Those that could not be put back yet. */
  readonly stuck: KeptFile[] = []

  get files(): KeptFile[] {
    return [...this._kept.values()]
  }

  /** Before a step that can write. Fails when a file can't be kept: then nothing may touch it. */
  async keep(files: readonly FileToKeep[]): Promise<void> {
    const copied: Copied[] = []
    try {
      for (const file of files) copied.push(...(await this._keepOne(file)))
    } finally {
      await this._name(copied)
    }
  }

  /** What others have saved while the step only read the file is what it has found there. The copy before that stays. */
  async keepAnew(path: string): Promise<void> {
    const known = this._kept.get(pathKey(path))
    if (!known || (await stateOf(path))?.state === known.state) return
    this._kept.delete(pathKey(path))
    await this.keep([known]).catch(() => this._kept.set(pathKey(path), known))
  }

  private async _keepOne(file: FileToKeep): Promise<Copied[]> {
    const key = pathKey(file.path)
    const known = this._kept.get(key)
    const found = (await isWritable(file.path)) ? await stateOf(file.path) : undefined
    if (!found || known?.state === found.state) return []
    if (known) await this._forget(known)
    const left = known?.state ?? this._left.get(key) ?? found.state
    // Between two steps only the user changes it.
    const origin = left !== found.state && file.origin !== 'given' ? 'edited' : file.origin
    const copied = await this._copyUnlessGone(file.path)
    if (!copied) return []
    this._kept.set(key, { ...file, ...found, origin, copy: copied.copy })
    return [copied]
  }

  private async _name(copied: readonly Copied[]): Promise<void> {
    if (this._kept.size > 0) await this._remember(this.files)
    for (const { isNamed } of copied) await isNamed()
  }

  /**
   * After a step, however it has ended. Answers what the user must know. Somebody else has saved the `foreign` file
   * meanwhile, so it can't be said that the step has changed it. `wish` is what the user wants changed, and `isLessWanted`
   * says whether something is to go. Where the change `isLooked` at, all earlier versions stay until `endLook`.
   */
  async settle(
    step: EndedStep,
    { foreign = '', wish = '', isLooked = false, isLessWanted }: Settling = {},
  ): Promise<StepNote[]> {
    const changed = await this._changes()
    const unfinished = await unfinishedOf(changed, step)
    const copies = {
      originals: [] as string[],
      edited: [] as string[],
      lacking: [] as string[],
      earlier: [] as string[],
    }
    const putBack: StepNote[] = []
    for (const file of changed) {
      const { path, copy } = file
      if (!samePath(path, foreign)) {
        if (unfinished.includes(file)) putBack.push(await this._putBack(file))
        else {
          const reason = await this._reasonToTell(file, wish)
          if (reason) copies[reason].push(copy)
          // A kill may come before the look is over.
          if (isLooked)
            this._looked.set(pathKey(path), { path, copy, ...(!reason && { removed: await noteBegun(copy) }) })
          else if (!reason) await rm(copy, { force: true }).catch(() => {})
        }
      }
      this._kept.delete(pathKey(path))
      this._left.set(pathKey(path), await versionAt(path))
    }
    if (copies.lacking.length > 0 && (await isLessWanted?.())) copies.earlier.unshift(...copies.lacking.splice(0))
    const noteOn = (kind: keyof typeof copies): StepNote[] =>
      copies[kind].length > 0 ? [{ kind, paths: copies[kind] }] : []
    return [...noteOn('originals'), ...noteOn('edited'), ...putBack, ...noteOn('lacking'), ...noteOn('earlier')]
  }

  /** Tries again where a file was open. What has changed since is as the user wants it. */
  async putBackStuck(): Promise<StepNote[]> {
    const notes: StepNote[] = []
    for (const file of this.files.filter(({ stuck }) => stuck !== undefined)) {
      this._kept.delete(pathKey(file.path))
      const now = await stateOf(file.path)
      if (now?.state === file.stuck) notes.push(await this._putBack({ ...file, now }))
    }
    return notes.filter(({ kind }) => kind === 'restored')
  }

  /** Those that are as they were when they were kept. */
  async unchanged(): Promise<string[]> {
    const changed = new Set((await this._changes()).map(({ path }) => path))
    return this.files.flatMap(({ path }) => (changed.has(path) ? [] : path))
  }

  async keepTheirs(path: string): Promise<string> {
    const copied = await this._copy(path)
    this._theirs.push(copied.copy)
    const known = this._kept.get(pathKey(path))
    if (known) known.theirs = [...(known.theirs ?? []), copied.copy]
    await this._name([copied])
    return copied.copy
  }

  /** Those copies of the last step that it has gone on from. */
  async theirsOfStep(): Promise<string[]> {
    const copies = this._theirs
    this._theirs = []
    const found = await Promise.all(copies.map(statOf))
    return copies.filter((_copy, index) => found[index])
  }

  /** Where the file is as a step has found it; empty when it isn't kept. */
  copyOf(path: string): string {
    return this._kept.get(pathKey(path))?.copy ?? ''
  }

  /** Where the document is as the step has found it, while its user looks at what has become of it. */
  originalOf(path: string): string {
    return this._looked.get(pathKey(path))?.copy ?? ''
  }

  /** All that the step has changed, while its user looks at that. */
  get looked(): string[] {
    return [...this._looked.values()].map(({ path }) => path)
  }

  /** Answers where the step's version is once the earlier one has its place again. Fails while somebody has it open. */
  async takeBack(path: string): Promise<string> {
    const copy = this.originalOf(path)
    const ending = extname(path)
    const name = basename(path, ending) + bilingual('（已撤回）', ' (taken back)') + ending
    const at = await freeFilePath(join(dirname(copy), name))
    await copyFile(path, at, constants.COPYFILE_EXCL)
    await replaceFileLater(path, createReadStream(copy))
    return at
  }

  async endLook(): Promise<void> {
    for (const { copy, removed } of this._looked.values()) {
      if (removed) await rm(copy, { force: true }).catch(() => {})
      await removed?.()
    }
    this._looked.clear()
  }

  /** At the round's end. What nobody has changed needs no copy. */
  async end(): Promise<void> {
    const changed = new Set((await this._changes()).map(({ copy }) => copy))
    for (const file of this.files) if (!changed.has(file.copy)) await this._forget(file)
    await rmdir(join(this._folder, keptFolder())).catch(() => {})
  }

  private async _changes(): Promise<Change[]> {
    const files = await Promise.all(this.files.map(async file => ({ ...file, now: await stateOf(file.path) })))
    return files.filter(({ state, now }) => now?.state !== state)
  }

  private async _copyUnlessGone(path: string): Promise<Copied | undefined> {
    try {
      return await this._copy(path)
    } catch (error) {
      if (!(await statOf(path))) return undefined
      throw new Error(`无法保留「${basename(path)}」的原件，因此没有改动任何文件：${errorText(error)}`)
    }
  }

  private async _copy(path: string): Promise<Copied> {
    const folder = join(this._folder, keptFolder())
    await mkdir(folder, { recursive: true })
    // Another task of the same folder may keep a file of this name.
    const { path: copy, isOver: isNamed } = await takeBegunFile(join(folder, basename(path)))
    try {
      await copyFile(path, copy, constants.COPYFILE_FICLONE)
      await keepTime(copy, path)
      return { copy, isNamed }
    } catch (error) {
      await rm(copy, { force: true }).catch(() => {})
      await isNamed()
      throw error
    }
  }

  /** What the user hears of the copy. Nothing of one that nobody can miss. */
  private async _reasonToTell(
    file: Change,
    wish: string,
  ): Promise<'originals' | 'edited' | 'lacking' | 'earlier' | undefined> {
    const { origin } = file
    if (origin === 'given') return 'originals'
    if (origin === 'edited') return 'edited'
    const loss = await this._lossOf(file, wish)
    if (loss === 'more') return 'lacking'
    // What the round itself has made in between is nobody's result.
    return loss !== 'nothing' && origin !== 'new' ? 'earlier' : undefined
  }

  /** The unfinished version stays beside it. */
  private async _putBack({ now, ...file }: Change): Promise<StepNote> {
    const { path, copy } = file
    const ending = extname(path)
    const name = basename(path, ending) + bilingual('（未写完）', ' (unfinished)') + ending
    const unfinished = now ? await freeFilePath(join(dirname(path), name)) : ''
    try {
      await replaceKeeping(path, copy, unfinished)
      return { kind: 'restored', path, unfinished }
    } catch {
      const isInPlace = now !== undefined && (await stateOf(path))?.state === now.state
      if (isInPlace) await rm(unfinished, { force: true }).catch(() => {})
      this.stuck.push({ ...file, stuck: (await stateOf(path))?.state })
      return { kind: 'not-restored', path, before: copy }
    }
  }

  private async _lossOf({ path, copy, state, now }: Change, wish: string) {
    if (now) return lossOf(copy, path, wish)
    // It may only have got another name.
    const files = await walkFiles(this._folder, { maxDepth: MOVED_DEPTH, skip: [], followLinks: false })
    return files.some(file => versionOf(file) === state) ? 'nothing' : 'more'
  }

  private async _forget(file: KeptFile): Promise<void> {
    this._kept.delete(pathKey(file.path))
    await rm(file.copy, { force: true }).catch(() => {})
  }
}

async function stateOf(path: string): Promise<FileState | undefined> {
  const found = await statOf(path)
  return found?.isFile() ? { state: versionOf(found), size: found.size, mtimeMs: found.mtimeMs } : undefined
}

/** What can't be written needs no copy. */
const isWritable = (path: string): Promise<boolean> =>
  access(path, constants.W_OK).then(
    () => true,
    () => false,
  )

/** What is in the place of `path` gets another name, if there is anything. */
async function replaceKeeping(path: string, copy: string, name: string): Promise<void> {
  try {
    // Takes no room: the version may have broken off because the disk is full.
    if (name) await link(path, name)
    await takePlaceOf(path, copy)
  } catch {
    // On Windows, whoever has a file open keeps it from being replaced, but perhaps not from being written.
    if (name) await rm(name, { force: true })
    if (name) await copyFile(path, name, constants.COPYFILE_EXCL)
    await writeOver(path, copy)
  }
}

/** The copy goes when the file has all of it. */
async function writeOver(path: string, copy: string): Promise<void> {
  await copyFile(copy, path)
  await keepTime(path, copy)
  await rm(copy, { force: true }).catch(() => {})
}

async function keepTime(path: string, model: string): Promise<void> {
  const { atime, mtime } = (await statOf(model)) ?? { atime: new Date(), mtime: new Date() }
  await utimes(path, atime, mtime).catch(() => {})
}
