/** Teams of agents and their chats. */
import type { Arrival } from '../packaged-items'
import type { Attachment, TokenUsage } from '../tasks'

export interface TeamPmConfig {
  name: string
  modelConfigId: string
  skillIds: string[]
  roleRules: string
  /** Only a label: where the rules were last read from. */
  roleRulesFile: { name: string } | null
  pluginId: string
  pluginIds: string[]
  pluginPath: string
}

/** Name, model and skills are the agent's at the time of the save. */
export interface TeamMember {
  id: string
  agentId: string
  agentName: string
  name: string
  modelConfigId: string
  skillIds: string[]
  duty: string
  tasks: string
}

export interface TeamPolicy {
  maxParallel: number
  /** These four are kept and shown. No round acts on them. */
  inspect: boolean
  inspectOnStep: boolean
  inspectIntervalMs: number
  minInspectGapMs: number
  maxRevisions: number
  kbEnabled: boolean
  autoConfirmPlan: boolean
  dependencyScheduling: boolean
  preReview: boolean
  /** Empty for the project manager's. */
  preReviewModelConfigId: string
  taskTimeoutMs: number
}

export const DEFAULT_POLICY: Readonly<TeamPolicy> = {
  maxParallel: 2,
  inspect: true,
  inspectOnStep: false,
  inspectIntervalMs: 180_000,
  minInspectGapMs: 20_000,
  maxRevisions: 2,
  kbEnabled: false,
  autoConfirmPlan: false,
  dependencyScheduling: true,
  preReview: true,
  preReviewModelConfigId: '',
  taskTimeoutMs: 1_800_000,
}

/** The address holds the robot's key. */
export interface NotifySetting {
  type: 'wecom' | 'feishu'
  webhookUrl: string
}

export type NotifyInput = { type?: string; webhookUrl?: string }

export type RoundStatus =
  'planning' | 'awaiting_confirm' | 'running' | 'reviewing' | 'done' | 'failed' | 'stopped' | 'interrupted'

export const hasEnded = ({ status }: { status: RoundStatus }): boolean =>
  status === 'done' || status === 'failed' || status === 'stopped'

export const isActive = (round: { status: RoundStatus }): boolean => !hasEnded(round) && round.status !== 'interrupted'

export type AssignmentStatus = 'pending' | 'running' | 'done' | 'failed' | 'stopped' | 'skipped'

export interface TeamHistoryEntry {
  id: string
  userText: string
  /** All that the user has said in it, where that is more than `userText` holds. */
  userWords?: string
  status: RoundStatus
  memberCount: number
  pmCalls: number
  tokens: number
  finalFile: string | null
  /** The document that it has only made another file from, such as a summary. The next round goes on with this. */
  document?: string
  /** What was delivered besides it, such as a reviewer's remarks, which the next round may have to follow. */
  beside?: string[]
  /** The round's folder, in the project that it belongs to. Older entries have none. */
  outDir?: string
  /** The rounds whose work it has gone on with, the newest first. */
  follows?: string[]
  /** Something of what was asked for is still to be done. */
  isUnfinished?: boolean
  /** How such a round has ended, for whoever goes on with it. */
  outcome?: string
  /** What it was given. */
  attachments?: Attachment[]
  at: number
}

export interface TeamRecord {
  id: string
  name: string
  description: string
  /** It travels in packages, and can be neither dissolved nor deleted. */
  system: boolean
  /** `custom`, `preset` or `imported`. */
  origin: string
  status: 'active' | 'dissolved'
  pm: TeamPmConfig
  members: TeamMember[]
  policy: TeamPolicy
  memory: string[]
  /** Newest first. */
  history: TeamHistoryEntry[]
  notify?: NotifySetting | null
  createdAt: number
  updatedAt: number
  lastRound: { at: number; status: RoundStatus; summary: string } | null
  /** Of one that came in a package. */
  arrival?: Arrival
}

export type ExportedTeam = Omit<TeamRecord, 'system' | 'origin' | 'history' | 'notify' | 'lastRound' | 'arrival'>

export interface TeamSummary extends Omit<TeamRecord, 'pm' | 'members' | 'memory' | 'history' | 'notify' | 'arrival'> {
  pmName: string
  memberCount: number
  running: boolean
  /** Its round can't go on without the user. */
  isWaiting: boolean
}

export interface TeamDetail extends TeamRecord {
  running: boolean
  round: {
    id: string
    status: RoundStatus
    startedAt: number
    userText: string
    interrupted: boolean
    openQuestions: string[]
  } | null
  roster: RosterEntry[]
  busTools: BusTool[]
}

export interface PmInput extends Partial<Omit<TeamPmConfig, 'roleRulesFile'>> {
  /** With a path, the file's text is stored in place of `roleRules`. */
  roleRulesFile?: { name?: string; path?: string } | null
}

export interface PmEditorInput extends PmInput {
  notify?: NotifyInput | null
  /** One item a line. Without it the memory stays. */
  memory?: string
}

export type MemberInput = Partial<Pick<TeamMember, 'id' | 'agentId' | 'duty' | 'tasks'>>

export type PolicyInput = { [Key in keyof TeamPolicy]?: unknown }

export interface TeamInput {
  id?: string
  name?: string
  description?: string
  pm?: PmInput
  members?: MemberInput[]
  policy?: PolicyInput
  /** These two count only for a new team. */
  origin?: string
  memory?: string[]
}

export interface PresetRole {
  key: string
  name: string
  /** It writes the contract that all others follow. */
  contract: boolean
  duty: string
  tasks: string
  suggestedSkills: string[]
}

export interface TeamPresetView {
  key: string
  name: string
  icon: string
  description: string
  contractFileName: string
  contractSchema: string[]
  effectPresets: Record<string, string[]>
  roles: PresetRole[]
}

export interface PresetInput extends Pick<TeamInput, 'name' | 'description' | 'pm' | 'policy'> {
  roleAgentMap?: Record<string, string>
}

export const MESSAGE_KINDS = [
  'task',
  'preReview',
  'ack',
  'plan',
  'assign',
  'progress',
  'deliver',
  'inspect',
  'revise',
  'stop',
  'final',
  'error',
  'system',
] as const

export type MessageKind = (typeof MESSAGE_KINDS)[number]

export interface MessageEndpoint {
  role: 'user' | 'pm' | 'member' | 'system'
  id: string
  name: string
}

export interface MessageMeta {
  files: { path: string; name: string }[]
  generated?: 'deterministic' | 'model' | 'user'
  zeroToken?: boolean
  tokens?: Partial<TokenUsage> | null
  roundId?: string | null
  /** What else the sender says about it. */
  [key: string]: unknown
}

export interface TeamMessage {
  id: string
  /** The chat: a team's id, or `mgr:` and a management group's. */
  teamId: string
  seq: number
  ts: number
  from: MessageEndpoint
  to: 'group' | MessageEndpoint
  kind: MessageKind
  text: string
  meta: MessageMeta
  /** The routing once more, as a JSON-RPC request. */
  mcp: { jsonrpc: '2.0'; method: 'bus/publish'; params: Record<string, unknown> }
}

export const MANAGER_CHAT = 'mgr:'

export interface RosterEntry extends Partial<Pick<TeamMember, 'agentId' | 'agentName' | 'tasks' | 'skillIds'>> {
  id: string
  role: 'pm' | 'member'
  name: string
  duty: string
  modelConfigId: string
}

export interface BusTool {
  name: string
  params: string[]
  description: string
}

export interface TeamStateEvent {
  teamId: string
  /** Nothing once the team is gone. */
  status: TeamRecord['status'] | null
  round: { id: string; status: RoundStatus; startedAt: number; phase: RoundStatus; openQuestions: string[] } | null
  members: {
    memberId: string
    name: string
    status: AssignmentStatus
    revisionRound: number
    startedAt: number
    timeoutMs: number
    skippedReason: string
  }[]
}

/** All that a model has written in one step so far. */
export interface TeamLiveEvent {
  teamId: string
  /** `pm` for the project manager. */
  memberId: string
  memberName: string
  role: 'pm' | 'member'
  taskId: string
  stepIndex: number
  stepLabel: string
  text: string
  reasoning: string
  /** A local command runs in place of the model. */
  local: boolean
  /** Only in the last event of a step that has succeeded. */
  done: boolean
}

export type AwaitedKind = 'plan' | 'pmFirst' | 'contract' | 'memory'
