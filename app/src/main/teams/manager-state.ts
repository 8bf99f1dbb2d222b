/** What management groups are in the middle of. A restart forgets it. */
import type { ManagerTeamConfirm } from '../../shared/teams/managers'

export interface ManagerDispatch {
  teamId: string
  teamName: string
  task: string
}

export interface ManagerPendingPlan {
  /** The goal. */
  text: string
  plan: string
  dispatches: ManagerDispatch[]
  historyId: string
}

export interface ManagerDispatchRound {
  historyId: string
  /** The rounds that have taken a sub-goal and not reported yet. */
  awaited: Set<string>
  teamCount: number
  /** Names of the teams that have refused their sub-goal, or not ended it well. */
  unfinished: string[]
  /** More teams may follow, so it can't be over yet. */
  isDispatching: boolean
}

export interface ManagerState {
  /** The entries of the goals that were given since the start. */
  managerGoals: Set<string>
  /** By group. */
  managerPending: Map<string, ManagerPendingPlan>
  /** By team round: the group that it reports to. */
  managerDispatch: Map<string, string>
  /** By group: its latest dispatch. */
  managerRound: Map<string, ManagerDispatchRound>
  /** By group, then by team. */
  managerTeamConfirms: Map<string, Map<string, ManagerTeamConfirm>>
}

export const createManagerState = (): ManagerState => ({
  managerGoals: new Set(),
  managerPending: new Map(),
  managerDispatch: new Map(),
  managerRound: new Map(),
  managerTeamConfirms: new Map(),
})
