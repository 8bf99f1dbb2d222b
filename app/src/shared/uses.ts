/** Somebody who uses an agent, a model, a skill, a tool, a flow or an external resource. */
export interface Use {
  by: 'agent' | 'workflow' | 'team' | 'manager' | 'flow' | 'skill' | 'tool'
  name: string
}
