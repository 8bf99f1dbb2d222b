/** What the project manager says of a round's result, and the one document that it makes of short texts. */
import { basename } from 'node:path'
import { textsIn, withoutThoughts } from '../../../system/model-replies'
import { errorText } from '../../../system/util'
import type { ChangedFigures } from '../../documents/revision/kept-chapters'
import { noteText } from '../../tasks/step-notes'
import { askBack } from '../calls/asking-back'
import { CallFailure, pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { finalReviewRequest, type MemberResult, mergeRequest } from '../prompts/delivery'
import { memberName, type TeamRound } from '../round'
import { appendMemory, teamOf } from '../round-home'
import type { Beside } from './chapters'
import type { WrittenDocument } from './document'
import { wantsWord } from './file-names'
import { reviewText, type Verdict, withNotes } from './final-text'
import { type Judgement, judgementIn, mergedIn, NOT_JUDGED } from './judgement'
import { missingWork, onlyAsText } from './missing-work'
import { shownBeside, shownDocument } from './shown-document'
import type { Chapter, Work } from './works'

interface Reviewed {
  /** What is delivered besides it. */
  beside: Beside
  /** A member has put it together. */
  isAdopted?: boolean
  /** The document from before, where this one is that with changes in it. */
  earlier?: string
  /** What is known to be missing, beside members that haven't finished. */
  undone?: readonly string[]
}

/** Never fails: a call that does says nothing against the document. */
export async function review(
  context: TeamContext,
  round: TeamRound,
  document: WrittenDocument,
  { beside, isAdopted = false, earlier = '', undone = [] }: Reviewed,
): Promise<Verdict> {
  const notes = document.notes ?? []
  const body = finalReviewRequest({
    goal: round.userText,
    path: document.path,
    text: await shownDocument(document.path, earlier),
    beside: shownBeside(beside),
    unfinished: [...unfinishedOf(context, round), ...undone, ...notes.map(noteText)],
    isAdopted,
    isChange: earlier !== '',
  })
  const judgement = await judged(context, round, body)
  if (!isAdopted) appendMemory(context, round, textsIn(judgement.fields?.memory))
  const verdict = reviewText({
    judgement,
    path: document.path,
    // What nobody has wanted gone isn't missing.
    isDoubtful: notes.some(({ kind }) => kind !== 'stayed'),
    unfinished: [...failedIn(context, round), ...undone, ...lackingIn(document)],
  })
  return withNotes(verdict, notes)
}

const UNREVIEWED = '（项目经理没能复核这份成果）'

async function judged(context: TeamContext, round: TeamRound, body: string): Promise<Judgement> {
  const purpose = '最终复核'
  const ask = (part: string) => askBack(context, round, purpose, part)
  try {
    const { text } = await pmTask(context, round, { purpose, body })
    return await judgementIn(withoutThoughts(text), ask)
  } catch (error) {
    context.log(`最终复核异常（按已完成处理）: ${errorText(error)}`)
    const soFar = error instanceof CallFailure ? withoutThoughts(error.soFar) : ''
    return soFar ? judgementIn(soFar, ask, { isCut: true }) : { ...NOT_JUDGED, summary: UNREVIEWED }
  }
}

export interface Merged {
  /** Empty where the manager has written none. */
  text: string
  /** What it says holds for a merge, be it whole or not. Else it has judged the members' own texts. */
  isMerged: boolean
  /** `figures` are those that it has changed, though nobody has asked for that. */
  verdictOn(document: WrittenDocument, undone: readonly string[], figures?: readonly ChangedFigures[]): Verdict
}

/** Fails when the call does. */
export async function askToMerge(
  context: TeamContext,
  round: TeamRound,
  works: readonly Work[],
  texts: readonly Chapter[],
  beside: Beside,
): Promise<Merged> {
  const { text: answer } = await pmTask(context, round, {
    purpose: '汇总复核',
    body: mergeRequest({
      teamName: teamOf(context, round).name,
      goal: round.userText,
      wantsWord: wantsWord(round),
      results: works.flatMap(work => resultOf(work, texts)),
      beside: shownBeside({ ...beside, remarks: [] }),
      unfinished: unfinishedOf(context, round),
    }),
  })
  const {
    document: text,
    isMerged,
    review: said,
  } = mergedIn(
    withoutThoughts(answer),
    texts.map(chapter => chapter.text),
  )
  const judgement = said ? await judgementIn(said, part => askBack(context, round, '汇总复核', part)) : NOT_JUDGED
  appendMemory(context, round, textsIn(judgement.fields?.memory))
  return {
    text,
    isMerged,
    verdictOn: (document, undone, figures = []) =>
      reviewText({
        judgement,
        path: document.path,
        unfinished: [...failedIn(context, round), ...undone, ...lackingIn(document)],
        figures,
      }),
  }
}

/** Whose work isn't to be merged has nothing here. */
function resultOf({ author: name, assignment, documents }: Work, texts: readonly Chapter[]): MemberResult[] {
  const own = documents.filter(document => texts.includes(document))
  const text = own.map(({ path, text }) => (path ? `【文件《${basename(path)}》全文】\n${text}` : text)).join('\n')
  return text ? [{ name, assignment, text }] : []
}

/** Also whoever was stopped. Of the result that is no fault: the user has wanted it. */
export const unfinishedOf = (context: TeamContext, round: TeamRound): string[] => [
  ...namesOf(context, round, ['failed', 'skipped', 'stopped']),
  ...round.assignments.flatMap(assignment => {
    const names = onlyAsText(assignment)
    return names ? `${memberName(teamOf(context, round), assignment.memberId)} 没有交出文件：${names}` : []
  }),
]

const failedIn = (context: TeamContext, round: TeamRound): string[] => namesOf(context, round, ['failed', 'skipped'])

const namesOf = (context: TeamContext, round: TeamRound, statuses: readonly string[]): string[] =>
  round.assignments.flatMap(assignment => {
    const { memberId, status, contract, artifacts, failedReason = '' } = assignment
    const name = memberName(teamOf(context, round), memberId)
    const why = status === 'failed' && failedReason ? `：${failedReason.replaceAll('\n', '')}` : ''
    if (statuses.includes(status)) return `${name} 未完成（${status}）${why}`
    const missing = status === 'done' && !contract && artifacts.length > 0 && missingWork(assignment)
    return missing ? `${name} 没有交出文件：${missing}` : []
  })

const lackingIn = (document: WrittenDocument): string[] =>
  document.isTextOnly ? ['最终文档里没有图片，图片请见各成员的文件'] : []
