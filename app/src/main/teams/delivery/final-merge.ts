/**
 * The members' results become one file. Short texts are merged by the project manager, if it leaves nothing out. All else
 * is joined as it is, at any length, and what was delivered before is changed only where a member has changed it. The
 * project manager then only reviews.
 */
import { basename, join } from 'node:path'
import type { StepNote } from '../../../shared/tasks'
import { inWords, type JsonObject, readObject, textsIn } from '../../../system/model-replies'
import { errorText, truncate } from '../../../system/util'
import { holdsAllOf } from '../../documents/revision/shared-lines'
import { noteText } from '../../tasks/step-notes'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { finalReviewRequest, type MemberResult, mergeRequest } from '../prompts/delivery'
import { memberName, type TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { appendMemory, teamOf } from '../round-home'
import { changeDelivery, changesDocument, previousFile } from './changed-delivery'
import { type Chapter, composed, gatherWork, type TeamWork, type Work } from './chapters'
import { copyTo, type WrittenDocument, writeApart, writeDocument } from './document'
import { fileOf, uniqueFiles, wantsDocx } from './file-names'
import {
  type FinalDelivery,
  filesSection,
  remarksSection,
  reviewText,
  unchangedVerdict,
  unwrittenVerdict,
  type Verdict,
} from './final-text'
import { missingWork } from './missing-work'

/** What a model can be trusted to write again in one answer. */
const MERGED_CHARS = 12_000
const REVIEWED_CHARS = 30_000

type Beside = Pick<TeamWork, 'remarks' | 'others'>

/** Fails when the call that merges does. */
export async function pmMergeFinal(context: TeamContext, round: TeamRound): Promise<FinalDelivery> {
  const done = round.assignments.filter(({ status }) => status === 'done')
  const works = await gatherWork(context, round, done)
  const previous = await previousFile(round)
  if (previous && round.assignments.some(changesDocument)) return deliverChanged(context, round, works, previous)

  const work = await composed(round, works)
  const { chapters, versions, apart, others, isAdopted } = work
  if (chapters.length === 0 && apart.length + others.length > 0) return deliverApart(context, round, work)
  const length = chapters.reduce((sum, { text }) => sum + text.length, 0)
  const isShort = versions.length === 0 && length <= MERGED_CHARS && chapters.every(({ isWord }) => !isWord)
  if (chapters.length === 0 || isShort) return merge(context, round, work)
  const beside = { ...work, others: [...others, ...filesOf(apart)] }
  if (isAdopted && chapters.length === 1) {
    systemSays(
      context,
      round,
      '📄 检测到「排版/整合」成员已产出正式最终文档，直接采用其成果为最终交付；项目经理只做复核、不重复合并。',
    )
  }
  return written(context, round, beside, async () => {
    const document = await writeDocument(context, round, work)
    const texts = [...chapters, ...versions]
    return review(context, round, document, { beside, texts, isAdopted: isAdopted && chapters.length === 1 })
  })
}

const filesOf = (chapters: readonly Chapter[]) => chapters.flatMap(({ path }) => (path ? fileOf(path) : []))

async function written(
  context: TeamContext,
  round: TeamRound,
  beside: Beside,
  write: () => Promise<FinalDelivery>,
): Promise<FinalDelivery> {
  try {
    return await write()
  } catch (error) {
    context.log(`最终交付文件未能写入: ${errorText(error)}`)
    return deliveryOf(round, {}, unwrittenVerdict(errorText(error)), beside)
  }
}

async function deliverChanged(
  context: TeamContext,
  round: TeamRound,
  works: readonly Work[],
  previous: string,
): Promise<FinalDelivery> {
  const beside = {
    remarks: documentsOf(works, 'remarks'),
    others: [...works.flatMap(({ others }) => others), ...filesOf(documentsOf(works, 'apart'))],
  }
  return written(context, round, beside, async () => {
    const changed = await changeDelivery(context, round, works, previous)
    const { idle, isChanged, notes = [] } = changed
    if (isChanged) {
      const texts = works.filter(({ assignment }) => changesDocument(assignment)).flatMap(({ documents }) => documents)
      const unchanged = idle.map(name => `${name} 的成果没有改动上一轮的交付文件`)
      return review(context, round, changed, { beside, texts, unfinished: unchanged })
    }
    const answers = works.flatMap(({ author, assignment }) =>
      assignment.resultText.trim() ? `${author} 的回复：${truncate(assignment.resultText.trim(), 300)}` : [],
    )
    const verdict = unchangedVerdict(changed.path, [...unfinishedOf(context, round), ...answers])
    return deliveryOf(round, changed, withNotes(verdict, notes), beside)
  })
}

const documentsOf = (works: readonly Work[], makes: 'remarks' | 'apart'): Chapter[] =>
  works.filter(({ assignment }) => assignment.makes === makes).flatMap(({ documents }) => documents)

/** A summary, a translation or a workbook: nothing that could be put together. */
async function deliverApart(context: TeamContext, round: TeamRound, work: TeamWork): Promise<FinalDelivery> {
  const [first, ...rest] = work.apart
  const files = [...filesOf(rest), ...work.others]
  const beside = { ...work, others: first ? files : files.slice(1) }
  return written(context, round, beside, async () => {
    const path = first
      ? await writeApart(round, first)
      : await copyTo(files[0]!.path, join(round.outDir, files[0]!.name))
    return review(context, round, { path }, { beside, texts: first ? [first] : [] })
  })
}

/** Of a review, "stopped" is no fault: the user has stopped them. */
const unfinishedOf = (context: TeamContext, round: TeamRound, statuses = ['failed', 'skipped', 'stopped']): string[] =>
  round.assignments.flatMap(assignment => {
    const { memberId, status, contract, artifacts } = assignment
    const name = memberName(teamOf(context, round), memberId)
    if (statuses.includes(status)) return `${name} 未完成（${status}）`
    const missing = status === 'done' && !contract && artifacts.length > 0 && missingWork(assignment)
    return missing ? `${name} 没有交出文件：${missing}` : []
  })

function deliveryOf(
  round: TeamRound,
  { path }: Partial<WrittenDocument>,
  { ok, text }: Verdict,
  beside: Beside,
): FinalDelivery {
  const own = round.assignments.flatMap(({ artifacts }) => artifacts.map(file => file.path))
  const files = uniqueFiles([path, ...own, round._earlierFile].flatMap(each => (each ? fileOf(each) : [])))
  const unlisted = round.assignments.reduce((sum, { unlistedFiles }) => sum + (unlistedFiles || 0), 0)
  const sections = remarksSection(beside) + filesSection(files, unlisted, round.outDir)
  return { ok, finalFile: path ?? null, files, text: text + sections }
}

interface Reviewed {
  beside: Beside
  /** What the project manager reads of it. */
  texts: readonly Chapter[]
  /** A member has put it together. */
  isAdopted?: boolean
  /** What is known to be missing, beside members that haven't finished. */
  unfinished?: readonly string[]
}

async function review(
  context: TeamContext,
  round: TeamRound,
  document: WrittenDocument,
  { beside, texts, isAdopted = false, unfinished = [] }: Reviewed,
): Promise<FinalDelivery> {
  const share = Math.floor(REVIEWED_CHARS / Math.max(1, texts.length))
  const notes = document.notes ?? []
  const body = finalReviewRequest({
    goal: round.userText,
    path: document.path,
    text: texts.map(chapter => truncate(chapter.text, share)).join('\n\n'),
    unfinished: [...unfinishedOf(context, round), ...unfinished, ...notes.map(noteText)],
    isAdopted,
  })
  const reply = await pmTask(context, round, { purpose: '最终复核', body }).catch(error => {
    context.log(`最终复核异常（按已完成处理）: ${errorText(error)}`)
  })
  const said = reviewIn(reply?.text)
  if (!isAdopted) appendMemory(context, round, textsIn(said?.memory))
  // What nobody has wanted gone isn't missing.
  const isDoubtful = notes.some(({ kind }) => kind !== 'stayed')
  const verdict = verdictOf(context, round, said, document, { unfinished, isDoubtful })
  return deliveryOf(round, document, withNotes(verdict, notes), beside)
}

const withNotes = ({ ok, text }: Verdict, notes: readonly StepNote[]): Verdict => ({
  ok,
  text: [text, ...notes.map(noteText)].join('\n\n'),
})

async function merge(context: TeamContext, round: TeamRound, work: TeamWork): Promise<FinalDelivery> {
  const { chapters } = work
  const { text: reply } = await pmTask(context, round, {
    purpose: '汇总复核',
    body: mergeRequest({
      teamName: teamOf(context, round).name,
      goal: round.userText,
      wantsWord: wantsDocx(round.userText),
      results: resultsOf(context, round, [...chapters, ...work.remarks]),
      unfinished: unfinishedOf(context, round),
    }),
  })
  const said = reviewIn(reply)
  appendMemory(context, round, textsIn(said?.memory))
  // Whatever the model makes of nothing, it isn't the team's work.
  if (!round.assignments.some(({ status }) => status === 'done')) {
    return deliveryOf(round, {}, verdictOf(context, round, { ...said, verdict: 'failed' }, undefined), work)
  }
  const merged = mergedText(said, reply)
  const isComplete =
    merged !== '' &&
    holdsAllOf(
      chapters.map(({ text }) => text),
      merged,
    )
  if (!isComplete && merged !== '' && chapters.length > 1) {
    systemSays(
      context,
      round,
      '⚠️ 汇总模型输出疑似被截断（明显短于各成员全文），已自动用各成员产出全文兜底装配最终文件以保证内容完整；如需进一步润色可再让我复核。',
    )
  }
  return written(context, round, work, async () => {
    const asMerged = { author: '', text: merged, isWord: false, pictures: 0 }
    const document = await writeDocument(context, round, isComplete ? { chapters: [asMerged], versions: [] } : work)
    return deliveryOf(round, document, verdictOf(context, round, said, document, { reply }), work)
  })
}

const resultsOf = (context: TeamContext, round: TeamRound, chapters: readonly Chapter[]): MemberResult[] =>
  round.assignments
    .filter(({ status }) => status === 'done')
    .flatMap(assignment => {
      const name = memberName(teamOf(context, round), assignment.memberId)
      const paths = assignment.artifacts.map(({ path }) => path)
      const own = chapters.filter(({ path, author }) => (path ? paths.includes(path) : author === name))
      const texts = own.map(({ path, text }) => (path ? `【文件《${basename(path)}》全文】\n${text}` : text))
      // A contract is for the members. Its author may have written a chapter too.
      if (assignment.contract && texts.length === 0) return []
      return { name, assignment, text: texts.join('\n') || assignment.resultText.trim() }
    })

function verdictOf(
  context: TeamContext,
  round: TeamRound,
  said: JsonObject | null,
  document: Partial<WrittenDocument> | undefined,
  {
    reply = '',
    unfinished = [],
    isDoubtful = false,
  }: { reply?: string; unfinished?: readonly string[]; isDoubtful?: boolean } = {},
): Verdict {
  return reviewText({
    review: said,
    reply,
    path: document?.path,
    isDoubtful,
    unfinished: [
      ...unfinishedOf(context, round, ['failed', 'skipped']),
      ...unfinished,
      ...(document?.isTextOnly ? ['最终文档里没有图片，图片请见各成员的文件'] : []),
    ],
  })
}

const MEMBER_OF_REVIEW = /["“'](?:mergedDoc|verdict|summary)["”']\s*[:：]/

/** Of a review that breaks off, what was complete. A document may quote objects of its own, which are none. */
function reviewIn(reply: string | undefined): JsonObject | null {
  if (!reply || !MEMBER_OF_REVIEW.test(reply)) return null
  const { object, cut } = readObject(reply, 'last')
  if (!cut) return object && { ...object, verdict: inWords(object.verdict).toLowerCase() }
  return { ...cut, summary: `${inWords(cut.summary)}\n（项目经理没有写完复核意见）` }
}

/** An answer in words is the document. A review that can't be read is none, however long it has become. */
const mergedText = (said: JsonObject | null, reply: string): string =>
  said ? inWords(said.mergedDoc) : MEMBER_OF_REVIEW.test(reply) ? '' : reply
