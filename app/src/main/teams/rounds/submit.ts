/** Every message of the user comes in here. It is an order, or said to the round that runs, or opens a round. */
import { listOf } from '../../../shared/json'
import { isActive, type TeamRecord } from '../../../shared/teams'
import { existsInTime, requireAnswer } from '../../../system/silent-disks'
import { trimmed } from '../../../system/util'
import { projectRootDir, requireOutputFolder } from '../../tasks/output-folders'
import { requireAbleTeam } from '../able-members'
import type { TeamContext } from '../context'
import { declines, isWholeGoal, newGoalIn, type Order, orderIn } from '../orders'
import { type Goal, projectOf, type TeamRound, titleOf } from '../round'
import { pmAnswers, userSays } from '../round-chat'
import { isElsewhere, type OnTaken, type SubmitAnswer, sayToRound } from './adjustment'
import { isForInterrupted } from './interrupted'
import { obey } from './obeying'
import { historyOf, open, openHeld, resume, workingTeam } from './opening'
import { joinReview, reviewGoal } from './pre-review'
import { abandon } from './stopping'
import { collectLocalFiles, withCaution } from './typed-paths'

const DELIVERED_PATIENCE_MS = 5_000

export interface Submission extends Partial<Goal> {
  skipPreReview?: boolean
  onTaken?: OnTaken
}

/** Answers when the pre-review is over. The round goes on by itself. */
export async function submit(context: TeamContext, teamId: string, message: Submission): Promise<SubmitAnswer> {
  const { id } = workingTeam(context, teamId)
  const said = trimmed(message.text)
  if (!said) throw new Error('请输入要派发给项目经理的任务内容')
  const { onTaken, sender, movedTo, beginsAnew } = message
  const given = listOf(message.attachments)
  const known = { movedTo, beginsAnew }
  // What a management group hands on is a goal, whatever its words.
  const newGoal = onTaken ? undefined : newGoalIn(said)
  const order = onTaken || newGoal ? undefined : orderFor(context, id, said)
  const forceNew = Boolean(message.forceNew) || newGoal !== undefined
  // "开始执行" with a file has its goal in the file.
  if (order && (given.length === 0 || isBusy(context, id))) {
    await requireFolders(context, id, order, movedTo)
    return obey(context, workingTeam(context, id), order, {
      text: said,
      attachments: given,
      forceNew,
      sender,
      ...known,
    })
  }
  const left = context.rounds.get(id)
  const goesOn = left?.status === 'interrupted' && !forceNew && !onTaken && isForInterrupted(left, said) === true
  const delivered = historyOf(context, id)[0]?.finalFile
  await Promise.all([
    requireOutputFolder(context.deps),
    requireAnswer(movedTo, goesOn ? left.outDir : undefined),
    // It may lie elsewhere by now, and the round begins without it.
    delivered && existsInTime(delivered, DELIVERED_PATIENCE_MS),
  ])
  const goal = await withTypedFiles(context, id, {
    text: newGoal ?? said,
    attachments: given,
    forceNew,
    sender,
    projectDir: message.projectDir ?? projectRootDir(context.deps),
    ...known,
  })

  const team = workingTeam(context, id)
  const current = context.rounds.get(id)
  if (current && isActive(current)) return sayToRound(context, current, goal, onTaken)
  const review = context.reviews.get(id)
  if (review && !onTaken) return joinReview(context, team, review, goal)
  if (current?.status === 'interrupted') {
    const isMeant = !forceNew && !onTaken && isForInterrupted(current, goal.text)
    if (isMeant === 'unclear') return askWhich(context, team, current, goal)
    if (isMeant) return resume(context, team, current, goal)
    abandon(context, current, forceNew ? undefined : '已放弃上次中断的任务，按本次新要求处理。')
  }

  const held = context.heldGoals.get(id)
  // The answer to what the pre-review has found.
  if (held && !forceNew && !onTaken && !isElsewhere(goal, held.projectDir) && !isWholeGoal(goal.text)) {
    return openHeld(context, id, { ...held, text: `${held.text}\n【用户补充要求】${goal.text}` }, goal)
  }
  context.heldGoals.delete(id)
  // Before anybody is told that all is well.
  requireAbleTeam(context, team)
  if (!message.skipPreReview && (forceNew || historyOf(context, id).length === 0)) {
    const feedback = await reviewGoal(context, team, goal)
    workingTeam(context, id)
    if (feedback) return { preReview: true, feedback }
  }
  return open(context, id, goal, { onTaken })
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

/** "不是", to the question whether a goal goes on with the interrupted round, makes it a new one. */
function orderFor({ rounds, heldGoals }: TeamContext, teamId: string, said: string): Order | undefined {
  const wasAsked = heldGoals.has(teamId) && rounds.get(teamId)?.status === 'interrupted'
  return wasAsked && declines(said) ? 'new' : orderIn(said)
}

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

/** A round is given up only when the user wants that. What was said is kept until then. */
function askWhich(context: TeamContext, team: TeamRecord, round: TeamRound, goal: Goal): SubmitAnswer {
  userSays(context, round, goal)
  const held = context.heldGoals.get(team.id)
  context.heldGoals.set(
    team.id,
    held && !isElsewhere(goal, held.projectDir)
      ? { ...goal, text: `${held.text}\n${goal.text}`, attachments: [...held.attachments, ...goal.attachments] }
      : goal,
  )
  const project = projectOf(round)
  const text = isElsewhere(goal, project)
    ? `上次中断的任务「${titleOf(round)}」在另一个项目（${project}）里，还没有完成，这条要求不会并入那里。\n` +
      '回复「新建」就放弃它，在当前项目里执行这条要求；回复「继续执行」就先接着做它。'
    : `上次中断的任务「${titleOf(round)}」还没有完成，这条要求是接着做它吗？\n` +
      '回复「继续执行」就接着做，并带上这条要求；回复「新建」就放弃它，把这条要求当作新任务。'
  pmAnswers(context, team, text)
  return { roundId: round.id, status: round.status }
}
