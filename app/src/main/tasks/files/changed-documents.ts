/**
 * What a step has written for documents becomes changes of these: a part that it has saved over a whole one, and what it
 * has handed in or answered (`answered-changes.ts`). This is judged after the step's last answer: long texts are written
 * piece by piece, and the first call has only the beginning.
 *
 * Scripts edit a document in its place, and nothing of theirs is touched here.
 */
import { existsSync } from 'node:fs'
import { copyFile, readFile, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { decodeText } from '../../../system/encodings'
import { isSameVersion } from '../../../system/file-version'
import { isBelow, pathKey, samePath } from '../../../system/paths'
import type { ChangedCopy } from '../../documents/changed-document'
import { changesPath } from '../../documents/draft-path'
import { isChangeable, isDocx, isWorkbook } from '../../documents/file-kinds'
import { isUntouched } from '../../documents/word-writer/untouched'
import type { KeptFile, LiveStep } from '../records'
import type { Round } from '../round'
import { answerOf } from '../step-notes'
import { type AnsweredWork, KNOWN, workInAnswer } from './answered-changes'
import { fileClaimsIn } from './claimed-files'
import { isResultFile } from './earlier-files'
import { changeableFiles } from './known-documents'
import { changeDocument, copyOfForm, type Workplace } from './placing'
import { refusedSavesNotes } from './refused-saves'
import { snapshotDir } from './round-artifacts'
import { cutSaves } from './unfinished-files'
import { bodyOf, newestAttachments, newestOf, noteVersion } from './versions'
import { type Asked, askWhatIsMeant, isFileWanted, tellsOfFile } from './what-is-meant'

/**
 * What `save_file` has written in a document's place, however the step has ended. Once for each step: what stays behind
 * would get into a later one. Whoever can still be `asked` says what isn't clear.
 */
export async function workInSaves(place: Workplace, step: LiveStep, asked?: Asked): Promise<StepNote[]> {
  if (step._workedIn || step.isTextOnly) return []
  step._workedIn = []
  // The rest of a text that was cut may never come.
  const cut = await cutSaves(step)
  const saved = new Set((step.savedFiles ?? []).map(path => pathKey(path)).filter(key => !cut.has(key)))
  const notes: StepNote[] = []
  // What a script of the same step has made wasn't there to be kept.
  const isNew = (path: string) => existsSync(changesPath(path)) && !place.kept.copyOf(path)
  const made = (step.savedFiles ?? []).filter(isNew).map(path => ({ path, copy: path }))
  for (const file of [...place.kept.files, ...made]) {
    if (!isChangeable(file.path)) continue
    const written = saved.has(pathKey(file.path)) ? file.path : twinOf(place, file, saved)
    if (!written) continue
    const target = newestOf(place.task, written)
    const found = await changeBySaved({ place, step, asked }, file, written, target)
    if (!found) continue
    step._workedIn.push(written)
    notes.push(...found)
    if (samePath(target, written)) await noteVersion(place.task, newestOf(place.task, written), file.path)
    // What others go on with has the change now.
    else if (samePath(file.path, written)) await copyFile(file.copy, written)
  }
  const isOwn = (path: string) =>
    saved.has(pathKey(path)) && !place.kept.copyOf(path) && !step._workedIn!.includes(path)
  for (const path of step.savedFiles ?? []) {
    if (isDocx(path) && isOwn(path)) notes.push(...(await takeForm(place, step, path)))
    await rm(changesPath(path), { force: true })
  }
  return notes
}

/** A document outside the task's folder is saved there under its own name, because nothing may be saved beside it. */
function twinOf({ outDir, kept }: Workplace, { path }: Pick<KeptFile, 'path'>, saved: ReadonlySet<string>): string {
  const twin = join(outDir, basename(path))
  const isOther = isBelow(outDir, path) || kept.files.some(file => samePath(file.path, twin))
  return !isOther && saved.has(pathKey(twin)) ? twin : ''
}

/** A new Word file that was written after the form of a given one has its looks, too. */
async function takeForm(place: Workplace, step: LiveStep, path: string): Promise<StepNote[]> {
  const { task } = place
  const forms = newestAttachments(task).map(file => file.path)
  if (task.teamId || !forms.some(isDocx) || !existsSync(path) || !(await isUntouched(path))) return []
  const { length } = await bodyOf(path)
  for (const form of forms.filter(isDocx)) {
    const others = (await bodyOf(form).catch(() => '')).length
    if (3 * length < others || length > 3 * others) continue
    const isMeant = ({ known }: ChangedCopy) => known >= KNOWN
    const notes = await copyOfForm(place, step, path, { form, version: { file: path }, isMeant })
    if (notes) return notes
  }
  return []
}

/** Nothing where it is another text, whatever its name. */
async function changeBySaved(
  { place, step, asked }: { place: Workplace; step: LiveStep; asked: Asked | undefined },
  { copy }: Pick<KeptFile, 'copy'>,
  written: string,
  target: string,
): Promise<StepNote[] | undefined> {
  const { wish } = place
  const changes = changesPath(written)
  const isAside = existsSync(changes)
  const base = isAside || target !== written ? target : copy
  const saved = isAside ? decodeText(await readFile(changes)) : await bodyOf(written)
  const before = asked ? await bodyOf(base).catch(() => '') : ''
  const change = { file: base, version: isAside ? { text: saved } : { file: written } }
  let isWhole = false
  const isMeant = async ({ known, changes, unplaced, file }: ChangedCopy) => {
    // Whoever has saved a few lines over a whole document says whether they belong into it.
    const isShort = asked !== undefined && unplaced.length > 0 && 2 * saved.length < before.length
    const isVersion = isAside || known > 0 || isShort || (changes > 0 && unplaced.length === 0)
    isWhole = isVersion && !isAside && !isDocx(written) && (await readFile(file)).equals(await readFile(written))
    return isVersion && !isWhole
  }
  const notes = await changeDocument(place, step, target, { ...change, wish, asked, isMeant })
  return isWhole ? [] : notes
}

/** What a step has handed in or answered for documents becomes changes of these, and its claims are held against the files. */
export async function changedDocuments(work: AnsweredWork): Promise<StepNote[]> {
  const { place, round, step } = work
  const notes = await workInSaves(place, step, work)
  // Models answer the new text also when they could have saved it.
  const isAnswered = step.isTextOnly || !(step.savedFiles?.length || (await hasChangedFiles(round)))
  if (isAnswered && !round.task.teamId) notes.push(...(await workInAnswer(work)))
  notes.push(...(await refusedSavesNotes(step)))
  if (notes.length === 0 && step.isTextOnly && !round.task.teamId) notes.push(...(await workbookNotes(work)))
  return notes.length > 0 ? notes : unchangedNotes(work)
}

/** No text changes a workbook. Whoever wanted that has the new table in the answer alone. */
async function workbookNotes(work: AnsweredWork): Promise<StepNote[]> {
  const rows = work.answer.split('\n').filter(line => line.trimStart().startsWith('|'))
  const [path] = rows.length > 1 ? changeableFiles(work.round, isWorkbook) : []
  if (!path || (await askWhatIsMeant(work, basename(path), work.answer)) === 'neither') return []
  return [{ kind: 'not-changed', path, at: '', why: 'workbook' }]
}

async function hasChangedFiles({ outDir, before, kept }: Round, isMeant = isResultFile): Promise<boolean> {
  const same = await kept.unchanged()
  if (kept.files.some(({ path }) => !same.includes(path))) return true
  return [...(await snapshotDir(outDir))].some(
    ([key, file]) => isMeant(file.path) && !isSameVersion(before.get(key), file),
  )
}

/**
 * "已修改并保存" is held against the files that the step had at hand, and a name that nobody has told it against what it has
 * made. Only when none was changed or made is it untrue.
 */
async function unchangedNotes(work: AnsweredWork): Promise<StepNote[]> {
  const { round, step, told } = work
  const claims = fileClaimsIn(answerOf(step))
  const atHand = changeableFiles(round, isResultFile)
  // A main document is looked at by itself, and teams look at what their members hand in.
  const isOther = step.isTextOnly || round.task.mainFile || round.task.teamId
  const isNewNamed = !isOther && namesNewDocument(answerOf(step), told)
  if (!isNewNamed && !step._lacksFile && (claims.length === 0 || atHand.length === 0)) return []
  const isNamed = (path: string) => claims.some(claim => claim.includes(basename(path)))
  // A script of its own is no result, unless it is what the answer speaks of.
  if (await hasChangedFiles(round, path => isResultFile(path) || isNamed(path))) return []
  const isMissing = step._lacksFile ? isFileWanted : tellsOfFile
  if (claims.length === 0 && !(await isMissing(work, answerOf(step)))) return []
  const named = atHand.filter(isNamed)
  return [{ kind: 'unchanged', paths: named.length > 0 ? named : atHand }]
}

/** Its last signs are enough: nobody can tell where a name begins in "已存为汇总.xlsx". */
const END_OF_NAME = /[^\s/\\]{2}\.(?:docx?|xlsx?|pptx?|pdf|csv)\b/gi

const namesNewDocument = (answer: string, told: string): boolean =>
  (answer.match(END_OF_NAME) ?? []).some(name => !told.includes(name))
