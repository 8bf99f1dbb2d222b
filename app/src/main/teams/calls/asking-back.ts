/** The second question to a project manager: for one word of a reply that wasn't clear. It costs little, and needs no rules. */
import { truncate } from '../../../system/util'
import type { TeamContext } from '../context'
import { lines } from '../prompts/lines'
import type { TeamRound } from '../round'
import { pmTask } from './pm-call'

const QUOTED_CHARS = 4000

export const secondQuestion = (userWords: string, reply: string, question: string): string =>
  lines(
    `【用户的要求】${truncate(userWords, QUOTED_CHARS)}`,
    `【你刚才的回复】\n${truncate(reply, QUOTED_CHARS)}`,
    `【补问】${question}`,
  )

/** `purpose` is that of the first question. */
export const askBack =
  (context: TeamContext, round: TeamRound, purpose: string, reply: string, userWords = round.userText) =>
  async (question: string): Promise<string> =>
    (await pmTask(context, round, { purpose, body: secondQuestion(userWords, reply, question), isBare: true })).text
