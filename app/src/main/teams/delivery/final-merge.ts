/**
 * The members' results become one file. Short texts are merged by the project manager, if it leaves nothing out. All else
 * is joined as it is, at any length, and the project manager only reviews it.
 */
import { basename } from 'node:path'
import { statOf } from '../../../system/lenient-files'
import { inWords, type JsonObject, readObject, textsIn } from '../../../system/model-replies'
import { samePath } from '../../../system/paths'
import { errorText, truncate } from '../../../system/util'
import { KeptText } from '../../documents/kept-text'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { finalReviewRequest, type MemberResult, mergeRequest } from '../prompts/delivery'
import { memberName, type TeamRound } from '../round'
import { systemSays } from '../round-chat'
import { appendMemory, teamOf } from '../round-home'
import { type Chapter, chapterIn, gatherWork, type TeamWork } from './chapters'
import { type DocumentParts, type WrittenDocument, writeDocument } from './document'
import { fileOf, uniqueFiles, wantsDocx } from './file-names'
import {
  type FinalDelivery,
  filesSection,
  remarksSection,
  reviewText,
  unwrittenVerdict,
  type Verdict,
} from './final-text'
import { promisedOnly } from './missing-work'

/** What a model can be trusted to write again in one answer. */
const MERGED_CHARS = 12_000
const REVIEWED_CHARS = 30_000

/** Fails when the call that merges does. */
export async function pmMergeFinal(context: TeamContext, round: TeamRound): Promise<FinalDelivery> {
  const done = round.assignments.filter(({ status }) => status === 'done')
  const work = await gatherWork(context, round, done)
  const previous = await previousDocument(round)
  const changes = [...work.chapters, ...work.versions]
  const length = changes.reduce((sum, { text }) => sum + text.length, 0)
  const isMerged = !previous && length <= MERGED_CHARS && changes.every(({ isWord }) => !isWord)
  return changes.length === 0 || isMerged ? merge(context, round, work, previous) : join(context, round, work, previous)
}

export async function previousDocument({ prevHistory }: TeamRound): Promise<Chapter | undefined> {
  const path = prevHistory?.finalFile
  if (!path || !(await statOf(path))) return undefined
  return (await chapterIn('', path))[0] ?? { author: '', path, text: '', isWord: false, pictures: 0 }
}

/** Of a review, "stopped" is no fault: the user has stopped them. */
const unfinishedOf = (context: TeamContext, round: TeamRound, statuses = ['failed', 'skipped', 'stopped']): string[] =>
  round.assignments.flatMap(assignment => {
    const { memberId, status } = assignment
    const name = memberName(teamOf(context, round), memberId)
    if (statuses.includes(status)) return `${name} 未完成（${status}）`
    const missing = status === 'done' && !assignment.contract && promisedOnly(assignment)
    return missing ? `${name} 没有交出文件：${missing}` : []
  })

function deliveryOf(
  round: TeamRound,
  { path, earlier }: Partial<WrittenDocument>,
  { ok, text }: Verdict,
  work: TeamWork,
): FinalDelivery {
  const paths = [path, ...round.assignments.flatMap(({ artifacts }) => artifacts.map(file => file.path)), earlier]
  const files = uniqueFiles(paths.flatMap(each => (each ? fileOf(each) : [])))
  const unlisted = round.assignments.reduce((sum, { unlistedFiles }) => sum + (unlistedFiles || 0), 0)
  const sections = remarksSection(work) + filesSection(files, unlisted, round.outDir)
  return { ok, finalFile: path ?? null, files, text: text + sections }
}

async function join(
  context: TeamContext,
  round: TeamRound,
  work: TeamWork,
  previous: Chapter | undefined,
): Promise<FinalDelivery> {
  const { chapters } = work
  let written: WrittenDocument
  try {
    written = await writeParts(context, round, { ...work, previous })
  } catch (error) {
    return deliveryOf(round, {}, unwrittenVerdict(errorText(error)), work)
  }
  const isAdopted = work.isAdopted && chapters.length === 1 && !previous
  if (isAdopted) {
    systemSays(
      context,
      round,
      '📄 检测到「排版/整合」成员已产出正式最终文档，直接采用其成果为最终交付；项目经理只做复核、不重复合并。',
    )
  }
  const changes = [...chapters, ...work.versions]
  const share = Math.floor(REVIEWED_CHARS / changes.length)
  const text = changes.map(chapter => truncate(chapter.text, share)).join('\n\n')
  const body = finalReviewRequest({
    goal: round.userText,
    path: written.path,
    text,
    unfinished: unfinishedOf(context, round),
    isAdopted,
  })
  const reply = await pmTask(context, round, { purpose: '最终复核', body }).catch(error => {
    context.log(`最终复核异常（按已完成处理）: ${errorText(error)}`)
  })
  const review = reviewIn(reply?.text)
  if (!isAdopted) appendMemory(context, round, textsIn(review?.memory))
  return deliveryOf(round, written, verdictOf(context, round, review, written), work)
}

/** A member may have changed the previous document in its place. */
async function writeParts(context: TeamContext, round: TeamRound, parts: DocumentParts): Promise<WrittenDocument> {
  const path = parts.previous?.path
  const isElsewhere = (chapter: Chapter) => !path || !chapter.path || !samePath(chapter.path, path)
  const [chapters, versions] = [parts.chapters, parts.versions].map(list => list.filter(isElsewhere))
  if (path && chapters!.length + versions!.length === 0) return { path }
  return writeDocument(context, round, { ...parts, chapters: chapters!, versions: versions! })
}

async function merge(
  context: TeamContext,
  round: TeamRound,
  work: TeamWork,
  previous: Chapter | undefined,
): Promise<FinalDelivery> {
  const { chapters, versions } = work
  const { text: reply } = await pmTask(context, round, {
    purpose: '汇总复核',
    body: mergeRequest({
      teamName: teamOf(context, round).name,
      goal: round.userText,
      wantsWord: wantsDocx(round.userText),
      results: resultsOf(context, round, [...chapters, ...versions, ...work.remarks]),
      unfinished: unfinishedOf(context, round),
    }),
  })
  const review = reviewIn(reply)
  appendMemory(context, round, textsIn(review?.memory))
  const isAnyDone = round.assignments.some(({ status }) => status === 'done')
  // Whatever the model makes of nothing, it isn't the team's work, and doesn't replace what there was before.
  if (!isAnyDone || (previous && chapters.length === 0)) {
    const verdict = verdictOf(context, round, { ...review, verdict: 'failed' }, previous)
    const kept = previous?.path ? `\n\n上一轮的交付文件保持不变：${previous.path}` : ''
    return deliveryOf(round, previous ?? {}, { ...verdict, text: verdict.text + kept }, work)
  }
  const merged = mergedText(review, reply)
  const known = new KeptText(merged)
  const isComplete = merged !== '' && [...chapters, ...versions].every(({ text }) => known.hasAllOf(text))
  if (!isComplete && merged !== '' && chapters.length > 1) {
    systemSays(
      context,
      round,
      '⚠️ 汇总模型输出疑似被截断（明显短于各成员全文），已自动用各成员产出全文兜底装配最终文件以保证内容完整；如需进一步润色可再让我复核。',
    )
  }
  const asMerged = { author: '', text: merged, isWord: false, pictures: 0 }
  try {
    const parts = isComplete ? { chapters: [asMerged], versions: [] } : work
    const written = await writeParts(context, round, parts)
    return deliveryOf(round, written, verdictOf(context, round, review, written, reply), work)
  } catch (error) {
    return deliveryOf(round, {}, unwrittenVerdict(errorText(error)), work)
  }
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
  review: JsonObject | null,
  written: Partial<WrittenDocument> | undefined,
  reply = '',
): Verdict {
  return reviewText({
    review,
    reply,
    path: written?.path,
    unfinished: [
      ...unfinishedOf(context, round, ['failed', 'skipped']),
      ...(written?.isTextOnly ? ['最终文档里没有图片，图片请见各成员的文件'] : []),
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
const mergedText = (review: JsonObject | null, reply: string): string =>
  review ? inWords(review.mergedDoc) : MEMBER_OF_REVIEW.test(reply) ? '' : reply
