/** What management groups are in the middle of. A restart forgets it. */
import type { DeliveredFile, ManagerTeamConfirm } from '../../shared/teams/managers'
import type { Sender, TeamFile } from './round'

/** What a sub-goal is about: something new, what its team has delivered last, or what that works on now. */
export type Basis = 'new' | 'last' | 'running'

export interface ManagerDispatch {
  teamId: string
  teamName: string
  task: string
  basis: Basis
  /** Those of other teams that it needs. */
  files: TeamFile[]
}

export interface ManagerPendingPlan {
  /** The goal. */
  text: string
  plan: string
  dispatches: ManagerDispatch[]
  /** Parts for teams that the group doesn't have. Nobody does them. */
  undone: UndonePart[]
  /** The goal wants one document of all its parts. */
  isOneFile: boolean
  historyId: string
  sender?: Sender
  /** The project that was open when it was given. Its teams work there, whatever the user has open by then. */
  projectDir: string
}

export interface UndonePart {
  teamName: string
  task: string
}

/** One goal that has been handed out. */
export interface ManagerDispatchRound {
  groupId: string
  historyId: string
  /** The rounds that have taken a sub-goal and not reported yet. */
  awaited: Set<string>
  /** Of those that have taken one. */
  teamCount: number
  reportedCount: number
  /** Names of the teams that have refused their sub-goal, or not ended it well. */
  unfinished: string[]
  /** What they have delivered. */
  files: DeliveredFile[]
  isOneFile: boolean
  /** Some of them were never asked. */
  hasRefusals?: boolean
  /** More teams may follow, so it can't be over yet. */
  isDispatching: boolean
  /** What still waits for its team doesn't begin. */
  isStopped?: boolean
}

/** The manager's call that splits a goal. It has no task yet while its request is put together. */
export interface RunningAnalysis {
  groupId: string
  taskId: string | null
  isStopped: boolean
}

export interface ManagerState {
  /** The entries of the goals that were given since the start. */
  managerGoals: Set<string>
  /** By group. */
  managerPending: Map<string, ManagerPendingPlan>
  /** By team round: the group that it reports to. */
  managerDispatch: Map<string, string>
  managerRounds: Set<ManagerDispatchRound>
  managerAnalyses: Set<RunningAnalysis>
  /** By team: sub-goals that begin when the one before has ended. */
  managerQueues: Map<string, (() => void)[]>
  /** By group, then by team. */
  managerTeamConfirms: Map<string, Map<string, ManagerTeamConfirm>>
}

export const createManagerState = (): ManagerState => ({
  managerGoals: new Set(),
  managerPending: new Map(),
  managerDispatch: new Map(),
  managerRounds: new Set(),
  managerAnalyses: new Set(),
  managerQueues: new Map(),
  managerTeamConfirms: new Map(),
})
