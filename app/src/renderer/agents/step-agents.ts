/** Agents that can work on a step, in a workflow, a team or a task of several agents. Those that make pictures or videos only run by themselves. */
import { state } from '../common'

/** With the one that was chosen before, so that nothing else shows in its place. */
export const stepAgents = (chosen?: string) =>
  state.agents.filter(({ id, modelKind }) => id === chosen || (modelKind !== 'image' && modelKind !== 'video'))
