/** Every message of the user comes in here. It is an order, or said to the round that runs, or opens a round. */
import { listOf } from '../../../shared/json'
import { isActive, type TeamRecord } from '../../../shared/teams'
import { requireAnswer } from '../../../system/silent-disks'
import { trimmed, truncate } from '../../../system/util'
import { projectRootDir, requireOutputFolder } from '../../tasks/files/output-folders'
import { requireAbleTeam } from '../able-members'
import type { TeamContext } from '../context'
import { heardIn, isWholeGoal, type Order, resumes } from '../orders'
import { type Goal, isFromAnother, projectOf, type TeamRound, titleOf } from '../round'
import { pmAnswers, pmReplies, userSays } from '../round-chat'
import { addToGoal, isElsewhere, type OnTaken, type SubmitAnswer, sayToRound } from './adjustment'
import { isThere } from './last-result'
import { obey } from './obeying'
import { historyOf, open, openHeld, resume, workingTeam } from './opening'
import { joinReview, reviewGoal } from './pre-review'
import { progressOf } from './progress'
import { answerToQuestion } from './questions'
import { abandon } from './stopping'
import { collectLocalFiles, withCaution } from './typed-paths'

export interface Submission extends Partial<Goal> {
  skipPreReview?: boolean
  onTaken?: OnTaken
}

/** Answers when the pre-review is over. The round goes on by itself. */
export async function submit(context: TeamContext, teamId: string, message: Submission): Promise<SubmitAnswer> {
  const { id } = workingTeam(context, teamId)
  const { order, goal: said } = hear(context, id, message)
  if (order) {
    await requireFolders(context, id, order, said.movedTo)
    return obey(context, workingTeam(context, id), order, said)
  }
  await requireAnswers(context, id, said, message)
  const goal = await withTypedFiles(context, id, said)
  const { onTaken } = message
  const told = onTaken ? undefined : await tellAsked(context, id, { ...goal, text: said.text })
  if (told) return told
  const answer = sayToWork(context, id, goal, onTaken) ?? (onTaken ? undefined : answerHeld(context, id, goal))
  return answer ?? begin(context, id, goal, message)
}

/** What a management group hands on is a goal, whatever its words. */
function hear(context: TeamContext, teamId: string, message: Submission): { order?: Order; goal: Goal } {
  const { onTaken, sender, movedTo, beginsAnew, projectDir } = message
  const said = trimmed(message.text)
  if (!said) throw new Error('请输入要派发给项目经理的任务内容')
  const attachments = listOf(message.attachments)
  const { newGoal, order } = onTaken ? {} : heardIn(said, leftIn(context, teamId))
  const forceNew = Boolean(message.forceNew) || newGoal !== undefined
  const goal = { text: newGoal ?? said, attachments, forceNew, sender, movedTo, beginsAnew }
  // "开始执行" with a file has its goal in the file.
  if (order && (attachments.length === 0 || isBusy(context, teamId))) return { order, goal }
  return { goal: { ...goal, projectDir: projectDir ?? projectRootDir(context.deps) } }
}

async function requireAnswers(
  context: TeamContext,
  teamId: string,
  { text, forceNew, movedTo }: Goal,
  { onTaken }: Submission,
): Promise<void> {
  const left = context.rounds.get(teamId)
  const goesOn = left?.status === 'interrupted' && !forceNew && !onTaken && resumes(text, left.userText) === true
  const delivered = historyOf(context, teamId)[0]?.finalFile
  await Promise.all([
    requireOutputFolder(context.deps),
    requireAnswer(movedTo, goesOn ? left.outDir : undefined),
    // It may lie elsewhere by now, and the round begins without it.
    delivered && isThere(delivered),
  ])
}

/** Answers nothing where the text is for the work itself. */
async function tellAsked(context: TeamContext, teamId: string, said: Goal): Promise<SubmitAnswer | undefined> {
  const wasBusy = isBusy(context, teamId)
  const asked = await answerToQuestion(context, workingTeam(context, teamId), said)
  const team = workingTeam(context, teamId)
  if (asked === 'stop') return obey(context, team, 'stop', said)
  // What it was about may have been given up meanwhile.
  if (!asked && (!wasBusy || isBusy(context, teamId))) return undefined
  userSays(context, team, said)
  if (asked) pmReplies(context, team, asked.answer)
  else pmAnswers(context, team, progressOf(context, team, historyOf(context, teamId)[0]))
  return { order: 'progress' }
}

/** To what the team does already, or has left unfinished. Nothing where the goal is to begin. */
function sayToWork(context: TeamContext, teamId: string, goal: Goal, onTaken?: OnTaken): SubmitAnswer | undefined {
  const team = workingTeam(context, teamId)
  const current = context.rounds.get(teamId)
  if (current && isActive(current)) return sayToRound(context, current, goal, onTaken)
  const review = context.reviews.get(teamId)
  if (review && !onTaken) return joinReview(context, team, review, goal)
  if (current?.status !== 'interrupted') return undefined
  if (goal.forceNew || onTaken) {
    abandon(context, current, goal.forceNew ? undefined : '已放弃上次中断的任务，按本次新要求处理。')
    return undefined
  }
  const isMeant = resumes(goal.text, current.userText) === true
  return (isMeant ? resume : askWhich)(context, team, current, goal)
}

/** The answer to what the pre-review has found. */
function answerHeld(context: TeamContext, teamId: string, goal: Goal): SubmitAnswer | undefined {
  const held = context.heldGoals.get(teamId)
  const isAnswer = held && !goal.forceNew && !isFromAnother(held, goal) && !isWholeGoal(goal.text)
  if (!isAnswer || isElsewhere(goal, held.projectDir)) return undefined
  return openHeld(context, teamId, { ...held, text: `${held.text}\n【用户补充要求】${goal.text}` }, goal)
}

async function begin(
  context: TeamContext,
  teamId: string,
  goal: Goal,
  { onTaken, skipPreReview }: Submission,
): Promise<SubmitAnswer> {
  const team = workingTeam(context, teamId)
  context.heldGoals.delete(teamId)
  // Before anybody is told that all is well.
  requireAbleTeam(context, team)
  if (!skipPreReview && (goal.forceNew || historyOf(context, teamId).length === 0)) {
    const feedback = await reviewGoal(context, team, goal)
    workingTeam(context, teamId)
    return feedback ? { preReview: true, feedback } : open(context, teamId, goal, { said: null })
  }
  return open(context, teamId, goal, { onTaken })
}

/** A round that begins or goes on looks at its folders at once. All other orders are obeyed whatever hangs. */
async function requireFolders(
  { deps, rounds, heldGoals }: TeamContext,
  teamId: string,
  order: Order,
  movedTo: string | undefined,
): Promise<void> {
  const round = rounds.get(teamId)
  if (order === 'stop' || order === 'progress' || (round && isActive(round))) return
  if (round?.status === 'interrupted' && order !== 'new') return requireAnswer(round.outDir, movedTo)
  await Promise.all([requireOutputFolder(deps), requireAnswer(heldGoals.get(teamId)?.projectDir, movedTo)])
}

const leftIn = ({ rounds, heldGoals }: TeamContext, teamId: string): 'work' | 'question' | undefined =>
  rounds.get(teamId)?.status !== 'interrupted' ? undefined : heldGoals.has(teamId) ? 'question' : 'work'

const isBusy = ({ rounds, reviews, heldGoals }: TeamContext, teamId: string): boolean => {
  const round = rounds.get(teamId)
  const isUnfinished = round !== undefined && (isActive(round) || round.status === 'interrupted')
  return isUnfinished || reviews.has(teamId) || heldGoals.has(teamId)
}

/** Whoever writes from outside reaches only what this team has made. */
async function withTypedFiles(context: TeamContext, teamId: string, goal: Goal): Promise<Goal> {
  const { text, attachments, sender } = goal
  const results = historyOf(context, teamId).flatMap(({ outDir, finalFile }) => outDir || finalFile || [])
  const typed = await collectLocalFiles(text, attachments, sender && results)
  const notes = typed.partly.map(
    folder =>
      `【文件夹】「${folder}」里的文件没有全部附上：请直接到该文件夹读取，逐一处理其中全部文件，不要只处理一部分；没有文件工具的成员读不到它们，须如实说明，不得编造其内容。`,
  )
  return {
    ...goal,
    text: [withCaution(text, sender), ...notes].join('\n'),
    attachments: [...attachments, ...typed.attachments],
  }
}

/** A whole goal stands for itself. What was said before goes with the interrupted round, whichever way that goes. */
function holdBack({ heldGoals }: TeamContext, round: TeamRound, goal: Goal): void {
  const held = heldGoals.get(round.teamId)
  const isMore = held && !isElsewhere(goal, held.projectDir)
  if (isMore && isWholeGoal(goal.text) && !isElsewhere(held, projectOf(round))) addToGoal(round, held)
  heldGoals.set(
    round.teamId,
    isMore && !isWholeGoal(goal.text)
      ? { ...goal, text: `${held.text}\n${goal.text}`, attachments: [...held.attachments, ...goal.attachments] }
      : goal,
  )
}

/** A round is given up only when the user wants that. What was said is kept until then, unless it is somebody else's. */
function askWhich(context: TeamContext, team: TeamRecord, round: TeamRound, goal: Goal): SubmitAnswer {
  userSays(context, round, goal)
  if (round._sender && isFromAnother({ sender: round._sender }, goal)) {
    const refusal = `「${truncate(goal.text, 60)}」没有并入上次中断的任务「${titleOf(round)}」。回复「继续执行」就接着做它，请等它完成后再发送一次；要放弃它，请以「新建任务：」开头发送。`
    pmAnswers(context, team, refusal)
    return { roundId: round.id, status: round.status }
  }
  const project = projectOf(round)
  holdBack(context, round, goal)
  const text = isElsewhere(goal, project)
    ? `上次中断的任务「${titleOf(round)}」在另一个项目（${project}）里，还没有完成，这条要求不会并入那里。\n` +
      '回复「新建」就放弃它，在当前项目里执行这条要求；回复「继续执行」就先接着做它。'
    : `上次中断的任务「${titleOf(round)}」还没有完成，这条要求是接着做它吗？\n` +
      '回复「继续执行」就接着做，并带上这条要求；回复「新建」就放弃它，把这条要求当作新任务。'
  pmAnswers(context, team, text)
  return { roundId: round.id, status: round.status }
}
