import { API, state } from '../../common'
import { renderToolbarSelects } from '../../tasks/toolbar'

/** Reads the agents anew, for everything that shows them. */
export async function refreshAgents(): Promise<void> {
  const answer = await API.agentList()
  if (answer.ok) state.agents = answer.value
  renderToolbarSelects()
}
