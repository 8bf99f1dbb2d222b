/** What the user says to a round while it runs. Nothing of it is lost for coming at the wrong moment. */
import type { Attachment } from '../../../shared/tasks'
import { isActive, type RoundStatus } from '../../../shared/teams'
import { samePath } from '../../../system/paths'
import { errorText, truncate } from '../../../system/util'
import { projectRootDir } from '../../tasks/files/output-folders'
import { askBack } from '../calls/asking-back'
import { pmTask } from '../calls/pm-call'
import { stopTeamTask } from '../calls/team-task'
import type { TeamContext } from '../context'
import { relayAnswerToManager, relayUserAdjustmentToManager } from '../managers/relays'
import { confirmationIn, declines, mayAsk, type Order } from '../orders'
import { lines } from '../prompts/lines'
import { adjustmentRequest } from '../prompts/planning'
import { type Goal, isFromAnother, memberName, projectOf, type TeamAssignment, type TeamRound, titleOf } from '../round'
import { pmSays, systemSays, userSays } from '../round-chat'
import { teamOf } from '../round-home'
import { type Adjustment, readAdjustment } from './adjustment-reply'
import { saveRoundNow } from './checkpoint'
import { decide, LEFT_TO_MANAGER } from './decisions'
import { changedBefore, mayRedo } from './member-run'
import { resolveMember } from './plan-reply'
import { whereItIs } from './progress'
import { stopRoundInternal } from './stopping'
import { handOver } from './successor'

export type SubmitAnswer =
  | { roundId: string; status: RoundStatus; adjust?: true }
  | { roundId: string; status: 'resuming'; resume: true }
  | { preReview: true; feedback: string }
  | { order: Order }

/** For a management group's sub-goal: told which round takes it, before that round can say or do anything. */
export type OnTaken = (roundId: string) => void

export const answerOf = ({ id, status }: TeamRound): SubmitAnswer => ({ roundId: id, status, adjust: true })

export const busyError = (round: TeamRound): Error =>
  new Error(`本群正在执行「${titleOf(round)}」。请等它完成，或先发送「停止」，再发送新任务`)

/** Members and merge read the goal, so whatever joins it reaches them all. */
export function addToGoal(round: TeamRound, { text, attachments }: Goal): void {
  round.userText += addedToGoal(text)
  attach(round, attachments)
}

export const addedToGoal = (text: string): string => `\n【用户补充要求】${text}`

/** Whoever has begun since the user said this works by it already. */
function hasRead({ userText }: TeamRound, { status, _goal = '' }: TeamAssignment, text: string): boolean {
  const added = addedToGoal(text)
  const place = userText.lastIndexOf(added)
  return status === 'running' && place >= 0 && _goal.startsWith(userText.slice(0, place + added.length))
}

const attach = (round: TeamRound, files: readonly Attachment[]): void => {
  round.attachments.push(...files.filter(({ path }) => !round.attachments.some(file => file.path === path)))
}

export function stopByWord(context: TeamContext, round: TeamRound, text: string): void {
  relayUserAdjustmentToManager(context, round, text, true)
  stopRoundInternal(context, round.teamId, `用户要求终止：${text}`)
}

/** A confirmation, with what the user adds to it. */
export function answerPlan(context: TeamContext, round: TeamRound, said: Goal, added: string): SubmitAnswer {
  userSays(context, round, said, { adjust: true })
  attach(round, said.attachments)
  const isUnanswered = added === '' && round._openQuestions.length > 0
  decide(round, {
    accept: true,
    feedback: isUnanswered ? LEFT_TO_MANAGER : added,
    cancel: false,
    isTyped: true,
  })
  return answerOf(round)
}

export function sayToRound(context: TeamContext, round: TeamRound, said: Goal, onTaken?: OnTaken): SubmitAnswer {
  if (!onTaken) {
    if (said.forceNew) throw busyError(round)
    const added = isAsking(round) ? confirmationIn(said.text) : undefined
    if (added !== undefined) return answerPlan(context, round, said, added)
    requireSameProject(context, round, said)
  }
  onTaken?.(round.id)
  userSays(context, round, said, { adjust: true })
  if (!onTaken && mayBeForOthers(round, said)) judgeLater(round, hearAnother(context, round, said))
  else if (!onTaken && isBeingPlanned(round) && mayAsk(said.text)) judgeLater(round, hearQuestion(context, round, said))
  else {
    if (!onTaken) relayUserAdjustmentToManager(context, round, said.text, false)
    if (takeIn(context, round, said)) judgeLater(round, followUpOn(context, round, said.text))
  }
  saveRoundNow(context, round)
  return answerOf(round)
}

/** A mere no is everybody's answer, like a yes. */
const mayBeForOthers = (round: TeamRound, said: Goal): boolean =>
  isFromAnother({ sender: round._sender }, said) && !(isAsking(round) && declines(said.text))

/** Once it is answered, its question is over, though the round may not have moved yet. */
const isAsking = ({ _confirm }: TeamRound): boolean => _confirm !== undefined

const isBeingPlanned = (round: TeamRound): boolean => round.status === 'planning' || isAsking(round)

/** Plan and delivery wait for it. */
const judgeLater = (round: TeamRound, judging: Promise<void>): void => {
  round._judged = Promise.all([round._judged, judging])
}

/** Answers whether members work already, who must hear of it. */
function takeIn(context: TeamContext, round: TeamRound, said: Goal): boolean {
  if (isAsking(round)) {
    attach(round, said.attachments)
    decide(round, { accept: false, feedback: said.text, cancel: false })
    return false
  }
  if (round.status === 'reviewing') {
    round._afterwards.push(said.text)
    attach(round, said.attachments)
    pmSays(context, round, 'ack', '收到。本轮正在检查并交付成果，完成后我马上按这条要求继续修改。', { zeroToken: true })
    return false
  }
  addToGoal(round, said)
  if (round.status !== 'planning') return true
  pmSays(context, round, 'ack', '收到，这条要求会并入正在制定的计划。', { zeroToken: true })
  return false
}

/** Whether a goal is from another project. Whoever writes from outside sees none at all. */
export const isElsewhere = ({ sender, projectDir }: Pick<Goal, 'sender' | 'projectDir'>, project?: string): boolean =>
  !sender && projectDir !== undefined && project !== undefined && !samePath(projectDir, project)

/** The user doesn't see from which project the running round is. */
function requireSameProject({ deps }: TeamContext, round: TeamRound, { sender }: Goal): void {
  const isAnswer = round.status === 'awaiting_confirm' && round._openQuestions.length > 0
  const project = projectOf(round)
  if (isAnswer || !isElsewhere({ sender, projectDir: projectRootDir(deps) }, project)) return
  throw new Error(
    `本群正在另一个项目（${project}）里执行「${titleOf(round)}」，这条要求不会并入那里。` +
      '请等它完成后再发送；要修改正在执行的任务，请先切换回那个项目；要停止它，请发送「停止」',
  )
}

async function followUpOn(context: TeamContext, round: TeamRound, text: string): Promise<void> {
  const receipt = '收到过程调整要求，我评估后跟进（不会中断整轮；要停止整轮请单独发送「停止」）。'
  pmSays(context, round, 'ack', receipt, { zeroToken: true })
  try {
    const reply = await judge(context, round, text)
    if (reply.action === 'stop') return stopByWord(context, round, text)
    const isQuestion = reply.action === 'question' && mayAsk(text)
    if (isQuestion) round.userText = round.userText.replace(addedToGoal(text), '')
    correct(context, round, text, reply)
  } catch (error) {
    if (round.stopped) return
    context.log(`过程调整评估失败: ${errorText(error)}`)
    systemSays(context, round, `过程调整评估失败：${errorText(error)}。要停止本轮请发送「停止」`, {}, 'error')
    correct(context, round, text, undefined)
  }
}

/**
 * In a robot's group, anybody may write: a colleague who corrects the goal, or the next customer with a question of his
 * own. Only the project manager can tell them apart, and what isn't plainly for the goal stays out of it.
 */
async function hearAnother(context: TeamContext, round: TeamRound, said: Goal): Promise<void> {
  pmSays(context, round, 'ack', '收到。我先看这条消息是不是针对正在执行的任务。', { zeroToken: true })
  const reply = await judgeWithGoal(context, round, said.text, { isFromAnother: true })
  if (!reply?.isForTask || !isActive(round)) {
    const when = isActive(round) ? '请等它完成后再发送一次' : '它现在已经结束，请再发送一次'
    const refusal = `「${truncate(said.text, 60)}」没有并入正在执行的任务「${titleOf(round)}」。${when}。`
    pmSays(context, round, 'inspect', refusal, { zeroToken: true })
    relayAnswerToManager(context, round, refusal)
    return
  }
  relayUserAdjustmentToManager(context, round, said.text, false)
  if (takeIn(context, round, said)) correct(context, round, said.text, reply)
  saveRoundNow(context, round)
}

/** A mere question changes no plan. What wants more, or can't be judged, is for the plan. */
async function hearQuestion(context: TeamContext, round: TeamRound, said: Goal): Promise<void> {
  pmSays(context, round, 'ack', '收到，我先看一下。', { zeroToken: true })
  const reply = await judgeWithGoal(context, round, said.text)
  if (round.stopped) return
  if (reply?.action === 'stop') return stopByWord(context, round, said.text)
  if (reply?.action === 'question' && reply.summary) {
    const answer = `答：${reply.summary}`
    pmSays(context, round, 'inspect', answer, { generated: 'model', adjust: true })
    relayAnswerToManager(context, round, `「${truncate(said.text, 60)}」${answer}`)
    return
  }
  relayUserAdjustmentToManager(context, round, said.text, false)
  if (takeIn(context, round, said)) correct(context, round, said.text, reply)
  saveRoundNow(context, round)
}

/** Nothing where that fails. */
const judgeWithGoal = (
  context: TeamContext,
  round: TeamRound,
  message: string,
  { isFromAnother: isOthers = false } = {},
): Promise<Adjustment | undefined> => {
  const { userText: goal, _openQuestions: openQuestions, _plan } = round
  const plan = isAsking(round) ? _plan?.report : undefined
  return judge(context, round, message, { goal, openQuestions, plan, isFromAnother: isOthers }).catch(error => {
    if (!round.stopped) context.log(`过程调整评估失败: ${errorText(error)}`)
    return undefined
  })
}

async function judge(
  context: TeamContext,
  round: TeamRound,
  message: string,
  about?: Parameters<typeof adjustmentRequest>[2],
): Promise<Adjustment> {
  const purpose = '过程调整评估'
  const body = adjustmentRequest(message, whereItIs(context, round), about)
  const { text } = await pmTask(context, round, { purpose, body })
  return readAdjustment(message, text, askBack(context, round, purpose, text, message), about)
}

function correct(context: TeamContext, round: TeamRound, text: string, reply: Adjustment | undefined): void {
  const news = `过程调整：${adjusted(context, round, text, reply)}`
  pmSays(context, round, 'inspect', news, { generated: 'model', adjust: true })
}

const NOTED = '已收到并纳入跟进。'

/**
 * Who is at work begins again, unless it has begun with this, who hasn't begun is told, and who has finished goes over its
 * work, as does whoever builds on that. In doubt they hear the user's own words, once they have ended what they do. The
 * chat names them.
 */
function adjusted(context: TeamContext, round: TeamRound, text: string, reply: Adjustment | undefined): string {
  const { action, summary = '', correction = '', targets = [], successor = '' } = reply ?? {}
  if (action === 'question' && mayAsk(text)) return summary || NOTED
  if (action === 'acknowledge') return NOTED
  const taken = action === 'adjust' ? handOver(context, round, { targets, successor }) : undefined
  const isClear = action === 'adjust' && taken?.length !== 0
  // Nobody else need hear that a member does what another has done.
  const meant = taken?.length ? taken : meantBy(context, round, targets, isClear)
  const team = teamOf(context, round)
  const knowing = taken?.length ? [] : meant.filter(each => hasRead(round, each, text))
  const told = meant.filter(
    each => each.status === 'pending' || knowing.includes(each) || mayRedo(context, round, each),
  )
  const nameOf = ({ memberId }: TeamAssignment) => memberName(team, memberId)
  const redo = (assignment: TeamAssignment, why: string) => {
    assignment.pendingCorrection = why
    if (isClear && assignment.status === 'running') void stopTeamTask(context, assignment.taskId)
  }
  for (const assignment of told) {
    const wish = (isClear && correction) || text
    if (assignment.status === 'pending') assignment.note = lines(assignment.note || null, wish)
    else if (!knowing.includes(assignment)) redo(assignment, wish)
  }
  const changed = isClear ? told.filter(({ status }) => status === 'done') : []
  for (const other of round.assignments) {
    const basis = changed.find(({ memberId }) => other.dependsOn.includes(memberId))
    const isOutdated = basis && other.status === 'running' && (!meant.includes(other) || knowing.includes(other))
    if (isOutdated && mayRedo(context, round, other)) redo(other, changedBefore(nameOf(basis)))
  }
  // The contract binds them all, and the user's word is newer.
  if (isClear && round._contractFile) round._contractFeedback = lines(round._contractFeedback || null, text)
  if (told.length === 0) return NOTED
  const names = [...new Set(told.map(nameOf))].join('、')
  return isClear
    ? `${summary || NOTED}\n由这些成员落实：${names}。`
    : `没能确定要怎样调整，已把你的原话转告：${names}。`
}

/** Everybody is meant where nobody is named. In doubt, finished work is opened again only where nobody else could do it. */
function meantBy(
  context: TeamContext,
  round: TeamRound,
  targets: readonly string[],
  isClear: boolean,
): TeamAssignment[] {
  // The status lines give names, so the model may well answer with those.
  const named = targets.map(target => resolveMember(teamOf(context, round), target)).filter(Boolean)
  const meant = round.assignments.filter(({ memberId }) => named.length === 0 || named.includes(memberId))
  const isUnfinished = ({ status }: TeamAssignment) => status === 'pending' || status === 'running'
  const mayReopen = isClear || named.length > 0 || !meant.some(isUnfinished)
  const isToReopen = ({ status, contract, aborted }: TeamAssignment) =>
    mayReopen && status === 'done' && !contract && !aborted
  return meant.filter(each => isUnfinished(each) || isToReopen(each))
}
