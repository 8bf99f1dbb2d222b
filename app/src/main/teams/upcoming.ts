/** What the registry asks of rounds. There are none yet, so there is never one to find. */
import type { TeamDetail, TeamRecord } from '../../shared/teams'
import type { TeamContext } from './context'
import { findTeam } from './team-store'

export const roundViewOf = (_context: TeamContext, _teamId: string): Pick<TeamDetail, 'running' | 'round'> => ({
  running: false,
  round: null,
})

export function emitState(context: TeamContext, teamId: string): void {
  context.deps.emit('teamState', {
    teamId,
    status: findTeam(context, teamId)?.status ?? null,
    round: null,
    members: [],
  })
}

export function recoverRounds(_context: TeamContext): void {}

/** Once in a run, the chat is told that its round can be resumed. */
export function tellInterrupted(_context: TeamContext, _team: TeamRecord): void {}

export function stopRoundInternal(_context: TeamContext, _team: TeamRecord, _notice: string): void {}

export function stopLeavingMember(_context: TeamContext, _team: TeamRecord, _memberId: string): void {}

export function dropRound(_context: TeamContext, _teamId: string): void {}

/** Before the scope changes. */
export function leaveRounds(_context: TeamContext): void {}
