/** An order means the same in every state of the team, and is never planned as a goal. */
import { isActive, type TeamRecord } from '../../../shared/teams'
import { projectRootDir } from '../../tasks/files/output-folders'
import type { TeamContext } from '../context'
import { declines, type Order } from '../orders'
import { type Goal, goalOf, projectOf, restOf, type TeamRound } from '../round'
import { pmAnswers, userSays } from '../round-chat'
import { answerOf, answerPlan, busyError, type SubmitAnswer, sayToRound, stopByWord } from './adjustment'
import { roundsOf } from './follow-up'
import { historyOf, open, openHeld, resume } from './opening'
import { progressOf } from './progress'
import { rowId } from './rows'
import { abandon, stopReview } from './stopping'

interface Given {
  order: Order
  said: Goal
  round: TeamRound | undefined
}

/** Answers nothing where there is nothing of its kind to do. */
type Step = (context: TeamContext, team: TeamRecord, given: Given) => SubmitAnswer | undefined

/**
 * Tries the waiting question first, then the step that suits the order, and the first answer wins.
 * Where both return undefined, stopOrTell answers.
 */
export function obey(context: TeamContext, team: TeamRecord, order: Order, said: Goal): SubmitAnswer {
  const given = { order, said, round: context.rounds.get(team.id) }
  // A 'stop' gets goAhead too, which declines it at once. Unless a waiting question takes it, it
  // ends in stopOrTell.
  const steps: Step[] = [answerQuestion, order === 'new' ? beginAnew : goAhead]
  for (const step of steps) {
    const answer = step(context, team, given)
    if (answer) return answer
  }
  return stopOrTell(context, team, given)
}

const goesAhead = (order: Order): boolean => order === 'accept' || order === 'resume'

/**
 * Here 'accept' and 'resume' mean the same: both answer the plan. Once there is a plan, other
 * orders get undefined and pass to the next step.
 */
const answerQuestion: Step = (context, _team, { order, said, round }) => {
  if (round?.status !== 'awaiting_confirm') return undefined
  if (goesAhead(order)) return answerPlan(context, round, said, '')
  // Before there is a plan, only a rule for the future waits for the user. "算了" refuses that, and stops nothing.
  return !round._plan && declines(said.text) ? sayToRound(context, round, said) : undefined
}

const beginAnew: Step = (context, team, { said, round }) => {
  if (round && isActive(round)) throw busyError(round)
  const isUnfinished = round?.status === 'interrupted' || round?.status === 'failed'
  // A held goal goes before that of the unfinished round. The round's goal is read here because it
  // is abandoned next.
  const goal = context.heldGoals.get(team.id) ?? (isUnfinished ? goalOf(round) : undefined)
  if (round?.status === 'interrupted') abandon(context, round)
  // With forceNew, open leaves out the previous round and the earlier goals. Without a goal,
  // undefined passes to stopOrTell, which asks for one.
  return goal && open(context, team.id, { ...goal, forceNew: true }, { said })
}

/**
 * Looks for work in a fixed order: the interrupted round, the held goal, then the newest row of
 * the history.
 */
const goAhead: Step = (context, team, { order, said, round }) => {
  if (!goesAhead(order) || (round && isActive(round))) return undefined
  if (round?.status === 'interrupted') return resume(context, team, round, said)
  const held = context.heldGoals.get(team.id)
  // An 'accept' takes a held goal even if it has a problem; a 'resume' leaves such a goal alone
  // and looks on in the history.
  if (held && (order === 'accept' || !held.problem)) return openHeld(context, team.id, held, said)
  if (order === 'accept') return undefined
  const history = historyOf(context, team.id)
  const [last] = said.sender ? history : roundsOf(projectRootDir(context.deps), history)
  // Rows of earlier versions say it by their status alone.
  if (!last?.isUnfinished && last?.status !== 'stopped') return undefined
  // While the newest row belongs to the round in memory, that round is used in its place;
  // otherwise the row itself tells what was left to do.
  const stopped = round && rowId(round) === last.id ? round : last
  return open(context, team.id, { ...said, text: restOf(stopped), projectDir: projectOf(stopped) }, { said })
}

const NEW_GOAL_WANTED = '好的。请把新任务的要求写在「新建任务：」后面发送。'

/** Stops what there is, or tells how far it is. */
function stopOrTell(context: TeamContext, team: TeamRecord, { order, said, round }: Given): SubmitAnswer {
  const [last] = historyOf(context, team.id)
  const isRunning = round !== undefined && isActive(round)
  const isTheirs = isRunning || round?.status === 'interrupted'
  // Comes before the stop or the reply, so that the chat keeps its order. An interrupted round
  // still gets the words itself; with one that is over, they go to the team.
  userSays(context, isTheirs ? round : team, said, isRunning ? { adjust: true } : {})
  if (order === 'stop') stop(context, team, said)
  else pmAnswers(context, team, order === 'new' ? NEW_GOAL_WANTED : progressOf(context, team, last))
  return isRunning ? answerOf(round) : { order }
}

function stop(context: TeamContext, team: TeamRecord, { text }: Goal): void {
  const round = context.rounds.get(team.id)
  // Dropped whatever else is stopped below. The result matters only for the last reply, when there
  // was nothing but a held goal to stop.
  const wasHeld = context.heldGoals.delete(team.id)
  if (round && isActive(round)) stopByWord(context, round, text)
  else if (stopReview(context, team.id)) return
  else if (round?.status === 'interrupted') abandon(context, round, '已放弃上次中断的任务。')
  else pmAnswers(context, team, wasHeld ? '好的，刚才的任务不再执行。' : '本群当前没有正在执行的任务。')
}
