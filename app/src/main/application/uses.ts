/** Who uses a tool, a flow or a skill. The question before it is deleted names them, since they would lose it unseen. */
import type { Use } from '../../shared/uses'
import type { Services } from '../services'

type Users = Pick<Services, 'agents' | 'workflows' | 'teams' | 'flows' | 'skillTools' | 'skills'>

const named =
  (by: Use['by']) =>
  ({ name }: { name: string }): Use => ({ by, name })

export const usesOfTool = ({ agents, workflows, flows, skillTools, skills }: Users, toolId: string): Use[] => {
  const calls = (nodes: readonly object[]) => nodes.some(node => 'toolId' in node && node.toolId === toolId)
  const installed = new Set(skills.list().map(({ name }) => name))
  return [
    ...agents
      .list()
      .filter(({ toolIds }) => toolIds.includes(toolId))
      .map(named('agent')),
    ...workflows
      .list()
      .filter(({ steps }) => steps.some(({ toolIds }) => toolIds?.includes(toolId)))
      .map(named('workflow')),
    ...flows
      .list()
      .filter(({ nodes }) => calls(nodes))
      .map(named('flow')),
    ...skillTools
      .list()
      .filter(({ skillName, nodes }) => installed.has(skillName) && calls(nodes))
      .map(({ skillName }): Use => ({ by: 'skill', name: skillName })),
  ]
}

export function usesOfSkill({ agents, workflows, teams, skills, skillTools }: Users, skillId: string): Use[] {
  const skill = skills.list().find(({ id }) => id === skillId)
  const has = ({ skillIds }: { skillIds?: readonly string[] }) => skillIds?.includes(skillId) ?? false
  return [
    ...agents.list().filter(has).map(named('agent')),
    ...workflows
      .list()
      .filter(({ steps }) => steps.some(has))
      .map(named('workflow')),
    ...teams.context.teams.filter(({ pm, members }) => has(pm) || members.some(has)).map(named('team')),
    ...(skill ? skillTools.toolsOfScripts(skill.name).map(named('tool')) : []),
  ]
}

/** The skills that it was exported as, and who has them. */
export function usesOfFlow(users: Users, flowId: string): Use[] {
  const names = users.flows.skillsOf(flowId)
  const skills = users.skills.list().filter(({ name }) => names.includes(name))
  return skills.flatMap(skill => [named('skill')(skill), ...usesOfSkill(users, skill.id)])
}
