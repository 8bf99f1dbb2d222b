/** A round and its team's record, which may be edited, deleted or left behind with its scope while the round runs. */
import type { TeamRecord } from '../../shared/teams'
import type { TeamContext } from './context'
import { MAX_MEMORY_ITEMS, MEMORY_ITEM_CHARS } from './records'
import type { TeamRound } from './round'
import { changeTeam, findTeam, storedTeam } from './team-store'

/** Whether the round may still write into its team's records. */
export const isAtHome = (context: TeamContext, round: TeamRound): boolean =>
  !context.closing.signal.aborted && round.scope === context.scope && storedTeam(context, round.teamId) !== undefined

/** The team as it is now, or as it last was. */
export function teamOf(context: TeamContext, round: TeamRound): TeamRecord {
  if (round.scope === context.scope) round._team = findTeam(context, round.teamId) ?? round._team
  return round._team
}

export function changeOwnTeam(
  context: TeamContext,
  round: TeamRound,
  change: (team: TeamRecord) => Partial<TeamRecord>,
) {
  if (isAtHome(context, round)) changeTeam(context, round.teamId, change(teamOf(context, round)))
}

/** The oldest items make room. */
export function appendMemory(context: TeamContext, round: TeamRound, items: readonly string[]): void {
  if (items.length === 0) return
  const added = items.map(item => item.trim().slice(0, MEMORY_ITEM_CHARS)).filter(Boolean)
  changeOwnTeam(context, round, ({ memory }) => ({
    memory: [...new Set([...memory, ...added])].slice(-MAX_MEMORY_ITEMS),
  }))
}
