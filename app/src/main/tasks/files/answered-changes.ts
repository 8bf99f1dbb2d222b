/**
 * What a model without tools writes for documents. It was told to set marks around that, which name the file: an existing
 * one is changed, and a new name makes a new document, after the form of the one that the text belongs to.
 *
 * Some models never set marks. Where such an answer would change a document, its model is asked for one word: whether it is
 * meant for that file, for a new one, or for neither. No words of the request decide it.
 */
import { mkdir } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type { ModelConfig } from '../../../shared/connections/chat-models'
import { type HandedIn, withoutMarks } from '../../../shared/handed-in'
import type { StepNote } from '../../../shared/tasks'
import { answeredChoice, type Choice } from '../../../system/choices'
import { versionAt } from '../../../system/file-version'
import { freeFilePath } from '../../../system/free-names'
import { samePath } from '../../../system/paths'
import { bilingual } from '../../../system/user-language'
import { errorText, truncate } from '../../../system/util'
import { writeWholeFile } from '../../../system/whole-files'
import { askOnce } from '../../connections/llm-once'
import { documentIn } from '../../documents/answered-text'
import { changeText, type Outcome } from '../../documents/changed-document'
import { forExcel } from '../../documents/csv-file'
import { isChangeable, isCsv, isDocx } from '../../documents/file-kinds'
import { renderDocxFromMd } from '../../documents/markdown-to-word'
import { CHANGES_HERE, passageAsked, passagesIn } from '../../documents/revision'
import { addCost, reportedCost } from '../../model-loop/tokens'
import type { RunContext } from '../context'
import type { LiveStep } from '../records'
import type { Round } from '../round'
import { setAnswer } from '../step-notes'
import { filesToKeep } from './earlier-files'
import { documentNamed, type KnownDocument, knownDocuments } from './known-documents'
import { changeDocument, limitsFor, type Workplace } from './placing'
import { noteTemplate } from './versions'

export interface AnsweredWork {
  context: RunContext
  place: Workplace
  round: Round
  step: LiveStep
  connection: ModelConfig | null
  /** What the model has written, with its marks. */
  answer: string
  /** What it has read; nothing where it had tools to look for itself. */
  documents?: readonly KnownDocument[] | undefined
}

type Work = Pick<AnsweredWork, 'place' | 'step'>

/** An answer about a document has less of it than a version has. */
const KNOWN = 0.5

export async function workInAnswer(work: AnsweredWork): Promise<StepNote[]> {
  const documents = work.documents ?? (await knownDocuments(work.round))
  if (documents.length === 0) return []
  const { handedIn = [] } = work.step
  const notes: StepNote[] = []
  for (const { file, text } of byFile(documents, handedIn)) {
    const isNew = typeof file === 'string'
    notes.push(...(await (isNew ? makeNew(work, documents, file, text) : change(work, file, text))))
  }
  return handedIn.length > 0 ? notes : workInUnmarked(work, documents)
}

/** By the document or the new name that they are for. What only repeats the prompt's example is for none. */
function byFile(documents: readonly KnownDocument[], handedIn: readonly HandedIn[]) {
  const texts = handedIn.filter(({ text }) => text !== '' && text !== CHANGES_HERE)
  const groups = Map.groupBy(texts, ({ file }) => documentNamed(documents, file) ?? file)
  return Array.from(groups, ([file, found]) => ({ file, text: lastMeant(found.map(({ text }) => text)) }))
}

/** Whoever thinks aloud writes a draft first: of two texts, or two changes of one passage, the last is meant. */
function lastMeant(texts: readonly string[]): string {
  const last = texts.at(-1)!
  if (passagesIn(last).length === 0) return last
  const passages = texts.flatMap(passagesIn)
  const meant = new Map(passages.map(({ old, now }) => [old, now]))
  if (texts.length === 1 && meant.size === passages.length) return last
  return Array.from(meant, ([old, now]) => passageAsked({ old, now })).join('\n')
}

async function change(
  { place, round, step }: AnsweredWork,
  { path, state, text: before }: KnownDocument,
  text: string,
) {
  // What somebody has saved meanwhile stays.
  const wish = (await versionAt(path)) === state ? place.wish : { words: place.wish, before }
  const known = await filesToKeep(round, round.before)
  await place.kept.keep([known.find(file => samePath(file.path, path)) ?? { path, origin: 'earlier' }])
  return (await changeDocument(place, step, path, { version: { text }, wish, isMeant: () => true })) ?? []
}

/** A copy of the document whose text it is, with what is new in it. That one stays as it is. */
async function makeNew(
  work: Work,
  documents: readonly KnownDocument[],
  name: string,
  text: string,
): Promise<StepNote[]> {
  const { place, step } = work
  const form = await formOf(work, documents, text)
  const path = await freeFilePath(join(place.outDir, nameFor(name, form)))
  await mkdir(place.outDir, { recursive: true })
  if (!form || extname(form.path).toLowerCase() !== extname(path).toLowerCase()) {
    const own = documentIn(text).trim()
    await writeWholeFile(path, isDocx(path) ? await renderDocxFromMd(own) : isCsv(path) ? forExcel(own) : `${own}\n`)
    return [{ kind: 'made-new', path, from: '' }]
  }
  const changed = { file: form.path, version: { text }, wish: place.wish, isMeant: () => true }
  const notes = (await changeDocument(place, step, path, changed)) ?? []
  await noteTemplate(place.task, path, form.path)
  return [{ kind: 'made-new', path, from: form.path }, ...notes.filter(({ kind }) => kind !== 'worked-in')]
}

function nameFor(name: string, form: KnownDocument | undefined): string {
  const ending = form ? extname(form.path) : '.docx'
  const said = basename(name.replace(/[《》"“”*`]/g, '').replaceAll('\\', '/'))
    .replace(/[:*?"<>|]/g, '_')
    .trim()
  const stem = basename(form?.path ?? '', ending) + bilingual('（新）', ' (new)')
  return isChangeable(said) ? said : (said.replace(/\.\w{1,5}$/, '') || stem) + ending
}

interface Trial extends Pick<Outcome, 'changes' | 'unplaced' | 'known' | 'kept'> {
  document: KnownDocument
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
  return { ...found, document, quoted }
}

/** Documents that the text is a version of, or whose passages it quotes: the best first. */
async function likely(work: Work, documents: readonly KnownDocument[], text: string): Promise<Trial[]> {
  const isPairs = passagesIn(text).length > 0
  const trials = await Promise.all(documents.map(document => trialOf(work, document, text)))
  const isVersion = ({ changes, known, kept }: Trial) => changes + kept.length > 0 && known >= KNOWN
  // New text for a document is less than what there is. Whatever is more is a text of its own.
  const isAddition = ({ document, changes, unplaced }: Trial) =>
    changes > 0 && unplaced.length === 0 && text.length < document.text.length
  const isPair = ({ changes, unplaced }: Trial) => isPairs && changes + unplaced.length > 0
  return trials
    .filter(trial => isPair(trial) || isVersion(trial) || isAddition(trial))
    .sort(
      (one, other) =>
        other.quoted - one.quoted || one.unplaced.length - other.unplaced.length || other.known - one.known,
    )
}

const formOf = async (work: Work, documents: readonly KnownDocument[], text: string) =>
  (await likely(work, documents, text))[0]?.document

const MEANT: Choice<'change' | 'new' | 'neither'> = {
  field: 'answer|选择|回答',
  words: {
    change: '修改这个文件|修改|改|改这个文件|应该修改这个文件|应该修改|是|yes',
    new: '另存为一份新文件，原文件不变|另存为一份新文件|应该另存为一份新文件|新文件|另存|另存为新文件',
    neither: '都不是，只是回答用户|都不是|否|no|回答',
  },
}

async function workInUnmarked(work: AnsweredWork, documents: readonly KnownDocument[]): Promise<StepNote[]> {
  const { step, answer } = work
  const [found] = await likely(work, documents, answer)
  if (!found) return []
  const { document } = found
  const meant = await askWhatIsMeant(work, document)
  // A letter may quote two versions of a clause in this form.
  setAnswer(step, meant === 'neither' ? answer : withoutMarks(answer, true))
  if (meant === 'change') return change(work, document, answer)
  if (meant === 'new') return makeNew(work, [document], '', answer)
  return meant === 'neither' ? [] : [{ kind: 'undecided', paths: [document.path] }]
}

const SHOWN = 3000

/** One short question to the same model. Whatever goes wrong with it, the answer is there. */
async function askWhatIsMeant({ context, step, connection, place, answer }: AnsweredWork, { name }: KnownDocument) {
  const offered = Object.entries(MEANT.words).map(([word, meaning]) => `${word}（${meaning.split('|')[0]}）`)
  const question = {
    modelConfig: connection ?? context.deps.models.getActive(),
    dsh: context.deps.dsh,
    system: '你只判断一段回答是不是要写进文件。只回答一个英文词，不要写别的。',
    user:
      `用户的要求：\n${truncate(place.wish, SHOWN)}\n\n对它的回答：\n${truncate(answer, SHOWN)}\n\n` +
      `这段回答里有《${name}》的文字。按用户的要求，应该怎么处理这个文件？只回答下面其中一个词：${offered.join('、')}`,
    signal: step.abortController?.signal,
    timeoutMs: 60_000,
  }
  try {
    const { text, usage } = await askOnce(question)
    if (usage) step.tokens = addCost(step.tokens, reportedCost(usage))
    return answeredChoice(text, MEANT)
  } catch (error) {
    context.log(`[run] 没能确认回答是否要写进文件：${errorText(error)}`)
    return undefined
  }
}
