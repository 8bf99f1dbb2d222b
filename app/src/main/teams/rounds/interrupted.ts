/** What is said while a round is interrupted may be meant for it. */
import { isWholeGoal, resumes, startsOver, withoutGoingOn } from '../orders'
import type { TeamRound } from '../round'
import { isPlainlyNew, refersBack } from './follow-up'

/** `unclear` where only the user can say. */
export function isForInterrupted(round: TeamRound, text: string): boolean | 'unclear' {
  return resumes(text, round.userText) || (mayBeAbout(round, text) && 'unclear')
}

/** Whether a text may want something changed in the interrupted work, or answer the plan that waited for the user. */
function mayBeAbout({ _plan, assignments }: TeamRound, text: string): boolean {
  if (isPlainlyNew(text) || startsOver(text)) return false
  const wasAsking = _plan !== null && assignments.length === 0
  return (wasAsking && !isWholeGoal(text)) || refersBack(withoutGoingOn(text))
}
