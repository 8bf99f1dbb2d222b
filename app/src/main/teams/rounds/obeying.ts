/** An order means the same in every state of the team, and is never planned as a goal. */
import { isActive, type TeamRecord } from '../../../shared/teams'
import { projectRootDir } from '../../tasks/output-folders'
import type { TeamContext } from '../context'
import { declines, type Order } from '../orders'
import { type Goal, projectOf, type TeamRound } from '../round'
import { pmAnswers, userSays } from '../round-chat'
import { answerOf, answerPlan, busyError, type SubmitAnswer, sayToRound, stopByWord } from './adjustment'
import { roundsOf } from './follow-up'
import { historyOf, open, openHeld, resume } from './opening'
import { stopReview } from './pre-review'
import { progressOf } from './progress'
import { rowId } from './rows'
import { abandon } from './stopping'

export function obey(context: TeamContext, team: TeamRecord, order: Order, said: Goal): SubmitAnswer {
  const round = context.rounds.get(team.id)
  const held = context.heldGoals.get(team.id)
  const isRunning = round !== undefined && isActive(round)
  const isInterrupted = round?.status === 'interrupted'
  const goesAhead = order === 'accept' || order === 'resume'
  if (goesAhead && round?.status === 'awaiting_confirm') return answerPlan(context, round, said, '')
  // Before there is a plan, only a rule for the future waits for the user. "算了" refuses that, and stops nothing.
  if (round?.status === 'awaiting_confirm' && !round._plan && declines(said.text))
    return sayToRound(context, round, said)
  if (goesAhead && isInterrupted) return resume(context, team, round, said)
  if (order === 'accept' && held) return openHeld(context, team.id, held, said)
  if (order === 'new') {
    if (isRunning) throw busyError(round)
    const unfinished = isInterrupted || round?.status === 'failed' ? round : undefined
    const goal = held ?? (unfinished && goalOf(unfinished))
    if (isInterrupted) abandon(context, round)
    if (goal) return open(context, team.id, { ...goal, forceNew: true })
  }
  const history = historyOf(context, team.id)
  if (order === 'resume' && !isRunning) {
    const [last] = said.sender ? history : roundsOf(projectRootDir(context.deps), history)
    if (last?.status === 'stopped') {
      const stopped = round && rowId(round) === last.id ? round : last
      return open(context, team.id, { ...said, text: `继续完成：${stopped.userText}`, projectDir: projectOf(stopped) })
    }
  }

  userSays(context, round && (isRunning || isInterrupted) ? round : team, said, isRunning ? { adjust: true } : {})
  if (order === 'stop') stop(context, team, said)
  else pmAnswers(context, team, order === 'new' ? NEW_GOAL_WANTED : progressOf(context, team, history[0]))
  return isRunning ? answerOf(round) : { order }
}

const goalOf = (round: TeamRound) => ({
  text: round.userText,
  attachments: round.attachments,
  projectDir: projectOf(round),
})

const NEW_GOAL_WANTED = '好的。请把新任务的要求写在「新建任务：」后面发送。'

function stop(context: TeamContext, team: TeamRecord, { text }: Goal): void {
  const round = context.rounds.get(team.id)
  const review = context.reviews.get(team.id)
  const wasHeld = context.heldGoals.delete(team.id)
  if (round && isActive(round)) stopByWord(context, round, text)
  else if (review) stopReview(context, team, review)
  else if (round?.status === 'interrupted') abandon(context, round, '已放弃上次中断的任务。')
  else pmAnswers(context, team, wasHeld ? '好的，刚才的任务不再执行。' : '本群当前没有正在执行的任务。')
}
