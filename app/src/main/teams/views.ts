/** Teams as the page gets them. Only the detail, which the editors read, has the robot's address. */
import type { ManagerSummary, TeamDetail, TeamRecord, TeamSummary } from '../../shared/teams'
import type { TeamContext } from './context'
import { roundViewOf } from './upcoming'

export const teamSummaries = (context: TeamContext): TeamSummary[] =>
  context.teams.map(team => {
    const { id, name, system, origin, description, status, createdAt, updatedAt, lastRound, policy } = team
    return {
      ...structuredClone({ id, name, system, origin, description, status, createdAt, updatedAt, lastRound, policy }),
      pmName: team.pm.name,
      memberCount: team.members.length,
      running: roundViewOf(context, id).running,
    }
  })

export const teamDetail = (context: TeamContext, team: TeamRecord): TeamDetail =>
  structuredClone({
    ...team,
    ...roundViewOf(context, team.id),
    roster: context.bus.roster(team),
    busTools: context.bus.tools(),
  })

export const managerSummaries = ({ managers }: TeamContext): ManagerSummary[] =>
  managers.map(({ id, name, manager, pmTeams, createdAt, updatedAt }) => ({
    id,
    name,
    managerName: manager?.name ?? '',
    pmTeamCount: pmTeams.length,
    createdAt,
    updatedAt,
  }))
