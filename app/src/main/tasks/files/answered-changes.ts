/**
 * What a model without tools writes for documents. It was told to set marks around that, which name the file: an existing
 * one is changed by the pairs of passages that it was asked for, and a new name makes a new document, after the form of the
 * one that the text belongs to.
 *
 * Some models never set marks, and others set them around whatever they say. So where something else than pairs would
 * change a document, its model is asked for one word: whether that is meant for this file, for a new one, or for neither.
 * No words of the request decide it.
 */
import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { type HandedIn, NAME_HERE, withoutMarks } from '../../../shared/handed-in'
import { beginsNewPage, pagesIn } from '../../../shared/new-page'
import type { StepNote } from '../../../shared/tasks'
import { versionAt } from '../../../system/file-version'
import { freeFilePath } from '../../../system/free-names'
import { samePath } from '../../../system/paths'
import { bilingual } from '../../../system/user-language'
import { cutWhole } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { documentIn } from '../../documents/answered-text'
import { changeText, type Outcome } from '../../documents/changed-document'
import { csvText, isForExcel } from '../../documents/csv-file'
import { isChangeable, isCsv, isDocx } from '../../documents/file-kinds'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import {
  CHANGES_HERE,
  type Passage,
  passageAsked,
  passagesIn,
  TEXT_HERE,
  withoutTalkBehind,
} from '../../documents/revision'
import type { Round } from '../round'
import { setAnswer } from '../step-notes'
import { isMereClaim } from './claimed-files'
import { filesToKeep } from './earlier-files'
import {
  documentNamed,
  holdsPassage,
  isSpokenOf,
  type KnownDocument,
  knownDocuments,
  withoutName,
} from './known-documents'
import { changeDocument, copiesOfForm, copyOfForm, forMore, limitsFor, type Workplace } from './placing'
import { asksForFile, wantsFile } from './wanted-files'
import { type Asked, asideOf, askWhatIsMeant, changesMeant, hasFormOf, type Meant, textMeant } from './what-is-meant'

export interface AnsweredWork extends Asked {
  place: Workplace
  round: Round
  /** What the model has written, with its marks. */
  answer: string
  /** All that it has been told, by its tools too. */
  told: string
  /** What it has read; nothing where it had tools to look for itself. */
  documents?: readonly KnownDocument[] | undefined
}

type Work = Pick<AnsweredWork, 'place' | 'step'>

/** In characters. */
const PIECE = 3

/** So much of a version, or of what was written after a document's form, stands there. An answer about it has less. */
export const KNOWN = 0.5

export async function workInAnswer(work: AnsweredWork): Promise<StepNote[]> {
  const documents = work.documents ?? (await knownDocuments(work.round))
  const { handedIn = [] } = work.step
  const notes: StepNote[] = []
  for (const { file, text } of byFile(documents, handedIn)) {
    if (file === '') notes.push(...(await workInUnnamed({ ...work, answer: text }, documents)))
    else if (typeof file === 'string') notes.push(...(await makeNew(work, documents, file, text)))
    else if (passagesIn(text).length > 0) notes.push(...(await change(work, file, text)))
    // A model that doesn't say has set the marks all the same.
    else {
      const meant = (await askWhatIsMeant(work, file.name, text)) ?? 'change'
      notes.push(...(await workInAs(meant, work, file, text)))
    }
  }
  if (handedIn.length > 0) return notes
  return documents.length > 0 ? workInUnmarked(work, documents) : makeWanted(work)
}

/** Whoever wants the answer as a file may get it without marks. */
async function makeWanted(work: AnsweredWork): Promise<StepNote[]> {
  const { step, round, answer } = work
  const isLast = step.position === round.plans.length - 1
  const text = step.isTextOnly && isLast && wantsFile(round) ? await textMeant(work, answer) : ''
  return text ? makeNew(work, [], '', text) : []
}

/** By the document or the new name that they are for. What only repeats the prompt's example is for none. */
function byFile(documents: readonly KnownDocument[], handedIn: readonly HandedIn[]) {
  const texts = handedIn.filter(({ text }) => text !== '' && text !== CHANGES_HERE && text !== TEXT_HERE)
  const groups = Map.groupBy(texts, ({ file }) => documentNamed(documents, file) ?? file)
  return Array.from(groups, ([file, found]) => ({ file, text: lastMeant(found.map(({ text }) => text)) }))
}

/** Whoever thinks aloud writes a draft first: of two texts, or two texts' changes of one passage, the last is meant. */
function lastMeant(texts: readonly string[]): string {
  const last = texts.at(-1)!
  if (texts.length === 1 || passagesIn(last).length === 0) return last
  const all = texts.map(text => passagesIn(text))
  const isOutdated = ({ old, now, isMore }: Passage, at: number) =>
    all.slice(at + 1).some(later => later.some(other => other.old === old && (!isMore || other.now === now)))
  return all.flatMap((passages, at) => passages.filter(each => !isOutdated(each, at)).map(passageAsked)).join('\n')
}

async function change(work: AnsweredWork, document: KnownDocument, text: string): Promise<StepNote[]> {
  const { place, step } = work
  const { path, state, text: before } = document
  const trial = await trialOf(work, document, text)
  // A text as long as the document may be its translation, which its author is asked about.
  const isNew = isNewText(trial) && linesIn(text) < linesIn(before)
  // What somebody has saved meanwhile stays.
  const wish = (await versionAt(path)) === state ? place.wish : { words: place.wish, before }
  await keep(work, path)
  const notes = await changeDocument(place, step, path, {
    version: { text },
    wish: isNew ? forMore(place.wish) : wish,
    asked: work,
    isAnswered: true,
    isMeant: () => true,
  })
  // Its author may have asked for what no text can change.
  return notes?.length || isStopped(step) ? (notes ?? []) : [{ kind: 'unchanged', paths: [path] }]
}

async function keep({ place, round }: AnsweredWork, path: string): Promise<void> {
  const known = await filesToKeep(round, round.before)
  await place.kept.keep([known.find(file => samePath(file.path, path)) ?? { path, origin: 'earlier' }])
}

/** A copy of the document whose text it is, with what is new in it. That one stays as it is. */
async function makeNew(
  work: AnsweredWork,
  documents: readonly KnownDocument[],
  name: string,
  text: string,
): Promise<StepNote[]> {
  const { place, step } = work
  const letters = lettersIn(text)
  const formOfEach = letters.length > 1 ? await formFor(work, documents, letters) : undefined
  const form = formOfEach ?? (await formFor(work, documents, [text]))
  if (isStopped(step)) return []
  const own = documentIn(text).trim()
  // A workbook is more than a text can be, but Excel opens this.
  const ending = form ? extname(form.path) : isForExcel(name, place.wish, own) ? '.csv' : '.docx'
  // A reply to a letter has a title of its own.
  const like = form ?? (own.startsWith('#') ? undefined : documents[0])
  const path = await freeFilePath(join(place.outDir, nameFor(name, ending, own, like)))
  await mkdir(place.outDir, { recursive: true })
  if (!form || extname(form.path).toLowerCase() !== extname(path).toLowerCase()) {
    await writeWholeFile(path, isDocx(path) ? await renderDocxFromMd(own) : isCsv(path) ? csvText(own) : `${own}\n`)
    return [{ kind: 'made-new', path, from: '' }]
  }
  if (formOfEach && isDocx(path)) return copiesOfForm(place, step, path, { form: form.path, texts: letters })
  return (await copyOfForm(place, step, path, { form: form.path, version: { text }, isAnswered: true })) ?? []
}

/** Without what differs between two of a kind: numbers, dates and marks. */
const titleOf = (text: string): string =>
  text
    .trimStart()
    .split('\n', 1)[0]!
    .replace(/<[^<>]*>|[^\p{L}]|[一二三四五六七八九十]/gu, '')

/** On pages of their own. Of the first there may be only what differs from the document, and the others are added to that. */
function lettersIn(text: string): string[] {
  const passages = passagesIn(text)
  const added = passages.at(-1)
  if (!added) return pagesIn(text)
  const isOnNewPage = added.isMore && beginsNewPage(added.now.split('\n', 1)[0]!)
  return isOnNewPage ? [passages.slice(0, -1).map(passageAsked).join('\n'), ...pagesIn(added.now)] : [text]
}

/** The document after which all of them were written. */
async function formFor(
  work: AnsweredWork,
  documents: readonly KnownDocument[],
  [text = '', ...others]: readonly string[],
) {
  const [best] = await likely(work, documents, text)
  if (!best || !isFormOf(best, text)) return undefined
  const { document } = best
  const isPlain = passagesIn(text).length > 0 || titleOf(text) === titleOf(document.text)
  if (!isPlain && !(await hasFormOf(work, document.name, text))) return undefined
  const trials = await Promise.all(others.map(async other => isFormOf(await trialOf(work, document, other), other)))
  return trials.every(Boolean) ? document : undefined
}

/** Nobody has answered then what is meant, and whoever goes on has the answer in the chat. */
const isStopped = ({ abortController }: Work['step']): boolean => abortController?.signal.aborted === true

/** In characters. */
const LONGEST_TITLE = 40

function nameFor(name: string, ending: string, text: string, like?: KnownDocument): string {
  const inWords = (words: string) => words.replace(/[:*?"<>|]/g, '_').trim()
  // A model may repeat the example.
  const said = name === NAME_HERE ? '' : inWords(basename(name.replace(/[《》"“”*`]/g, '').replaceAll('\\', '/')))
  const title = text.split('\n', 1)[0]!.replace(/[#*\\/]+/g, ' ')
  const stem = like
    ? basename(like.path, extname(like.path)) + bilingual('（新）', ' (new)')
    : inWords(cutWhole(title.trim(), LONGEST_TITLE))
  return isChangeable(said) ? said : (said.replace(/\.\w{1,5}$/, '') || stem) + ending
}

interface Trial extends Pick<Outcome, 'changes' | 'unplaced' | 'known' | 'kept'> {
  document: KnownDocument
  /** How many pieces of what was said stand in its text or its name. */
  common: number
  /** How many of the quoted passages stand there word for word: a form with blanks is another text than a filled one. */
  quoted: number
}

const NOTHING = { changes: 0, unplaced: [], known: 0, kept: [] }

/** What a text would change in a document, held against what its model has read of it. */
async function trialOf({ place, step }: Work, document: KnownDocument, version: string): Promise<Trial> {
  const { path, text } = document
  const change = { text, version, wish: place.wish, isCsv: isCsv(path) }
  const found = await changeText(change, limitsFor(step)).catch(() => NOTHING)
  const quoted = passagesIn(version).filter(({ old }) => text.includes(old)).length
  return { ...found, document, quoted, common: commonWith(document, place.wish + version) }
}

function commonWith({ name, text }: KnownDocument, said: string): number {
  const piecesOf = (words: string) => new Set(Array.from(words, (_sign, at) => words.slice(at, at + PIECE)))
  const known = piecesOf(name + text)
  return [...piecesOf(said)].filter(piece => known.has(piece)).length
}

const linesIn = (text: string): number => text.split('\n').filter(line => line.trim()).length

/** Nothing of it stands there yet. */
const isNewText = ({ changes, unplaced, quoted }: Trial): boolean =>
  changes === 0 && unplaced.length > 0 && quoted === 0

/** Documents that the text is a version of, or whose passages it quotes: the best first. */
async function likely(work: Work, documents: readonly KnownDocument[], text: string): Promise<Trial[]> {
  const isPairs = passagesIn(text).length > 0
  const trials = await Promise.all(documents.map(document => trialOf(work, document, text)))
  // It may hold versions of others, too.
  const isVersion = ({ document, changes, known, kept }: Trial) =>
    changes + kept.length > 0 && (known >= KNOWN || known * text.length >= KNOWN * document.text.length)
  const isPair = ({ changes, unplaced }: Trial) => isPairs && changes + unplaced.length > 0
  return trials
    .filter(trial => isPair(trial) || isVersion(trial))
    .sort(
      (one, other) =>
        other.quoted - one.quoted || one.unplaced.length - other.unplaced.length || other.common - one.common,
    )
}

/** An invitation to a meeting may repeat half its lines from the last minutes, and yet has little of these. */
const isFormOf = ({ document, known }: Trial, text: string): boolean =>
  passagesIn(text).length > 0 || known === 1 || known * text.length >= KNOWN * document.text.length

async function workInUnmarked(work: AnsweredWork, documents: readonly KnownDocument[]): Promise<StepNote[]> {
  const { answer, round } = work
  const { mainFile } = round.task
  // The main document is still to be made of it.
  if (isMereClaim(answer) || (mainFile && !existsSync(mainFile.path))) return []
  const [best] = await likely(work, documents, answer)
  const document = best?.document ?? (await documentToAddTo(work, documents))
  return document ? workInLikely(work, documents, document) : []
}

/** Marks that name no file, though there are several. */
async function workInUnnamed(work: AnsweredWork, documents: readonly KnownDocument[]): Promise<StepNote[]> {
  const [best] = await likely(work, documents, work.answer)
  return best ? workInLikely(work, documents, best.document) : makeNew(work, documents, '', work.answer)
}

async function workInLikely(work: AnsweredWork, documents: readonly KnownDocument[], document: KnownDocument) {
  const { step, answer } = work
  const meant = await askWhatIsMeant(work, document.name, answer)
  // A letter may quote two versions of a clause in this form.
  if (!step.handedIn?.length) setAnswer(step, meant === 'neither' ? answer : withoutMarks(answer, true))
  if (meant !== 'change' && meant !== 'new') return workInAs(meant, work, document, answer)
  const spokenOf = documents.filter(each => isSpokenOf(each, answer))
  const several = meant === 'change' && spokenOf.length > 1 ? spokenOf : [document]
  // It may only be called changed. What was found wrong may stand before a version, and what was changed behind it.
  const isTalk = async (said: string) => (await askWhatIsMeant(work, document.name, said)) === 'neither'
  if (passagesIn(answer).length > 0) {
    const text = await withoutTalkBehind(answer, isTalk)
    return several.length > 1 ? changeSeveral(work, several, text) : workInAs(meant, work, document, text)
  }
  if (several.length > 1) return changeSeveral(work, several, withoutMarks(answer))
  const text = await textMeant(work, withoutMarks(answer))
  return workInAs(text ? meant : undefined, work, document, text)
}

/** One answer may hold the new text of two contracts. Only its author knows what of it is for which. */
async function changeSeveral(
  work: AnsweredWork,
  documents: readonly KnownDocument[],
  answer: string,
): Promise<StepNote[]> {
  // Each contract's pairs may stand below its name.
  const isName = (line: string) => line.trim() !== '' && documents.some(document => withoutName(document, line) === '')
  const passages = passagesIn(
    answer
      .split('\n')
      .filter(line => !isName(line))
      .join('\n'),
  )
  const places = passages.map(({ old }) => documents.filter(document => holdsPassage(document, old)))
  const isPlain = passages.length > 0 && places.every(found => found.length < 2)
  const notes: StepNote[] = []
  for (const document of documents) {
    // What stands in none of them is told with the first.
    const own = passages.filter((_, index) => (places[index]![0] ?? documents[0]) === document)
    const text = isPlain
      ? own.map(passageAsked).join('\n')
      : ((await changesMeant(asideOf(work), document.name, document.text, answer)) ?? '')
    if (passagesIn(text).length > 0) notes.push(...(await change(work, document, text)))
  }
  return notes.length > 0 ? notes : [{ kind: 'undecided', paths: documents.map(({ path }) => path) }]
}

/** Somebody may want more in a document, and get that alone, however long, or another file made of it. */
async function documentToAddTo(work: AnsweredWork, documents: readonly KnownDocument[]) {
  const { place, answer } = work
  const commonIn = (document: KnownDocument) => commonWith(document, place.wish + answer)
  const [document] = documents.toSorted((one, other) => commonIn(other) - commonIn(one))
  const isAsking = [place.wish, answer].some(text => /[?？]\s*$/.test(text))
  if (!document || isAsking) return undefined
  if (asksForFile(place.wish)) return document
  const { changes, unplaced } = await trialOf(work, document, answer)
  return changes + unplaced.length > 0 ? document : undefined
}

async function workInAs(meant: Meant | undefined, work: AnsweredWork, document: KnownDocument, text: string) {
  if (meant === 'change') return change(work, document, text)
  if (meant === 'new') return makeNew(work, [document], '', text)
  return meant === 'neither' ? [] : [{ kind: 'undecided' as const, paths: [document.path] }]
}
