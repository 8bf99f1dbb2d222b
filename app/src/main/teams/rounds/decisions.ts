/** A round that waits for the user. There is no time-out: it ends with a decision, a stop, or the process. */

import type { AwaitedKind } from '../../../shared/teams'
import { trimmed } from '../../../system/util'
import type { TeamContext } from '../context'
import { clearManagerTeamConfirm, relayTeamAwaitingToManager } from '../managers/relays'
import type { Decision, TeamRound } from '../round'
import { pmSays, setStatus } from '../round-chat'

export const CANCELLED: Decision = { accept: false, feedback: '', cancel: true }

/** For a phone, which has no buttons. */
const HOW_TO_ANSWER = '⏳ 等你确认：回复「确认执行」即继续；要调整或回答问题，请直接回复。'

/** The text says what is to be decided, for those who don't see the team's chat. */
export async function awaitPlanConfirm(
  context: TeamContext,
  round: TeamRound,
  kind: AwaitedKind,
  text: string,
): Promise<Decision> {
  if (round.stopped) return CANCELLED
  const decision = new Promise<Decision>(resolve => {
    round._confirm = resolve
  })
  setStatus(context, round, 'awaiting_confirm')
  pmSays(context, round, 'inspect', HOW_TO_ANSWER, { zeroToken: true })
  relayTeamAwaitingToManager(context, round, kind, text)
  return decision.finally(() => clearManagerTeamConfirm(context, round.teamId))
}

export function confirmPlan(context: TeamContext, teamId: string, { accept, feedback, cancel }: Partial<Decision>) {
  const round = context.rounds.get(teamId)
  if (round?.status !== 'awaiting_confirm') throw new Error('当前没有待确认的任务计划')
  decide(round, { accept: Boolean(accept), feedback: trimmed(feedback), cancel: Boolean(cancel) })
  return { roundId: round.id, status: round.status }
}

/** Of a decision and a stop that come together, the first counts. */
export function decide(round: TeamRound, decision: Decision): void {
  const confirm = round._confirm
  round._confirm = undefined
  confirm?.(decision)
}
