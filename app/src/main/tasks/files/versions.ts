/**
 * Which file holds a document's newest text. A step can't always change the file that it was given: one outside the task's
 * folder is saved there under its own name, and beside one that somebody has open lies its changed copy. From then on all
 * steps and rounds work on that. An old attachment that is sent along again is no news.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { Attachment, MadeFrom, StepNote } from '../../../shared/tasks'
import { versionAt } from '../../../system/file-version'
import { statOf } from '../../../system/lenient-files'
import { isBelow, nameKey, pathKey, samePath } from '../../../system/paths'
import { isMadeOf, textOf } from '../../documents/compared-versions'
import { isChangeable, isDocx } from '../../documents/file-kinds'
import { readDocxText } from '../../documents/word-text'
import type { LiveStep, LiveTask } from '../records'
import { notesOf } from '../step-notes'

type Known = Pick<LiveTask, 'madeFrom'>

const MOST_COMPARED = 8

/** Of a longer text nobody's later changes are joined, and both files are named. */
const LONGEST_KEPT = 500_000

/** As a changed document is compared with it. Fails where the file can't be read. */
export const bodyOf = (path: string): Promise<string> => (isDocx(path) ? readDocxText : textOf)(path)

/** The file that has taken a document's place. */
export function newestOf({ madeFrom = [] }: Known, path: string): string {
  const next = madeFrom.findLast(made => made.isVersion && samePath(made.from, path) && existsSync(made.path))
  return next ? newestOf({ madeFrom: madeFrom.filter(made => !samePath(made.from, path)) }, next.path) : path
}

/** What a document was made of at first. */
export function originOf({ madeFrom = [] }: Known, path: string): string {
  const made = madeFrom.find(each => samePath(each.path, path))
  return made ? originOf({ madeFrom: madeFrom.filter(each => !samePath(each.path, path)) }, made.from) : path
}

/** What was made last of a document or after its form: that is what a task goes on with. */
export function lastMadeOf(task: Known, path: string): string {
  const origin = originOf(task, path)
  const isOfIt = (made: MadeFrom) => samePath(originOf(task, made.path), origin) && existsSync(made.path)
  return task.madeFrom?.findLast(isOfIt)?.path ?? path
}

/** For models that are shown the older text too. */
export function remarkOn(task: Known, path: string): string {
  const made = task.madeFrom?.findLast(each => !each.isVersion && samePath(each.from, path) && existsSync(each.path))
  return made ? `（此前已按这个文件做出《${basename(made.path)}》，接着修改的通常是那一份）\n` : ''
}

/** Each attachment as it is now, and only once. */
export function newestAttachments(task: Pick<LiveTask, 'madeFrom' | 'attachments'>): Attachment[] {
  const newest = task.attachments.map(file => {
    const path = newestOf(task, file.path)
    return samePath(path, file.path) ? file : { ...file, name: basename(path), path }
  })
  return [...new Map(newest.map(file => [pathKey(file.path), file])).values()]
}

export async function noteVersion(task: Known, path: string, from: string): Promise<void> {
  if (samePath(path, from)) return
  const text = isChangeable(from) ? await bodyOf(from).catch(() => '') : ''
  const made: MadeFrom = { path, from, state: await versionAt(from), isVersion: true }
  if (text.length <= LONGEST_KEPT) made.text = text
  // It may have been the older one itself, before its user attached another.
  const others = (task.madeFrom ?? []).filter(each => !samePath(each.from, from) && !samePath(each.from, path))
  task.madeFrom = [...others, made]
}

/** A new document after the form of another one. Both are in use. */
export async function noteTemplate(task: Known, path: string, from: string): Promise<void> {
  task.madeFrom = [...(task.madeFrom ?? []), { path, from, state: await versionAt(from) }]
}

/**
 * Scripts make new files of the documents that a step was given. Under its name such a file has taken a document's place;
 * under another one both are in use.
 */
export async function findMade(task: LiveTask, made: readonly string[]): Promise<void> {
  const known = task.madeFrom ?? []
  const given = [...task.attachments, ...known].map(({ path }) => newestOf(task, path))
  const isNew = (path: string) => ![...given, ...known.map(({ from }) => from)].some(each => samePath(each, path))
  for (const path of made.filter(isNew).slice(0, MOST_COMPARED)) {
    const alike = given.filter(from => extname(from).toLowerCase() === extname(path).toLowerCase())
    const namesake = alike.find(from => isNamesake(from, path))
    for (const from of namesake ? [namesake] : alike) {
      if (!(await isVersion(path, from))) continue
      await (namesake ? noteVersion : noteTemplate)(task, path, from)
      break
    }
  }
}

/**
 * Where what was changed of the user's own files, or made of them, lies in the task's folder, and these are as they were.
 * Each is told once.
 */
export async function oldOriginals(task: LiveTask, { startedAt }: Pick<LiveStep, 'startedAt'>): Promise<StepNote[]> {
  const told = task.steps.flatMap(step => [
    ...notesOf(step, 'own-is-old', 'made-new').map(({ path }) => path),
    ...notesOf(step, 'worked-in-beside').map(({ at }) => at),
  ])
  const notes: StepNote[] = []
  for (const { path, from } of task.madeFrom ?? []) {
    const isOwn = !isBelow(task.projectDir, from) && isBelow(task.projectDir, path)
    if (!isOwn || told.some(each => samePath(each, path))) continue
    const [made, own] = await Promise.all([path, from].map(statOf))
    if (!made || !own || own.mtimeMs >= startedAt) continue
    // A mere copy has nothing new.
    if (made.size !== own.size || !(await readFile(path)).equals(await readFile(from)))
      notes.push({ kind: 'own-is-old', path, from })
  }
  return notes
}

const isVersion = async (path: string, other: string): Promise<boolean> => {
  try {
    return await isMadeOf(await textOf(path), await textOf(other))
  } catch {
    return false
  }
}

/**
 * What comes along with a later round is new, or a document as it once was. A new one takes the place of another only under
 * its name: two contracts after one form are two documents.
 */
export async function takeAttachments(task: LiveTask, earlier: readonly string[]): Promise<void> {
  const added = task.attachments.filter(({ round }) => round === task.round && round > 1)
  const known = [...task.attachments.filter(file => !added.includes(file)).map(({ path }) => path), ...earlier]
  const before = await textsBefore(task)
  for (const { path } of added.filter(file => isChangeable(file.path))) {
    const text = await bodyOf(path).catch(() => '')
    const old = before.find(each => text !== '' && each.text === text)
    const namesake = known.find(other => isNamesake(other, path))
    if (old) await noteVersion(task, newestOf(task, old.path), path)
    else if (namesake) await noteVersion(task, path, newestOf(task, namesake))
  }
}

const isNamesake = (one: string, other: string): boolean =>
  !samePath(one, other) && nameKey(basename(one)) === nameKey(basename(other))

/** What stood in the task's documents before it changed them, and which ones these were. */
async function textsBefore(task: LiveTask): Promise<{ path: string; text: string }[]> {
  const copies = task.steps.flatMap(step => notesOf(step, 'originals', 'edited').flatMap(({ paths }) => paths))
  // Of several copies of one file, the later ones bear numbers.
  const nameOf = (path: string) => nameKey(basename(path).replace(/_\d+(?=\.\w+$)/, ''))
  const isOf = (copy: string) => (path: string) => nameOf(path) === nameOf(copy)
  const texts = await Promise.all(
    copies.filter(isChangeable).map(async copy => {
      const path = task.attachments.map(file => file.path).find(isOf(copy))
      return path ? [{ path, text: await bodyOf(copy).catch(() => '') }] : []
    }),
  )
  return [...(task.madeFrom ?? []).map(({ from, text = '' }) => ({ path: from, text })), ...texts.flat()]
}
