/** What would lose an agent or a model that is about to be deleted, for the question before that. */
import type { Users } from '../../shared/users'
import type { Services } from '../services'

type Owners = Pick<Services, 'agents' | 'workflows' | 'teams' | 'flows'>

export function whoUses({ agents, workflows, teams, flows }: Owners, id: string): Users {
  // Ids are unique, so whoever refers to one holds it somewhere, in whatever place of its record.
  const namesIn = (records: readonly { id: string; name: string }[]) =>
    records.filter(record => record.id !== id && JSON.stringify(record).includes(`"${id}"`)).map(({ name }) => name)
  return {
    agents: namesIn(agents.list()),
    workflows: namesIn(workflows.list()),
    teams: namesIn(teams.context.teams),
    managers: namesIn(teams.context.managers),
    flows: namesIn(flows.list()),
  }
}
