/** Somebody who uses a tool, a flow or a skill. */
export interface Use {
  by: 'agent' | 'workflow' | 'team' | 'flow' | 'skill' | 'tool'
  name: string
}
