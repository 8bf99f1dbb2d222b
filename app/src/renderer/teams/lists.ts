/** The lists that the dialogs of teams are drawn from. One that can't be had stays as it was. */
import type { TeamSummary } from '../../shared/teams'
import { Choices } from '../agents/agents-modal/choices'
import { API, state } from '../common'

export async function refreshTeams(): Promise<TeamSummary[]> {
  const answer = await API.teamList()
  if (answer.ok) state.teams = answer.value
  return state.teams
}

export async function readLists(): Promise<Choices> {
  const choices = new Choices()
  const [agents, managers] = await Promise.all([
    API.agentList(),
    API.managerList(),
    refreshTeams(),
    choices.load(state, 'models', API.modelList()),
    choices.load(state, 'skills', API.skillList()),
    choices.load(state, 'external', API.externalGet()),
  ])
  if (agents.ok) state.agents = agents.value
  if (managers.ok) state.managers = managers.value
  return choices
}
