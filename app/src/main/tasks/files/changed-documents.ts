/**
 * A part that a model has saved over a whole document, or answered for it, becomes a change of that part. This is judged
 * after the step's last answer: long texts are written piece by piece, and the first call has only the beginning.
 *
 * Scripts edit a document in its place, and nothing of theirs is touched here.
 */
import { existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { decodeText } from '../../../system/encodings'
import { isSameVersion } from '../../../system/file-version'
import { isBelow, pathKey, samePath } from '../../../system/paths'
import { writeWholeFile } from '../../../system/whole-files'
import { documentIn } from '../../documents/answered-text'
import { changeText, changeWordFileIf } from '../../documents/changed-document'
import { forExcel } from '../../documents/csv-file'
import { changesPath } from '../../documents/draft-path'
import { isChangeable, isCsv, isDocx } from '../../documents/file-kinds'
import { fileClaimsIn } from '../../documents/reports'
import { type Changed, hasAskedPassages, wantsAddition, wantsChange } from '../../documents/revision'
import type { KeptFile, LiveStep } from '../records'
import { type Round, wishOf } from '../round'
import { answerOf } from '../step-notes'
import { earlierFiles, filesToKeep, isResultFile } from './earlier-files'
import { snapshotDir } from './round-artifacts'
import { cutSaves } from './unfinished-files'

type Outcome = Omit<Changed, 'content'>

/** An answer about a document has less of it than a version has. */
const KNOWN = 0.5

/** What a step has written for documents becomes changes of these, and its claims are held against the files. */
export async function changedDocuments(round: Round, step: LiveStep): Promise<StepNote[]> {
  const notes = step.isTextOnly ? [] : await workInSavedVersions(round, step)
  // Models answer the new text also when they could have saved it.
  const isAnswered = step.isTextOnly || !(step.savedFiles?.length || (await hasChangedFiles(round)))
  if (isAnswered) notes.push(...(await workInAnswer(round, step)))
  return [...notes, ...(await unchangedNotes(round, step))]
}

/** What `save_file` has written in a document's place. */
async function workInSavedVersions(round: Round, step: LiveStep): Promise<StepNote[]> {
  // The rest of a text that was cut may never come.
  const cut = await cutSaves(step)
  const saved = new Set((step.savedFiles ?? []).map(path => pathKey(path)).filter(key => !cut.has(key)))
  const notes: StepNote[] = []
  // What a script of the same step has made wasn't there to be kept.
  const isNew = (path: string) => existsSync(changesPath(path)) && !round.kept.copyOf(path)
  const made = (step.savedFiles ?? []).filter(isNew).map(path => ({ path, copy: path }))
  for (const file of [...round.kept.files, ...made]) {
    if (!isChangeable(file.path)) continue
    const written = saved.has(pathKey(file.path)) ? file.path : twinOf(round, file, saved)
    const outcome = written && (await changeBySaved(file, written, wishOf(round)))
    if (outcome) notes.push(...notesOn(written, outcome))
  }
  return notes
}

/** A document outside the task's folder is saved there under its own name, because nothing may be saved beside it. */
function twinOf({ outDir, kept }: Round, { path }: Pick<KeptFile, 'path'>, saved: ReadonlySet<string>): string {
  const twin = join(outDir, basename(path))
  const isOther = isBelow(outDir, path) || kept.files.some(file => samePath(file.path, twin))
  return !isOther && saved.has(pathKey(twin)) ? twin : ''
}

/** Nothing where the text was taken as it is. */
async function changeBySaved(
  { copy }: Pick<KeptFile, 'copy'>,
  written: string,
  wish: string,
): Promise<Outcome | undefined> {
  // With nothing in common it is another text, whatever its name, unless it is what the document is to get.
  const isVersion = ({ known, changes }: Outcome) => known > 0 || (changes > 0 && wantsAddition(wish))
  if (!isDocx(written)) {
    const [old, now] = [decodeText(await readFile(copy)), decodeText(await readFile(written))]
    const { content, ...outcome } = await changeText({ text: old, version: now, wish, isCsv: isCsv(written) })
    if (!isVersion(outcome) || content === now) return undefined
    await writeText(written, content)
    return outcome
  }
  const changes = changesPath(written)
  if (!existsSync(changes)) {
    const outcome = await changeWordFileIf(written, { file: copy, version: { file: written }, wish }, isVersion)
    return isVersion(outcome) ? outcome : undefined
  }
  const text = decodeText(await readFile(changes))
  const outcome = await changeWordFileIf(
    written,
    { file: written, version: { text }, wish },
    ({ changes }) => changes > 0,
  )
  await rm(changes, { force: true })
  return outcome
}

const writeText = (path: string, text: string): Promise<void> =>
  writeWholeFile(path, isCsv(path) ? forExcel(text) : text)

/** What a model has answered for one of the documents that it was shown. */
async function workInAnswer(round: Round, step: LiveStep): Promise<StepNote[]> {
  const { task, kept } = round
  const answer = answerOf(step)
  const isPairs = hasAskedPassages(answer)
  if (task.teamId || (!isPairs && !wantsChange(wishOf(round)))) return []
  const known = await filesToKeep(round, round.before)
  const unchanged: StepNote[][] = []
  for (const path of changeableFiles(round)) {
    await kept.keep([known.find(file => samePath(file.path, path)) ?? { path, origin: 'earlier' }])
    const outcome = await changeByAnswer(path, answer, wishOf(round), isPairs)
    if (!outcome) continue
    const notes = notesOn(path, outcome)
    if (outcome.changes > 0) return notes
    unchanged.push(notes)
  }
  // What was written for a document and fits nowhere is told all the same.
  return unchanged.find(notes => notes.length > 0) ?? []
}

/** Those that a step without tools can change by its answer. */
export function changeableFiles({ task, before }: Pick<Round, 'task' | 'before'>, isMeant = isChangeable): string[] {
  const { mainFile, attachments } = task
  const paths = [mainFile?.path ?? '', ...attachments.map(({ path }) => path), ...earlierFiles(task, before)]
  const files = paths.filter(path => path && isMeant(path) && existsSync(path))
  return files.filter((path, index) => files.findIndex(other => samePath(other, path)) === index)
}

async function changeByAnswer(
  path: string,
  answer: string,
  wish: string,
  isPairs: boolean,
): Promise<Outcome | undefined> {
  const isMeant = ({ known }: Outcome) => isPairs || known >= KNOWN
  const hasChanged = (outcome: Outcome) => isMeant(outcome) && outcome.changes > 0
  const told = (outcome: Outcome) => (isMeant(outcome) ? outcome : withoutPlace(answer, outcome, wish))
  if (isDocx(path)) {
    const outcome = await changeWordFileIf(path, { file: path, version: { text: answer }, wish }, hasChanged)
    return told(outcome)
  }
  const text = decodeText(await readFile(path))
  const { content, ...outcome } = await changeText({ text, version: answer, wish, isCsv: isCsv(path) })
  if (hasChanged(outcome)) await writeText(path, content)
  return told(outcome)
}

/**
 * New text has as little in common with a document as talk about it. So it doesn't get in, but who has asked for it reads
 * that. A question back to the user is no text.
 */
function withoutPlace(answer: string, { changes, unplaced, known }: Outcome, wish: string): Outcome | undefined {
  const text = documentIn(answer).trim()
  if (!wantsAddition(wish) || changes + unplaced.length === 0 || /[?？]$/.test(text)) return undefined
  return { changes: 0, unplaced: text.split(/\n\s*/), kept: [], known }
}

function notesOn(path: string, { changes, unplaced, kept }: Outcome): StepNote[] {
  return [
    ...(changes > 0 ? [{ kind: 'worked-in' as const, path }] : []),
    ...(unplaced.length > 0 ? [{ kind: 'not-worked-in' as const, path, texts: unplaced }] : []),
    ...(kept.length > 0 ? [{ kind: 'stayed' as const, path, texts: kept }] : []),
  ]
}

async function hasChangedFiles({ outDir, before, kept }: Round, isMeant = isResultFile): Promise<boolean> {
  const same = await kept.unchanged()
  if (kept.files.some(({ path }) => !same.includes(path))) return true
  return [...(await snapshotDir(outDir))].some(
    ([key, file]) => isMeant(file.path) && !isSameVersion(before.get(key), file),
  )
}

/** "已修改并保存" is held against the files that the step had at hand. Only when none was changed or made is it untrue. */
async function unchangedNotes(round: Round, step: LiveStep): Promise<StepNote[]> {
  const claims = fileClaimsIn(answerOf(step))
  const atHand = changeableFiles(round, isResultFile)
  if (claims.length === 0 || atHand.length === 0) return []
  const isNamed = (path: string) => claims.some(claim => claim.includes(basename(path)))
  // A script of its own is no result, unless it is what the answer speaks of.
  if (await hasChangedFiles(round, path => isResultFile(path) || isNamed(path))) return []
  const named = atHand.filter(isNamed)
  return [{ kind: 'unchanged', paths: named.length > 0 ? named : atHand }]
}
