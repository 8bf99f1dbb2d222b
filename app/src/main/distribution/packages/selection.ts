/** From what the user has ticked to all that must travel with it. In a package, skills go by their names. */
import type { AgentRecord } from '../../../shared/agents'
import type { PackageSelection } from '../../../shared/distribution'
import type { ExportedTeam } from '../../../shared/teams'
import type { AgentsService } from '../../agents'
import type { SkillsService } from '../../skills'
import type { TeamsService } from '../../teams'

export interface Registries {
  skills: Pick<SkillsService, 'list' | 'getSkillDirsForNames' | 'importSystemSkills' | 'idsInPackages' | 'idOf'>
  agents: Pick<AgentsService, 'list' | 'importSystemAgents'>
  teams: Pick<TeamsService, 'list' | 'getSystemTeamsForExport' | 'importSystemTeams'>
}

export interface ResolvedSelection {
  skillEntries: { name: string; dir: string }[]
  skillNames: string[]
  agents: AgentRecord[]
  teams: ExportedTeam[]
}

export const isPlainFolderName = (name: unknown): name is string =>
  typeof name === 'string' && !/^\.{0,2}$|[\\/:]/.test(name.trim())

const textsIn = (list: unknown): string[] => (Array.isArray(list) ? list.map(String) : [])

export function resolveSelection(
  { skills, agents, teams }: Registries,
  selection?: PackageSelection,
): ResolvedSelection {
  const nameOfId = new Map(skills.list().map(({ id, name }) => [id, name]))
  const wanted = new Set(textsIn(selection?.skillNames))
  /** Takes its skills along. */
  const packed = <Holder extends { skillIds: string[] }>(holder: Holder): Holder => {
    const skillIds = textsIn(holder.skillIds).map(id => nameOfId.get(id) ?? id)
    for (const name of skillIds) wanted.add(name)
    return { ...holder, skillIds }
  }
  const chosen = <Item extends { id: string }>(ids: unknown, items: Item[]): Item[] =>
    [...new Set(textsIn(ids))].flatMap(wantedId => items.filter(({ id }) => id === wantedId))

  const allAgents = agents.list()
  const ticked = chosen(
    selection?.agentIds,
    allAgents.filter(({ system }) => system),
  ).map(packed)
  const packedTeams = chosen(selection?.teamIds, teams.getSystemTeamsForExport()).map(team => ({
    ...team,
    pm: packed(team.pm),
    members: team.members.map(packed),
  }))
  const memberIds = packedTeams.flatMap(({ members }) => members.map(({ agentId }) => agentId))
  const members = chosen(
    memberIds,
    allAgents.filter(agent => !ticked.some(({ id }) => id === agent.id)),
  ).map(packed)

  const skillEntries = skills.getSkillDirsForNames([...wanted].filter(isPlainFolderName))
  return {
    skillEntries,
    skillNames: skillEntries.map(({ name }) => name),
    // Where they came from is this machine's affair.
    agents: [...ticked, ...members].map(({ arrival: _arrival, ...agent }) => agent),
    teams: packedTeams,
  }
}
