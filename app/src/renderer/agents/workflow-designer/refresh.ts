import { API, state } from '../../common'
import { renderToolbarSelects } from '../../tasks/toolbar'

/** Reads the workflows anew, for everything that shows them. */
export async function refreshWorkflows(): Promise<void> {
  const answer = await API.workflowList()
  if (answer.ok) state.workflows = answer.value
  renderToolbarSelects()
}
