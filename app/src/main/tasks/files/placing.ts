/** How changed documents get into their places. One that somebody has open keeps its change beside it. */
import { constants, createReadStream, existsSync } from 'node:fs'
import { copyFile, mkdir, writeFile } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { versionAt } from '../../../system/file-version'
import { freeFilePath } from '../../../system/free-names'
import { statOf } from '../../../system/lenient-files'
import { bilingual } from '../../../system/user-language'
import { replaceFileLater } from '../../../system/whole-files'
import { type Limits, WORKER_TIMEOUT } from '../../../system/workers'
import { type ChangedCopy, changedCopy, type Outcome } from '../../documents/changed-document'
import { textOf } from '../../documents/compared-versions'
import { isChangeable, isDocx, isOpenElsewhere } from '../../documents/file-kinds'
import { joinWordFiles } from '../../documents/joined-word-file'
import type { Change } from '../../documents/word-revision/word-file'
import type { RunContext } from '../context'
import type { LiveStep } from '../records'
import { type Round, wishOf } from '../round'
import { notesOf } from '../step-notes'
import { clearCopy } from './clear-changes'
import { bodyOf, noteTemplate, noteVersion } from './versions'
import { type Asked, asideOf } from './what-is-meant'

/** What the work on a step's documents needs. */
export interface Workplace extends Pick<Round, 'task' | 'outDir' | 'kept'> {
  context: Pick<RunContext, 'isFileLocked' | 'log'>
  /** What the user wants changed. */
  wish: string
}

export const workplaceOf = (context: Workplace['context'], round: Round): Workplace => ({
  context,
  task: round.task,
  outDir: round.outDir,
  kept: round.kept,
  wish: wishOf(round),
})

/** As long as readers get in a series. */
const LONGEST_MS = 3 * 60_000

export const limitsFor = ({ abortController }: Pick<LiveStep, 'abortController'>): Limits => ({
  timeoutMs: LONGEST_MS,
  signal: abortController?.signal,
})

const CHANGED = () => bilingual('（已修改）', ' (changed)')

/** Answers where the changed document is now. */
async function putInPlace({ context, task, outDir }: Workplace, path: string, file: string): Promise<string> {
  if (!(await isOpenElsewhere(path)) && !(await context.isFileLocked(path))) {
    try {
      await replaceFileLater(path, createReadStream(file))
      return path
    } catch (error) {
      if (!['EBUSY', 'EPERM', 'EACCES'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    }
  }
  const ending = extname(path)
  // Whoever looks at the changed copy has that open, too.
  const name = basename(path, ending).replace(/(?:（已修改）| \(changed\))(?:_\d+)?$/, '') + CHANGED() + ending
  const beside = await copyTo(file, dirname(path), name).catch(() => copyTo(file, outDir, name))
  await noteVersion(task, beside, path)
  return beside
}

async function copyTo(file: string, folder: string, name: string): Promise<string> {
  const path = await freeFilePath(join(folder, name))
  await copyFile(file, path, constants.COPYFILE_EXCL)
  return path
}

/** New text alone finds a place only as an addition. */
export const forMore = (words: string): Change['wish'] => ({ words, places: [], isNew: true })

/** What its writer has left out belongs to the other document. */
const asWhole = (words: string): Change['wish'] => ({ words, isAll: true, isWhole: true, isOther: true })

interface Wanted extends Omit<Change, 'file'> {
  /** Says what isn't clear about the version. */
  asked?: Asked | undefined
  /** What is changed, where that isn't the document as it is now. */
  file?: string
  /** Its text stands in the chat, and whoever goes on after a stop gets it from there. */
  isAnswered?: true
  /** Whether the outcome is what the document is to become. */
  isMeant?(changed: ChangedCopy): boolean | Promise<boolean>
}

/**
 * Brings a new version's changes into a document. Where both can't be compared, or nobody waits any longer, the new text
 * lies beside it. Nothing where the outcome isn't meant.
 */
export async function changeDocument(
  place: Workplace,
  step: LiveStep,
  path: string,
  { isMeant = ({ changes }) => changes > 0, asked, isAnswered, ...change }: Wanted,
): Promise<StepNote[] | undefined> {
  try {
    await using first = await changedCopy(path, change, limitsFor(step))
    if (!(await isMeant(first))) return undefined
    const meant = { ...change, isDraft: await isDraft(place, path) }
    await using clear = asked ? await clearCopy(asideOf(asked), path, meant, first, limitsFor(step)) : null
    const changed = clear ?? first
    const sizeBefore = (await statOf(path))?.size
    // A version that was written over it has lost what is kept, or all of it where nothing is worked in.
    const isKept = changed.kept.length > 0 || clear?.changes === 0
    const isLacking = change.file !== undefined && change.file !== path && isKept
    const isDue = changed.changes > 0 || isLacking || !existsSync(path)
    const at = isDue ? await putInPlace(place, path, changed.file) : path
    const done = { ...changed, isWhole: clear?.isWhole === true }
    return [...doneNotes(path, at, done, sizeBefore), ...(await openNotes(at, changed))]
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    if (NO_ROOM.includes(code)) throw error
    place.context.log(`[run] 未能改动 ${path}：${error}`)
    const otherwise = code === WORKER_TIMEOUT ? 'too-long' : 'unreadable'
    const why = step.abortController?.signal.aborted ? 'stopped' : otherwise
    if (isAnswered && why === 'stopped') return []
    return [{ kind: 'not-changed', path, at: await keepText(place, path, change), why }]
  }
}

/** An earlier step's text, which the platform has made a document of and nobody has touched since. */
async function isDraft({ task }: Workplace, path: string): Promise<boolean> {
  const state = await versionAt(path)
  return task.steps.some(step => notesOf(step, 'document-made').some(made => made.state === state))
}

/** Then the new text can't be kept either. */
const NO_ROOM = ['ENOSPC', 'EDQUOT', 'EROFS']

const doneNotes = (
  path: string,
  at: string,
  { changes, isWhole }: Outcome & { isWhole: boolean },
  sizeBefore = 0,
): StepNote[] => {
  if (changes === 0) return []
  return [
    at === path
      ? { kind: 'worked-in', path, sizeBefore, ...(isWhole && { isWhole }) }
      : { kind: 'worked-in-beside', path, at },
  ]
}

/** What a model has quoted twice, or has written as it stands, is there. */
async function openNotes(path: string, { unplaced, kept }: Pick<Outcome, 'unplaced' | 'kept'>): Promise<StepNote[]> {
  const said = (text: string) => text.normalize('NFKC').replace(/[^\p{L}\p{N}]+/gu, '')
  const text = unplaced.length > 0 ? said(await textOf(path)) : ''
  const missing = unplaced.filter(each => !text.includes(said(each)))
  return [
    ...(missing.length > 0 ? [{ kind: 'not-worked-in' as const, path, texts: missing }] : []),
    ...(kept.length > 0 ? [{ kind: 'stayed' as const, path, texts: kept }] : []),
  ]
}

/** A copy of a document with the new text in it, which needs nothing that its writer has left out. That one stays as it is. */
export async function copyOfForm(
  place: Workplace,
  step: LiveStep,
  path: string,
  { form, isMeant = () => true, ...change }: Pick<Wanted, 'version' | 'isMeant' | 'isAnswered'> & { form: string },
): Promise<StepNote[] | undefined> {
  const notes = await changeDocument(place, step, path, { ...change, file: form, wish: asWhole(place.wish), isMeant })
  if (!notes || !existsSync(path)) return notes
  await noteTemplate(place.task, path, form)
  return [{ kind: 'made-new', path, from: form }, ...notes.filter(({ kind }) => kind !== 'worked-in')]
}

/** The same for a text of several letters, each on a page of its own: as many copies in one file. */
export async function copiesOfForm(
  place: Workplace,
  step: LiveStep,
  path: string,
  { form, texts }: { form: string; texts: readonly string[] },
): Promise<StepNote[]> {
  const copies: ChangedCopy[] = []
  try {
    for (const text of texts) {
      copies.push(await changedCopy(form, { version: { text }, wish: asWhole(place.wish) }, limitsFor(step)))
    }
    const files = copies.map(({ file }) => file)
    await joinWordFiles(files, path)
  } finally {
    await Promise.all(copies.map(copy => copy[Symbol.asyncDispose]()))
  }
  await noteTemplate(place.task, path, form)
  const unplaced = copies.flatMap(copy => copy.unplaced)
  return [{ kind: 'made-new', path, from: form }, ...(await openNotes(path, { unplaced, kept: [] }))]
}

async function keepText({ outDir }: Workplace, path: string, { version }: Wanted): Promise<string> {
  if ('file' in version && typeof version.file === 'string') return version.file
  const name = basename(path, extname(path)) + bilingual('（新内容）', ' (new text)')
  await mkdir(outDir, { recursive: true })
  const at = await freeFilePath(join(outDir, `${name}${isDocx(path) ? '.md' : extname(path)}`))
  await writeFile(at, 'text' in version ? version.text : version.file)
  return at
}

/**
 * Before a step: what somebody has saved in a document whose newer version is another file, as in one that was open in
 * Word, gets into that version too.
 */
export async function joinLaterChanges(place: Workplace, step: LiveStep): Promise<StepNote[]> {
  const notes: StepNote[] = []
  for (const made of place.task.madeFrom ?? []) {
    const { path, from } = made
    const state = made.isVersion ? await versionAt(from) : ''
    if (state === '' || state === made.state || (await versionAt(path)) === '') continue
    const text = await bodyOf(from).catch(() => undefined)
    if (text !== made.text || text === undefined) {
      const version = isDocx(from) ? { file: from } : { text: text ?? '' }
      const wish = { words: '', before: made.text ?? '' }
      const found =
        made.text && text && isChangeable(from) ? await changeDocument(place, step, path, { version, wish }) : []
      const isJoined = found?.some(({ kind }) => kind === 'worked-in' || kind === 'worked-in-beside')
      notes.push({ kind: isJoined ? 'joined' : 'not-joined', path, from })
      notes.push(...(found ?? []).filter(({ kind }) => kind !== 'worked-in' && kind !== 'not-changed'))
    }
    Object.assign(made, { state, text })
  }
  return notes
}
