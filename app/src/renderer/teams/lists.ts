/** The lists that the dialogs of teams are drawn from. One that can't be had stays as it was. */
import type { TeamSummary } from '../../shared/teams'
import { Choices } from '../agents/agents-modal/choices'
import { $, API, answerOf, state } from '../common'

export async function refreshTeams(): Promise<TeamSummary[]> {
  const answer = await answerOf(API.teamList(), '')
  if (answer.ok) state.teams = answer.value
  $('#menu [data-page=teams]').dataset.waiting = String(state.teams.filter(({ isWaiting }) => isWaiting).length)
  return state.teams
}

/** Never fails: when a request can't even be sent, the dialog opens with what the page knows. */
export async function readLists(): Promise<Choices> {
  const choices = new Choices()
  const asked = [API.agentList(), API.managerList(), API.modelList(), choices.loadSkills(), API.externalGet()] as const
  const [answers] = await Promise.all([Promise.all(asked).catch(() => undefined), refreshTeams()])
  if (!answers) return choices
  const [agents, managers] = answers
  const [, , models, , external] = asked
  if (agents.ok) state.agents = agents.value
  if (managers.ok) state.managers = managers.value
  await Promise.all([choices.load(state, 'models', models), choices.load(state, 'external', external)])
  return choices
}
