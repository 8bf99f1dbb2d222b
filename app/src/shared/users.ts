/** The names of those that refer to something. */
export interface Users {
  agents: string[]
  workflows: string[]
  teams: string[]
  managers: string[]
  flows: string[]
}
