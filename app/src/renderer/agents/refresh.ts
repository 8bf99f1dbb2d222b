/** Agents and workflows, read anew for everything that shows them. */
import { API, state } from '../common'
import { renderToolbarSelects } from '../tasks/toolbar'

export async function refreshAgents(): Promise<void> {
  const answer = await API.agentList()
  if (answer.ok) state.agents = answer.value
  renderToolbarSelects()
}

export async function refreshWorkflows(): Promise<void> {
  const answer = await API.workflowList()
  if (answer.ok) state.workflows = answer.value
  renderToolbarSelects()
}
