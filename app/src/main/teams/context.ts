/** What the modules beside `TeamsService` work with. */

import type { TeamRecord } from '../../shared/teams'
import type { ManagerGroupRecord } from '../../shared/teams/managers'
import type { Log } from '../../system/common'
import type { ScopedRecord } from '../../system/scoped-record'
import type { TeamDependencies } from './dependencies'
import type { HeldGoals } from './held-goals'
import type { ManagerState } from './manager-state'
import type { RoundState } from './round-state'
import type { TeamBus } from './team-bus'

/** One scope's teams and management groups. */
export interface TeamDocument {
  teams: TeamRecord[]
  managers: ManagerGroupRecord[]
}

export interface TeamContext extends RoundState, ManagerState {
  deps: TeamDependencies
  log: Log
  /** Whose teams, groups and chats these are. */
  scope: string
  document: ScopedRecord<TeamDocument>
  /** Of the scope that is current now. Records are replaced, never changed, and only by `saveTeams`. */
  readonly teams: TeamRecord[]
  readonly managers: ManagerGroupRecord[]
  heldGoals: HeldGoals
  /** Publish through `post`, which loads the chat first. */
  bus: TeamBus
  loadedChats: Set<string>
  /** Chats whose record can't be read now. What is said meanwhile joins it as soon as it can. */
  refusedChats: Set<string>
  /** Whether the user knows that chats can't be saved. */
  isRefusalTold: boolean
  pendingSaves: Map<string, NodeJS.Timeout>
}
