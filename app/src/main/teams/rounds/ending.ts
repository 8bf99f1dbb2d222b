/** The one end of a round, whichever way it has gone. */
import { errorText } from '../../../system/util'
import { flushLog } from '../chat-logs'
import type { TeamContext } from '../context'
import { ringBack } from '../managers/relays'
import type { TeamRound } from '../round'
import { showState } from '../round-chat'
import { changeOwnTeam } from '../round-home'
import { clearRound } from './checkpoint'
import { forgetOwedRow, historyEntryOf, withRow } from './rows'

export function endRound(context: TeamContext, round: TeamRound): void {
  if (round._recorded || context.closing.signal.aborted) return
  round._recorded = true
  // A row in the task list must not outlive the messages that tell how the round has ended.
  flushLog(context, round.teamId)
  try {
    changeOwnTeam(context, round, team => withRow(team, historyEntryOf(round)))
    forgetOwedRow(context, round)
  } catch (error) {
    context.log(`任务清单保存失败: ${errorText(error)}`)
  }
  clearRound(context, round)
  ringBack(context, round)
  showState(context, round)
  // After whoever still works on the end of this one.
  const next = context.managerQueues.get(round.teamId)?.shift()
  if (next) setImmediate(next)
}
