/**
 * Who uses an agent, a model, a skill, a tool, a flow or an external resource. The question before it is deleted names
 * them, since they would lose it unseen.
 */
import type { Use } from '../../shared/uses'
import type { Services } from '../services'

type Users = Pick<Services, 'agents' | 'workflows' | 'teams' | 'flows' | 'skillTools' | 'skills' | 'tools'>

export function usesOf(users: Users, id: string): Use[] {
  const { agents, workflows, teams, flows, skillTools } = users
  const skills = users.skills.list()
  const isInstalled = (skillName: string) => skills.some(({ name }) => name === skillName)
  // The tools that were imported from a plug-in go with it.
  const imported = users.tools.list().filter(({ runtime, mcp }) => runtime === 'mcp' && mcp?.pluginId === id)
  const ids = [id, ...imported.map(tool => tool.id)]
  // Ids are unique, so whoever refers to one holds it somewhere, in whatever place of its record.
  const among = (by: Use['by'], records: readonly { id?: string; name: string }[]): Use[] =>
    records
      .filter(record => record.id !== id)
      .filter(record => {
        const text = JSON.stringify(record)
        return ids.some(each => text.includes(`"${each}"`))
      })
      .map(({ name }) => ({ by, name }))
  const skill = skills.find(other => other.id === id)
  const exported = flows.skillsOf(id)
  return [
    ...among('agent', agents.list()),
    ...among('workflow', workflows.list()),
    ...among('team', teams.context.teams),
    ...among('manager', teams.context.managers),
    ...among('flow', flows.list()),
    ...among(
      'skill',
      skillTools.list().flatMap(({ skillName: name, nodes }) => (isInstalled(name) ? { name, nodes } : [])),
    ),
    ...imported.map(({ name }): Use => ({ by: 'tool', name })),
    ...(skill ? skillTools.toolsOfScripts(skill.name) : []).map(({ name }): Use => ({ by: 'tool', name })),
    // A flow is used by the skills that it was exported as, and by all who have these.
    ...skills
      .filter(({ name }) => exported.includes(name))
      .flatMap((made): Use[] => [{ by: 'skill', name: made.name }, ...usesOf(users, made.id)]),
  ]
}
