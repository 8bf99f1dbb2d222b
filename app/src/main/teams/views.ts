/** Teams as the page gets them. Only the detail, which the editors read, has the robot's address. */
import { isActive, type TeamDetail, type TeamRecord, type TeamStateEvent, type TeamSummary } from '../../shared/teams'
import { awakeBegin } from '../../system/awake-time'
import { errorText } from '../../system/util'
import type { TeamContext } from './context'
import { memberName, memberTimeoutMs, type TeamRound, workedMs } from './round'
import { findTeam } from './team-store'

/** For the page, which counts from there on. */
const beginOf = (round: TeamRound): number => Date.now() - workedMs(round)

/**
 * A round can be there without running, so the page gets both. The list of open questions is still
 * the round's own here, and teamDetail copies it with the rest.
 */
function roundViewOf({ rounds }: TeamContext, teamId: string): Pick<TeamDetail, 'running' | 'round'> {
  const round = rounds.get(teamId)
  if (!round) return { running: false, round: null }
  const { id, status, userText, _openQuestions: openQuestions } = round
  const interrupted = status === 'interrupted'
  return {
    running: isActive(round),
    round: { id, status, startedAt: beginOf(round), userText, interrupted, openQuestions },
  }
}

/**
 * A team that is gone still gives an event, with status null, no round and no members, so the page
 * hears of it.
 */
export function emitState(context: TeamContext, teamId: string): void {
  const team = findTeam(context, teamId)
  const event: TeamStateEvent = { teamId, status: team?.status ?? null, round: null, members: [] }
  const round = context.rounds.get(teamId)
  if (team && round) {
    const { id, status } = round
    event.round = {
      id,
      status,
      startedAt: beginOf(round),
      phase: status,
      openQuestions: [...round._openQuestions],
    }
    // A member who hasn't started keeps 0. Only a real time goes through awakeBegin.
    event.members = round.assignments.map(({ memberId, status, revisionRound, startedAt = 0, skippedReason = '' }) => ({
      memberId,
      name: memberName(team, memberId),
      status,
      revisionRound,
      startedAt: startedAt && awakeBegin(startedAt),
      timeoutMs: memberTimeoutMs(round, team.policy),
      skippedReason,
    }))
  }
  // A failing push is logged and goes no further, so the caller's work isn't broken off by it.
  try {
    context.deps.emit('teamState', event)
  } catch (error) {
    context.log(`状态推送失败: ${errorText(error)}`)
  }
}

/**
 * Built from the saved records without findTeam, since no model or member name is shown. The clone
 * keeps nested values such as the policy apart from the stored ones.
 */
export const teamSummaries = (context: TeamContext): TeamSummary[] =>
  context.teams.map(team => {
    const { id, name, system, origin, description, status, createdAt, updatedAt, lastRound, policy } = team
    return {
      ...structuredClone({ id, name, system, origin, description, status, createdAt, updatedAt, lastRound, policy }),
      pmName: team.pm.name,
      memberCount: team.members.length,
      running: roundViewOf(context, id).running,
      isWaiting: context.rounds.get(id)?.status === 'awaiting_confirm',
    }
  })

/**
 * The round's fields are spread after the team's and win over any of the same name. The clone is
 * taken of the finished whole, so nothing in it is shared with the store, the round or the bus.
 */
export const teamDetail = (context: TeamContext, team: TeamRecord): TeamDetail =>
  structuredClone({
    ...team,
    ...roundViewOf(context, team.id),
    roster: context.bus.roster(team),
    busTools: context.bus.tools(),
  })
