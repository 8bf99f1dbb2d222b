/** One goal on its way through a team. */

import { dirname } from 'node:path'
import type { Attachment, MovedWork, TokenUsage } from '../../shared/tasks'
import type {
  AssignmentStatus,
  RoundStatus,
  TeamHistoryEntry,
  TeamMember,
  TeamPolicy,
  TeamRecord,
} from '../../shared/teams'
import type { BridgeType } from '../../shared/teams/chat-bridge'
import { awakeMs } from '../../system/awake-time'
import { randomHex, truncate } from '../../system/util'

type Tokens = Omit<TokenUsage, 'estimated'>

export interface TeamFile {
  path: string
  name: string
}

/**
 * What becomes of a member's files: a part of the document, remarks on it, the whole of it put together or gone over, or a
 * file of its own, such as a summary, which changes nothing.
 */
export type Makes = 'chapter' | 'remarks' | 'whole' | 'apart'

export const goesIntoDocument = ({ makes }: Pick<PlannedAssignment, 'makes'>): boolean =>
  makes !== 'remarks' && makes !== 'apart'

/** One member's share of the work, as the plan has it. */
export interface PlannedAssignment {
  id: string
  memberId: string
  task: string
  /** A chapter where the plan doesn't say. */
  makes?: Makes
  /** Which places of the last deliverable it changes. Without it all, with none it only adds to that. */
  changes?: string[]
  /** Members whose files it builds on. */
  dependsOn: string[]
  deliverables: string[]
  scope: string
  forbidden: string[]
  estimate: string
  note: string
}

export interface TeamAssignment extends PlannedAssignment {
  /** It writes the contract that all others follow. */
  contract?: boolean
  status: AssignmentStatus
  /** Redos so far. */
  revisionRound: number
  attempts: number
  /** The same through all its redos by one member. */
  taskId: string | null
  /** Who had it before, if the user has wanted another. */
  formerMembers?: string[]
  /** Below the round's. Whatever lies in it is this assignment's work. */
  folder?: string
  /** How it has found the files that it may change where they are. */
  found?: Record<string, string>
  /** What lay beside its folder when it began. */
  seen?: string[]
  resultText: string
  artifacts: TeamFile[]
  /** Those of them that hold what it has answered. */
  answerFiles?: string[]
  /**
   * A copy of a document with the passages changed that each of its runs has answered as `pairs`. Once it is joined, the
   * document has them too.
   */
  changed?: { path: string; pairs: string[]; unplaced: string[]; isJoined?: true }
  /** There are so many more, of which only the newest are listed. */
  unlistedFiles: number
  tokens: Tokens | null
  /** Its task was stopped to be done again with this. */
  pendingCorrection: string
  /** The member alone was stopped, or has left the team. */
  aborted: boolean
  startedAt?: number
  finishedAt?: number
  skippedReason?: string
  failedReason?: string
  prevResultText?: string
  prevArtifacts?: string[]
  _revisionNote?: string
  /** Its work was missing once. */
  _isAskedAgain?: boolean
  /** The goal as its last run has read it. */
  _goal?: string
  /** One more line for its request. */
  _correctionPrefix?: string
}

export interface TeamPlan {
  plan: string
  /** What the user confirms. */
  report: string
  assignments: PlannedAssignment[]
  pmFirst: { task: string; deliverable: string } | null
  memberFirst: { memberId: string; deliverable: string } | null
  /** An attached document that the user wants changed, and no new one made of it. */
  changes?: Attachment
  openQuestions: string[]
  /** A small change by one member, of which the user has nothing to decide. */
  isSmall?: boolean
}

/** Of a round before, on the same task. */
export interface EarlierGoal {
  text: string
  /** What it has delivered; empty for nothing. */
  file: string
  isUnfinished: boolean
}

/** What a restart keeps of a round. */
export interface RoundCheckpoint {
  id: string
  teamId: string
  startedAt: number
  status: RoundStatus
  /** The goal, with all that the user has said to it since. Everybody who works on it reads this. */
  userText: string
  attachments: Attachment[]
  assignments: TeamAssignment[]
  memberTasks: string[]
  pmTaskIds: string[]
  pmCalls: number
  pmTokens: Tokens
  /** Every stage ends at its next look at this. */
  stopped: boolean
  /** The round that this one follows up, with the last deliverable where that is now. */
  prevHistory: TeamHistoryEntry | null
  /** The oldest first. */
  _earlierGoals: EarlierGoal[]
  forceNew: boolean
  outDir: string
  _plan: TeamPlan | null
  _contractFile: string | null
  contractDeliverable: string
  _contractFeedback: string
  _openQuestions: string[]
  _modifyNote: string
  /** A copy of the last deliverable from before anybody has changed it. */
  _earlierFile: string
  _pmFirstFile: string | null
  _pmFirstFeedback: string
  _finalFile: string | null
  /** The members' time-out for a long goal; 0 where the policy's holds. */
  _taskTimeoutMs: number
  /** How long it had worked before it was last interrupted, and when it went on; 0 for one that never was. */
  _workedMs: number
  _resumedAt: number
  /** What the user has asked for too late for this round. The next begins with it. */
  _afterwards: string[]
  /** The management group that has given it its goal. */
  _groupId: string
  /** Who has given the goal from outside. */
  _sender?: Sender
}

export interface Decision {
  accept: boolean
  feedback: string
  cancel: boolean
  /** By words, which may mean something else. */
  isTyped?: boolean
}

export interface TeamRound extends RoundCheckpoint {
  /** Whose records it belongs to. */
  scope: string
  /** Its team as it was last seen, for a round that outlives it. */
  _team: TeamRecord
  /** The understanding checks, with the member of each. They count nowhere, but a stop ends them too. */
  _checks: { taskId: string; memberId: string }[]
  /** Ends when the project manager has judged all that the user has asked for meanwhile. */
  _judged: Promise<unknown>
  /** Ends the wait for the user, once. */
  _confirm?: (decision: Decision) => void
  _interruptNoticeSent?: boolean
  /** Delivered, though not all that was wanted. */
  _isPartial?: boolean
  /** How it has ended, in words. Who has given the goal from outside reads it where not all is done. */
  _outcome?: string
  /** It has its row in the team's task list. */
  _recorded?: boolean
  totalTokens?: number
  memberTokens?: Tokens
}

/** Of a round that is over: stopped, failed, or not whole. */
export const isUnfinished = ({ status, _isPartial }: TeamRound): boolean =>
  status === 'stopped' || status === 'failed' || _isPartial === true

/** Who has written from outside, as far as the service tells. */
export interface Sender {
  name: string
  via: BridgeType
}

export interface Goal extends MovedWork {
  text: string
  attachments: Attachment[]
  forceNew: boolean
  /** Nobody for the user at this computer. */
  sender?: Sender
  /** The project that was open when it was said, and that it belongs to. */
  projectDir?: string
}

export const noTokens = (): Tokens => ({ input: 0, output: 0, total: 0 })

export function addTokens(sum: Tokens, tokens: Tokens): void {
  for (const kind of ['input', 'output', 'total'] as const) sum[kind] += tokens[kind] || 0
}

export function newRound(team: TeamRecord, scope: string, known: Partial<RoundCheckpoint>): TeamRound {
  return {
    id: `r_${randomHex(10)}`,
    teamId: team.id,
    startedAt: Date.now(),
    status: 'planning',
    userText: '',
    attachments: [],
    assignments: [],
    memberTasks: [],
    pmTaskIds: [],
    pmCalls: 0,
    pmTokens: noTokens(),
    stopped: false,
    prevHistory: null,
    _earlierGoals: [],
    forceNew: false,
    outDir: '',
    _plan: null,
    _contractFile: null,
    contractDeliverable: '',
    _contractFeedback: '',
    _openQuestions: [],
    _modifyNote: '',
    _earlierFile: '',
    _pmFirstFile: null,
    _pmFirstFeedback: '',
    _finalFile: null,
    _taskTimeoutMs: 0,
    _workedMs: 0,
    _resumedAt: 0,
    _afterwards: [],
    _groupId: '',
    ...known,
    scope,
    _team: team,
    _checks: [],
    _judged: Promise.resolve(),
  }
}

export const newAssignment = (planned: PlannedAssignment): TeamAssignment => ({
  ...structuredClone(planned),
  status: 'pending',
  revisionRound: 0,
  attempts: 0,
  taskId: null,
  resultText: '',
  artifacts: [],
  unlistedFiles: 0,
  tokens: null,
  pendingCorrection: '',
  aborted: false,
})

export const memberOf = (team: TeamRecord, memberId: string): TeamMember | undefined =>
  team.members.find(({ id }) => id === memberId)

export function memberName(team: TeamRecord, memberId: string): string {
  const member = memberOf(team, memberId)
  return member?.name || member?.agentName || memberId
}

export const memberTimeoutMs = (round: TeamRound, policy: TeamPolicy): number =>
  round._taskTimeoutMs || policy.taskTimeoutMs || 1_800_000

/** Nobody works while the machine sleeps, or the application is closed. */
export const workedMs = ({ startedAt, _workedMs, _resumedAt }: RoundCheckpoint): number =>
  _workedMs + awakeMs(_resumedAt || startedAt)

/** The folder of the project that it belongs to. */
export const projectOf = ({ outDir }: { outDir?: string }): string | undefined => (outDir ? dirname(outDir) : undefined)

/** What the user has given to work from, without a document that is itself to be changed. */
export const sourcesOf = ({ attachments, _plan }: RoundCheckpoint): Attachment[] =>
  attachments.filter(({ path }) => path !== _plan?.changes?.path)

/** For a round that goes on with what another has left, however often. */
export const restOf = ({ userText }: { userText: string }): string => `继续完成：${userText.replace(/^继续完成：/, '')}`

/** What it would begin anew with. */
export const goalOf = (round: TeamRound): Goal => ({
  text: round.userText,
  attachments: round.attachments,
  forceNew: false,
  sender: round._sender,
  projectDir: projectOf(round),
})

/** Whether somebody else than who has given a goal now speaks to it. The user at this computer speaks for everybody. */
export const isFromAnother = (goal: { sender?: Sender }, { sender }: { sender?: Sender }): boolean =>
  sender !== undefined && (!sender.name || sender.name !== goal.sender?.name || sender.via !== goal.sender.via)

/** A goal in few words, without what has been added to it. */
export const titleOf = ({ userText }: { userText: string }): string => truncate(userText.split('\n', 1)[0], 60)

/** All that the user has said in the round, and nothing that the platform or a model has. */
export const userWordsOf = (round: TeamRound): string =>
  [round.userText, round._pmFirstFeedback, round._contractFeedback].join('\n')
