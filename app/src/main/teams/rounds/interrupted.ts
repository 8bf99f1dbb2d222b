/** What is said while a round is interrupted may be meant for it. */
import { isWholeGoal, resumes, startsOver } from '../orders'
import type { TeamRound } from '../round'

/** `unclear` where only the user can say. Whoever names a whole new piece of work, or wants to start over, has said it. */
export function isForInterrupted(round: TeamRound, text: string): boolean | 'unclear' {
  return resumes(text, round.userText) || (!isWholeGoal(text) && !startsOver(text) && 'unclear')
}
