/** What the rounds of all teams share while the application runs. */
import type { TeamLiveEvent } from '../../shared/teams'
import type { Goal, TeamAssignment, TeamRound } from './round'

export interface TaskEnd {
  status: 'done' | 'failed' | 'stopped' | 'timeout'
  error: string
}

/** A task without an assignment is the project manager's. */
export interface TaskOwner {
  round: TeamRound
  /** As it was when the task began: another member may have taken it over since. */
  assignment?: Pick<TeamAssignment, 'id' | 'memberId'>
}

export interface LiveBuffer {
  event: TeamLiveEvent
  pushedAt: number
  pushedLength: number
}

/** A goal that is being looked at before its round begins. What is said meanwhile joins it. */
export interface Review {
  goal: Goal
  taskId: string | null
  isStopped: boolean
}

export interface RoundState {
  /** By team. One that has ended stays until the next replaces it. */
  rounds: Map<string, TeamRound>
  /** By team. */
  reviews: Map<string, Review>
  /** These three by task. */
  waiters: Map<string, { resolve(end: TaskEnd): void; cancelTimer(): void }>
  taskOwner: Map<string, TaskOwner>
  liveBuf: Map<string, LiveBuffer>
  /** The members' tasks that run now, and who runs them. */
  agentUsage: Map<string, { agentId: string; teamId: string; teamName: string; memberName: string }>
  /** Aborted when the application ends. No round moves after that, so that each can be resumed. */
  closing: AbortController
}

export const createRoundState = (): RoundState => ({
  rounds: new Map(),
  reviews: new Map(),
  waiters: new Map(),
  taskOwner: new Map(),
  liveBuf: new Map(),
  agentUsage: new Map(),
  closing: new AbortController(),
})

/** A stopped round may still be ending when the team has its next one. */
export const isCurrent = ({ rounds }: Pick<RoundState, 'rounds'>, round: TeamRound): boolean =>
  rounds.get(round.teamId) === round
