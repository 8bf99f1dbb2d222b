/** One member writes a contract, the project manager reviews it, the user locks it, and all others must follow it. */
import type { TeamPolicy } from '../../../shared/teams'
import { choiceIn, givenFor, wordsFor, YES_OR_NO } from '../../../system/choices'
import { type JsonObject, readObject, textsIn, withoutThoughts } from '../../../system/model-replies'
import { nameKey } from '../../../system/paths'
import { randomHex, truncate } from '../../../system/util'
import { pmTask } from '../calls/pm-call'
import type { TeamContext } from '../context'
import { cleanContractFileName, fileOf } from '../delivery/file-names'
import { readArtifactText } from '../delivery/texts'
import { labelled, lines, openQuestionsSection } from '../prompts/lines'
import { contractRevisionLine } from '../prompts/member'
import { contractReviewRequest } from '../prompts/planning'
import { memberName, memberOf, newAssignment, type TeamAssignment, type TeamFile, type TeamRound } from '../round'
import { pmSays, pmTells, setStatus, showState, systemSays } from '../round-chat'
import { teamOf } from '../round-home'
import { saveRound } from './checkpoint'
import { awaitPlanConfirm } from './decisions'
import { keepForRedo, runWithRedos } from './member-run'
import { reportFailure } from './member-task'
import { openQuestionsOf } from './plan-reply'
import { memberAck } from './understanding'

/** Nobody approves what he can't read, on a phone either. */
const SHOWN_CHARS = 3000

/**
 * The deliverable must already have the form that cleanContractFileName gives, since
 * contractAssignment compares cleaned names with it as it stands.
 */
interface Contract {
  memberId: string
  deliverable: string
}

/** Answers whether the contract is locked. */
export async function memberRunFirst(
  context: TeamContext,
  round: TeamRound,
  contract: Contract,
  policy: TeamPolicy,
): Promise<boolean> {
  const assignment = contractAssignment(round, contract)
  const author = memberName(teamOf(context, round), contract.memberId)
  // Returns false so that a caller can end the round with one statement. The failure reason is
  // read only when this is called, so it includes what the last run has left in the assignment,
  // and it goes into the outcome, not into the chat.
  const giveUp = (notice: string) => {
    round._outcome = lines(notice, labelled('执行失败：', assignment.failedReason))
    systemSays(context, round, notice)
    return false
  }
  giveOrder(context, round, assignment, author)
  // Redos that the user's adjustments have caused are no rejections.
  for (let rejections = 0; !round.stopped; rejections++) {
    setStatus(context, round, 'running')
    if (rejections > 0) sendBack(context, round, assignment, author, rejections)
    // One that was interrupted while the user looked at it isn't written again.
    const isWritten = rejections === 0 && assignment.status === 'done'
    // Skipped only on the first pass, for a contract already done, which then goes straight to the
    // file search and the user. After a rejection it is written again whatever its status.
    if (!isWritten) await runContractMember(context, round, assignment, policy)
    if (assignment.status !== 'done') return giveUp(`前置契约产出失败（${assignment.status}），本轮停止。`)
    const file = findContractFile(contract.deliverable, assignment.artifacts)
    if (!file) return giveUp(notWrittenText(contract.deliverable, author, assignment.artifacts))

    const { accept, feedback, cancel } = await reviewAndAsk(context, round, author, file)
    if (cancel) return false
    // Once answered they must go. After an acceptance nothing here replaces them, and
    // judgeWithGoal would go on handing them to the manager as open.
    round._openQuestions = []
    // Kept on acceptance too, because lock quotes it. A rejection without words gets a default
    // text, since runContractMember passes on a correction only where the feedback isn't empty.
    round._contractFeedback = feedback || (accept ? '' : '请按修改意见重新生成契约')
    if (accept) {
      lock(context, round, file)
      return true
    }
    // Tested after the acceptance, so the last permitted version can still be locked. With
    // maxRevisions at 2, the rejections counted 0 and 1 lead to a rewrite and the next one gives
    // up, after three versions in all.
    if (rejections >= policy.maxRevisions) return giveUp(`契约已达纠偏上限（${policy.maxRevisions} 次），本轮停止。`)
  }
  // Reached only when the round was stopped between two passes, and so without a notice from here.
  return false
}

function giveOrder(context: TeamContext, round: TeamRound, assignment: TeamAssignment, author: string): void {
  const { id, memberId, task, deliverables } = assignment
  const notice = `🔒 先由 @${author} 独立产出锁定契约「${round.contractDeliverable}」（详细实施方案），此步不派发其它业务Agent。`
  pmSays(context, round, 'progress', notice)
  const order = lines(`@${author} 请先执行：${task}`, labelled('交付要求：', deliverables.join('；')))
  pmTells(context, round, memberId, 'assign', order, { assignmentId: id, generated: 'model' })
}

/**
 * The two counts can differ: revisionRound stays with the assignment and is stored with it, while
 * revision counts the rejections within this one call of memberRunFirst.
 */
function sendBack(
  context: TeamContext,
  round: TeamRound,
  assignment: TeamAssignment,
  author: string,
  revision: number,
): void {
  assignment.revisionRound++
  const text = `@${author} 契约未通过审核，请按意见修改后重新生成：\n${round._contractFeedback}`
  pmTells(context, round, assignment.memberId, 'revise', text, { assignmentId: assignment.id, revision })
}

/**
 * From here on the path in _contractFile makes adjusted append the user's clear corrections to
 * _contractFeedback, so that they stand beside the locked text.
 */
function lock(context: TeamContext, round: TeamRound, file: string): void {
  round._contractFile = file
  const answer = round._contractFeedback && `（已采纳你的答复：${truncate(round._contractFeedback, 200)}）`
  pmSays(context, round, 'ack', `✅ 契约已锁定，其余业务Agent 开始按契约执行。${answer}`, { zeroToken: true })
}

/** The member's first assignment, or a new one before all others where the plan has none for it. */
function contractAssignment(round: TeamRound, { memberId, deliverable }: Contract): TeamAssignment {
  const planned = round.assignments.find(assignment => assignment.memberId === memberId)
  const assignment =
    planned ??
    newAssignment({
      id: `a_${randomHex(8)}_contract`,
      memberId,
      task: `独立产出锁定契约文件「${deliverable}」（详细实施方案：大纲/内容/分工/验收标准），供其余业务Agent 严格照此执行。`,
      dependsOn: [],
      deliverables: [deliverable],
      scope: '',
      forbidden: [],
      estimate: '',
      note: '前置契约产出（memberFirst）',
    })
  if (!planned) round.assignments.unshift(assignment)
  // Its author writes the file under the name by which it is looked for.
  else {
    // Drops the planned names that clean to the same file, so that the member isn't asked for it
    // twice. The rest keep their order behind it.
    const others = planned.deliverables.filter(name => cleanContractFileName(name) !== deliverable)
    planned.deliverables = [deliverable, ...others]
  }
  // With this mark meantBy leaves the contract closed once it is done, so a later adjustment
  // doesn't reopen it.
  assignment.contract = true
  round.contractDeliverable = deliverable
  return assignment
}

/**
 * Leaves the assignment either done or failed, which is all that memberRunFirst tests. A member
 * who is no longer in the team counts as failed without a run.
 */
async function runContractMember(
  context: TeamContext,
  round: TeamRound,
  assignment: TeamAssignment,
  policy: TeamPolicy,
): Promise<void> {
  const member = memberOf(teamOf(context, round), assignment.memberId)
  if (member) {
    Object.assign(assignment, { status: 'running', startedAt: Date.now() })
    showState(context, round)
    await memberAck(context, round, member, assignment)
    // The prefix is built anew for each run because serializeRound drops it and keeps the
    // feedback.
    if (round._contractFeedback) {
      assignment._correctionPrefix = contractRevisionLine(round._contractFeedback)
      keepForRedo(assignment)
    }
    const end = await runWithRedos(context, round, member, assignment, policy)
    if (end.status === 'stopped' || end.status === 'timeout') {
      reportFailure(context, round, assignment, end.error || end.status)
    }
  }
  if (!member || assignment.status !== 'done') assignment.status = 'failed'
  assignment.finishedAt = Date.now()
  showState(context, round)
  // Must follow the final status. A checkpoint that still said running would come back from
  // recoverRounds as pending, and a finished contract would be written again.
  saveRound(context, round)
}

/** By names alone: the round's folder is called after the goal, which may hold any of these words. */
function findContractFile(wanted: string, files: readonly TeamFile[]): string {
  const tests: ((name: string) => boolean)[] = [
    name => nameKey(name) === nameKey(wanted),
    name => name.includes(wanted) || /锁定|文案-定稿|\blocked\b/i.test(name),
    name => /\.(txt|md)$/i.test(name),
  ]
  // Each test goes through all files before the next, looser one counts. For the wanted 方案.md
  // among 笔记.md and 方案.md the exact name wins, though the last test would take 笔记.md. Without a
  // match the path is empty, which the caller takes as not written.
  return tests.map(test => files.find(({ name }) => test(name))).find(Boolean)?.path ?? ''
}

const notWrittenText = (contract: string, member: string, files: readonly TeamFile[]): string =>
  `未找到契约文件「${contract}」，本轮停止。具体原因：契约成员「${member}」已收工，但没有真正把契约写成文件——只输出了文字、未写盘` +
  `（其产出文件：${files.map(({ name }) => name).join('、') || '（无任何文件产出）'}）。请重新发起任务（点【新建】或重新发送任务要求）重试。`

/** The manager's verdict decides nothing. The user does, with its summary and its questions before them. */
async function reviewAndAsk(context: TeamContext, round: TeamRound, author: string, path: string) {
  const text = await readArtifactText(path, { anyEnding: true })
  const body = contractReviewRequest(teamOf(context, round), round.userText, { author, path, text })
  const { text: reply } = await pmTask(context, round, { purpose: '契约复核', body })
  const { object, cut } = readObject(reply, 'last')
  // A reply that breaks off is still used here, whereas readAdjustment throws, because the user
  // decides and is told that the opinion is incomplete.
  const review = object ?? cut
  const { isGood, words } = review ? opinionIn(review) : { isGood: false, words: withoutThoughts(reply).trim() }
  const summary = (words || '契约已完成') + (cut ? '\n（项目经理没有写完复核意见）' : '')
  // Must be set before the wait below: while it lasts, answerPlan reads them to turn a bare yes
  // into leaving the open points to the manager.
  round._openQuestions = openQuestionsOf(review ?? {})
  const shown = `\n\n【契约正文】\n${truncate(text.trim(), SHOWN_CHARS, '\n…（其余部分见契约文件）') || '（无法显示，请打开契约文件）'}`
  const questions = openQuestionsSection(round._openQuestions)
  const files = [fileOf(path)]
  const report =
    `📄 锁定契约${isGood || !words ? '已完成' : '已写好，以下是项目经理的复核意见'}，请审核（通过后其余业务Agent 严格按此执行）：\n${truncate(summary, 1500)}` +
    `${questions}\n\n📎 契约文件：${path}${shown}`
  pmSays(context, round, 'plan', report, { generated: 'model', awaiting: true, contract: true, files })
  return awaitPlanConfirm(context, round, 'contract', summary + questions + shown, files)
}

/** With its objections: the user must know them before the contract binds everybody. */
function opinionIn(review: JsonObject): { isGood: boolean; words: string } {
  const ok = choiceIn(givenFor(review, { field: 'ok', words: YES_OR_NO }), YES_OR_NO)
  const summary = wordsFor(review, 'summary')
  const problem =
    textsIn(review.problem).join('\n') || (ok === 'no' && !summary ? '项目经理认为契约还没有达到要求。' : '')
  // An empty problem adds nothing, as every summary includes the empty string. Without a clear ok,
  // a summary 结构完整 and a problem 缺少预算 give both lines without the warning sign, and the review
  // isn't good.
  const objection = ok !== 'yes' && !summary.includes(problem) ? `${ok === 'no' ? '⚠️ ' : ''}${problem}` : ''
  // A no is tested by itself, since its objection is empty where the summary already contains the
  // problem.
  return { isGood: ok !== 'no' && !objection, words: [summary, objection].filter(Boolean).join('\n') }
}
