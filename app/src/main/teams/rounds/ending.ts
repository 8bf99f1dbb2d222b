/** The one end of a round, whichever way it has gone. */
import type { TeamHistoryEntry } from '../../../shared/teams'
import { errorText, randomHex, truncate } from '../../../system/util'
import { flushLog } from '../chat-logs'
import type { TeamContext } from '../context'
import { ringBack } from '../managers/relays'
import { MAX_HISTORY } from '../records'
import { showState } from './chat'
import { clearRound } from './checkpoint'
import { changeOwnTeam } from './home'
import type { TeamRound } from './round'

export const historyEntryOf = (round: TeamRound): TeamHistoryEntry => ({
  id: `h_${randomHex(10)}`,
  userText: truncate(round.userText, 120),
  status: round.status,
  memberCount: round.assignments.length,
  pmCalls: round.pmCalls,
  tokens: round.totalTokens || round.pmTokens.total,
  finalFile: round._finalFile,
  at: Date.now(),
})

export function endRound(context: TeamContext, round: TeamRound): void {
  if (round._recorded || context.closing.signal.aborted) return
  round._recorded = true
  // A row in the task list must not outlive the messages that tell how the round has ended.
  flushLog(context, round.teamId)
  const entry = historyEntryOf(round)
  try {
    changeOwnTeam(context, round, ({ history }) => ({
      history: [entry, ...history].slice(0, MAX_HISTORY),
      lastRound: { at: entry.at, status: entry.status, summary: truncate(round.userText, 60) },
    }))
  } catch (error) {
    context.log(`任务清单保存失败: ${errorText(error)}`)
  }
  clearRound(context, round)
  ringBack(context, round)
  showState(context, round)
}
