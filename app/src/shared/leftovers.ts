/** Removed tools, exported flows, replaced skills, files of imported agents, and the log of calls. */
export type LeftoverKind = 'tools' | 'flows' | 'skills' | 'agents' | 'calls'

export interface Leftover {
  kind: LeftoverKind
  count: number
}
