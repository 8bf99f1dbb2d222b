/** A round that waits for the user. There is no time-out: it ends with a decision, a stop, or the process. */

import type { AwaitedKind } from '../../../shared/teams'
import { answeredChoice, YES_OR_NO } from '../../../system/choices'
import { trimmed } from '../../../system/util'
import { askBack } from '../calls/asking-back'
import type { TeamContext } from '../context'
import { clearManagerTeamConfirm, relayTeamAwaitingToManager } from '../managers/relays'
import { confirmationIn, isWholeGoal, orderIn } from '../orders'
import type { Decision, TeamFile, TeamRound } from '../round'
import { pmSays, setStatus } from '../round-chat'
import { saveRoundNow } from './checkpoint'

export const CANCELLED: Decision = { accept: false, feedback: '', cancel: true }

/** The answer to a plan's questions of whoever just wants it carried out. */
export const LEFT_TO_MANAGER = '没有回答的不明确项，由项目经理按最稳妥的理解决定。'

/** For a phone, which has no buttons. */
const HOW_TO_ANSWER = '⏳ 等你确认：回复「确认执行」即继续；要调整或回答问题，请直接回复。'

/** The text says what is to be decided, for those who don't see the team's chat. */
export async function awaitPlanConfirm(
  context: TeamContext,
  round: TeamRound,
  kind: AwaitedKind,
  text: string,
  files: readonly TeamFile[] = [],
): Promise<Decision> {
  if (round.stopped) return CANCELLED
  const decision = new Promise<Decision>(resolve => {
    round._confirm = resolve
  })
  setStatus(context, round, 'awaiting_confirm')
  pmSays(context, round, 'inspect', HOW_TO_ANSWER, { zeroToken: true })
  relayTeamAwaitingToManager(context, round, kind, text, files)
  const decided = await decision.finally(() => clearManagerTeamConfirm(context, round.teamId))
  const isRemark = !decided.accept && decided.feedback !== ''
  // A kill in the meantime must not lose it: what a manager has written first is never shown again.
  if (isRemark && kind === 'pmFirst') round._pmFirstFeedback = decided.feedback
  const isStop = isRemark && goesOnWithRemarks(kind) && (await isStopInWords(context, round, text, decided))
  return isStop ? CANCELLED : decided
}

/** A plan is made anew with them, and whoever makes it knows a stop. A rule for the future only waits. */
const goesOnWithRemarks = (kind: AwaitedKind): boolean => kind === 'pmFirst' || kind === 'contract'

const IS_STOP = { field: '停止', words: YES_OR_NO }

async function isStopInWords(
  context: TeamContext,
  round: TeamRound,
  text: string,
  { feedback }: Decision,
): Promise<boolean> {
  if (isWholeGoal(feedback)) return false
  // It waits no longer: a second answer would be lost.
  setStatus(context, round, 'running')
  saveRoundNow(context, round)
  const ask = askBack(context, round, '过程调整评估', text, feedback)
  const question = '用户的这句话只是要求停止或暂停、不再做下去，没有别的要求，是吗？请只回答：是 或 否'
  return answeredChoice(await ask(question).catch(() => ''), IS_STOP) === 'yes' || round.stopped
}

export function confirmPlan(
  context: TeamContext,
  teamId: string,
  { accept, feedback, cancel, isTyped = !accept }: Partial<Decision>,
) {
  const round = context.rounds.get(teamId)
  if (round?.status !== 'awaiting_confirm') throw new Error('当前没有待确认的任务计划')
  const said = trimmed(feedback)
  // Typed in place of a remark, an order is one all the same.
  const order = accept ? undefined : orderIn(said)
  const added = accept ? said : order === 'resume' ? '' : confirmationIn(said)
  decide(round, {
    accept: added !== undefined,
    feedback: added ?? said,
    cancel: Boolean(cancel) || order === 'stop',
    isTyped,
  })
  return { roundId: round.id, status: round.status }
}

/** Of a decision and a stop that come together, the first counts. */
export function decide(round: TeamRound, decision: Decision): void {
  const confirm = round._confirm
  round._confirm = undefined
  confirm?.(decision)
}
