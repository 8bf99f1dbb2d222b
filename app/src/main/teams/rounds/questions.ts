/** A mere question about work that waits for the user, before its round or in the middle of it, joins none of it. */
import { isActive, type TeamRecord } from '../../../shared/teams'
import { errorText } from '../../../system/util'
import { ableTeam } from '../able-members'
import { askAside } from '../calls/aside'
import { secondQuestion } from '../calls/asking-back'
import type { TeamContext } from '../context'
import type { HeldGoal } from '../held-goals'
import { isWholeGoal, mayAsk, resumes } from '../orders'
import { adjustmentRequest } from '../prompts/planning'
import { pmPrompt } from '../prompts/pm-frame'
import { type Goal, goalOf, isFromAnother } from '../round'
import { isElsewhere } from './adjustment'
import { readAdjustment } from './adjustment-reply'
import { progressOf } from './progress'

/** Nothing for what wants more, and for what can't be judged. The question may be whether to stop. */
export async function answerToQuestion(
  context: TeamContext,
  team: TeamRecord,
  said: Goal,
): Promise<{ answer: string } | 'stop' | undefined> {
  const waiting = waitingGoal(context, team.id)
  // These checks cost no model call. Whatever asks for a new start, isn't phrased as a possible
  // question or is a whole goal by itself is left to the caller.
  if (!waiting || said.forceNew || !mayAsk(said.text) || isWholeGoal(said.text)) return undefined
  // An answer that resumes the work, or words meant for another project, are no question about
  // this goal.
  if (resumes(said.text, waiting.text) === true || isElsewhere(said, waiting.projectDir)) return undefined
  if (waiting.sender && isFromAnother(waiting, said)) return undefined
  // What the pre-review objected to stands in for the open question, so a user asking about it can
  // be answered.
  const about = { goal: waiting.text, openQuestions: waiting.problem ? [waiting.problem] : [], isFromAnother: false }
  // No last round is passed: with a waiting goal, progressOf answers from the review, the held
  // goal or the interrupted round before it would look at one.
  const body = adjustmentRequest(said.text, progressOf(context, team, undefined), about)
  const ask = (message: string) => askAside(context, team, { message, userWords: said.text, purpose: '过程调整评估' })
  try {
    const reply = await ask(pmPrompt(ableTeam(context, team), body))
    const askBack = (question: string) => ask(secondQuestion(said.text, reply, question))
    const { action, summary } = await readAdjustment(said.text, reply, askBack)
    if (action === 'stop') return 'stop'
    // A question without a usable answer is treated like any other action: the caller gets nothing
    // and handles the message itself.
    return action === 'question' && summary ? { answer: summary } : undefined
  } catch (error) {
    // A failed call isn't passed on, so the user's message still takes the usual way.
    context.log(`过程调整评估失败: ${errorText(error)}`)
    return undefined
  }
}

/**
 * An active round means that nothing waits here. An interrupted round comes first, then the goal
 * in review, then the held one.
 */
function waitingGoal({ rounds, reviews, heldGoals }: TeamContext, teamId: string): HeldGoal | undefined {
  const round = rounds.get(teamId)
  if (round && isActive(round)) return undefined
  return round?.status === 'interrupted' ? goalOf(round) : (reviews.get(teamId)?.goal ?? heldGoals.get(teamId))
}
