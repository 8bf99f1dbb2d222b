/**
 * The members' results become one file. `works.ts` gathers what each has made, and the plan says what becomes of it:
 *
 * - A new document is what a member has put together or gone over, or else all chapters (`chapters.ts`). These are joined as
 *   they are, at any length (`document.ts`). Short ones are merged by the project manager, if it leaves out none.
 * - Changes go into the last deliverable, which stays as it was wherever nobody has changed it (`changed-delivery.ts`). Who
 *   writes them as pairs of passages has them in a copy first, for its colleagues (`changed-copies.ts`).
 * - Remarks and files of their own stand beside the document.
 *
 * The project manager reviews what has come out (`manager-review.ts`), as it reads it (`shown-document.ts`), and hands it
 * over (`final-text.ts`). Where it can't, `unreviewed-merge.ts` does without it.
 */
import { join } from 'node:path'
import { samePath } from '../../../system/paths'
import { errorText, truncate } from '../../../system/util'
import { type ChangedFigures, changedFigures, lostIn } from '../../documents/revision/kept-chapters'
import type { TeamContext } from '../context'
import { type TeamFile, type TeamRound, userWordsOf } from '../round'
import { systemSays } from '../round-chat'
import { changeDelivery, changesDocument } from './changed-delivery'
import { type Beside, besideDocument, type DocumentNow, documentNow } from './chapters'
import { copyTo, isTableAlone, textBeside, type WrittenDocument, writeApart, writeDocument } from './document'
import { changeEarlierText } from './earlier-texts'
import { previousFile } from './earlier-version'
import { fileOf, isNamedLike, uniqueFiles } from './file-names'
import { besideSection, type FinalDelivery, failedVerdict, filesSection, type Verdict, withNotes } from './final-text'
import { askToMerge, type Merged, review, unfinishedOf } from './manager-review'
import { type Chapter, gatherWork, type Work } from './works'

const MOST_NAMED = 3

/** What a model can be trusted to write again in one answer. */
const MERGED_CHARS = 12_000

interface Result {
  verdict: Verdict
  document?: WrittenDocument
  beside: Beside
}

/** Fails when the call that merges does. */
export async function pmMergeFinal(context: TeamContext, round: TeamRound): Promise<FinalDelivery> {
  const done = round.assignments.filter(({ status }) => status === 'done')
  const works = await gatherWork(context, round, done)
  const beside = besideDocument(works)
  const deliver = (write: () => Promise<Result>) => deliveryOf(context, round, beside, write)

  const previous = await previousFile(round)
  if (previous && round.assignments.some(changesDocument)) {
    return deliver(() => changePrevious(context, round, works, previous, beside))
  }
  const document = await documentNow(round, works)
  const { chapters } = document
  Object.assign(beside, { material: document.material })
  if (chapters.length === 0 && beside.apart.length + beside.others.length > 0) {
    return deliver(() => handOverFiles(context, round, beside, previous))
  }
  if (document.isWhole || !isShort(chapters)) return deliver(() => joinChapters(context, round, document, beside))
  // Whatever a model makes of nothing, it isn't the team's work.
  if (done.length === 0) {
    return deliver(async () => ({ verdict: failedVerdict('没有成员交出成果。', unfinishedOf(context, round)), beside }))
  }
  const merged = await askToMerge(context, round, works, [...chapters, ...beside.remarks], beside)
  return deliver(() => writeMerged(context, round, document, merged, beside))
}

const isShort = (chapters: readonly Chapter[]): boolean =>
  !isTableAlone(chapters) &&
  chapters.every(({ isWord }) => !isWord) &&
  chapters.reduce((sum, { text }) => sum + text.length, 0) <= MERGED_CHARS

/** Where nothing can be written, the user hears why. */
async function deliveryOf(
  context: TeamContext,
  round: TeamRound,
  beside: Beside,
  write: () => Promise<Result>,
): Promise<FinalDelivery> {
  const { verdict, document, ...result } = await write().catch((error): Result => {
    context.log(`最终交付文件未能写入: ${errorText(error)}`)
    return { verdict: failedVerdict(`最终交付文件未能写入：${errorText(error)}`), beside }
  })
  const filesAt = (...paths: (string | undefined)[]) => uniqueFiles(paths.flatMap(path => (path ? fileOf(path) : [])))
  const promised = round.assignments.flatMap(({ deliverables }) => deliverables)
  const { apart, others } = result.beside
  const named = others.filter(({ name }) => isNamedLike(promised, name))
  const results = filesAt(document?.path, ...[...apart, ...named].map(({ path }) => path))
  const own = round.assignments.flatMap(({ artifacts }) => artifacts)
  const files = filesAt(...[...results, ...own].map(({ path }) => path), round._earlierFile)
  const unlisted = round.assignments.reduce((sum, { unlistedFiles }) => sum + (unlistedFiles || 0), 0)
  const text = verdict.text + besideSection(result.beside) + filesSection(files, unlisted, round.outDir)
  return { ...verdict, verdict: verdict.text, finalFile: document?.path ?? null, files, results, text }
}

async function changePrevious(
  context: TeamContext,
  round: TeamRound,
  works: readonly Work[],
  previous: string,
  { others, ...beside }: Beside,
): Promise<Result> {
  const document = await changeDelivery(context, round, works, previous)
  const { isChanged, undone, taken, notes } = document
  const rest = others.filter(file => !taken.includes(file))
  const left = await besideDocumentAt(round, document.path, { ...beside, others: rest })
  if (isChanged) {
    const earlier = round._earlierFile
    return {
      document,
      verdict: await review(context, round, document, { beside: left, earlier, undone }),
      beside: left,
    }
  }
  const answers = works.flatMap(({ author, assignment }) =>
    assignment.resultText.trim() ? `${author} 的回复：${truncate(assignment.resultText.trim(), 300)}` : [],
  )
  const verdict = failedVerdict(`交付文件保持不变：${document.path}`, [...unfinishedOf(context, round), ...answers])
  return { document, verdict: withNotes(verdict, notes), beside: left }
}

/** Summaries, translations or workbooks: nothing that could be put together. The first stands for all of them. */
async function handOverFiles(
  context: TeamContext,
  round: TeamRound,
  beside: Beside,
  previous: string,
): Promise<Result> {
  const texts: Chapter[] = []
  // One after another: two members may have given theirs the same name.
  for (const text of beside.apart) texts.push(await deliveredAt(round, text, () => writeApart(round, text, previous)))
  const [[text, ...apart], [file, ...others]] = [texts, beside.others]
  const path = text?.path ?? (await copyTo(file!.path, join(round.outDir, file!.name)))
  const left = text ? { ...beside, apart } : { ...beside, others }
  const verdict = await review(context, round, { path }, { beside: left })
  return { document: { path }, verdict, beside: left }
}

async function besideDocumentAt(round: TeamRound, path: string, beside: Beside): Promise<Beside> {
  const apart: Chapter[] = []
  for (const text of beside.apart) apart.push(await deliveredAt(round, text, () => textBeside(round, path, text)))
  return { ...beside, apart }
}

/** What its author has handed in is the file that the user gets, also for the rounds that go on with it. */
async function deliveredAt(
  round: TeamRound,
  text: Chapter,
  write: () => Promise<string | undefined>,
): Promise<Chapter> {
  const path = (await changeEarlierText(round, text)) ?? (await write())
  if (!path) return text
  const isIt = (file: TeamFile) => text.path !== undefined && samePath(file.path, text.path)
  for (const assignment of round.assignments) {
    assignment.artifacts = assignment.artifacts.map(file => (isIt(file) ? fileOf(path) : file))
  }
  return { ...text, path }
}

async function joinChapters(
  context: TeamContext,
  round: TeamRound,
  { chapters, isAdopted, undone }: DocumentNow,
  given: Beside,
): Promise<Result> {
  if (isAdopted) {
    systemSays(
      context,
      round,
      '📄 检测到「排版/整合」成员已产出正式最终文档，直接采用其成果为最终交付；项目经理只做复核、不重复合并。',
    )
  }
  const document = await writeDocument(context, round, chapters)
  const beside = await besideDocumentAt(round, document.path, given)
  return { document, verdict: await review(context, round, document, { beside, isAdopted, undone }), beside }
}

/** A merge that lacks a chapter gives way to the members' own texts, which the manager then judges anew. */
async function writeMerged(
  context: TeamContext,
  round: TeamRound,
  now: DocumentNow,
  { text: merged, isMerged, verdictOn }: Merged,
  beside: Beside,
): Promise<Result> {
  // Where everybody only reviews, the remarks are the document.
  const own = now.chapters.length > 0 ? now.chapters : beside.remarks
  const texts = own.map(({ text }) => text)
  const lost = merged ? lostIn(texts, merged) : []
  if (merged && lost.length === 0) {
    const document = await writeDocument(context, round, [{ author: '', text: merged, isWord: false, pictures: 0 }])
    const said = userWordsOf(round)
    const isWanted = ({ figures }: ChangedFigures) => figures.every(figure => said.includes(figure))
    const figures = changedFigures(texts, merged).filter(each => !isWanted(each))
    return {
      document,
      verdict: verdictOn(document, now.undone, figures),
      beside: await besideDocumentAt(round, document.path, beside),
    }
  }
  if (!isMerged) {
    const document = await writeDocument(context, round, own)
    return {
      document,
      verdict: verdictOn(document, now.undone),
      beside: await besideDocumentAt(round, document.path, beside),
    }
  }
  if (lost.length > 0) {
    const names = lost.slice(0, MOST_NAMED).join('、')
    systemSays(context, round, `⚠️ 合并稿里缺少「${names}」，最终文件改用各成员的原文，并重新复核。`)
  }
  return joinChapters(context, round, { ...now, chapters: own }, beside)
}
