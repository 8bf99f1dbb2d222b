/** Somebody who uses an agent, a model, a skill, a tool or a flow. */
export interface Use {
  by: 'agent' | 'workflow' | 'team' | 'manager' | 'flow' | 'skill' | 'tool'
  name: string
}
