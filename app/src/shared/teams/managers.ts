/** Management groups: a manager above the project managers of several teams. */
import type { AwaitedKind, NotifyInput, NotifySetting, PmInput, TeamPmConfig } from '.'

export interface DeliveredFile {
  teamId: string
  teamName: string
  path: string
}

export interface ManagerHistoryEntry {
  id: string
  userText: string
  status: 'running' | 'done' | 'failed'
  dispatchedCount: number
  /** How many of these have ended, and who is known not to have done its part. */
  reportedCount?: number
  unfinished?: string[]
  /** What they have delivered. */
  files?: DeliveredFile[]
  /** The goal wants one document of all its parts. */
  isOneFile?: boolean
  plan: string
  at: number
}

export interface ManagerGroupRecord {
  id: string
  name: string
  manager: Omit<TeamPmConfig, 'roleRulesFile'>
  notify: NotifySetting | null
  /** With their names as they were when they were added. */
  pmTeams: { teamId: string; teamName: string; pmName: string }[]
  memory: string[]
  history: ManagerHistoryEntry[]
  createdAt: number
  updatedAt: number
}

export interface ManagerSummary extends Pick<ManagerGroupRecord, 'id' | 'name' | 'createdAt' | 'updatedAt'> {
  managerName: string
  pmTeamCount: number
}

export interface ManagerInput {
  id?: string
  name?: string
  /** Its memory is one item a line. Without one the memory stays. */
  manager?: PmInput & { memory?: string }
  notify?: NotifyInput | null
  pmTeams?: Partial<ManagerGroupRecord['pmTeams'][number]>[]
}

/** What the user is asked to confirm. */
export const AWAITED: Record<AwaitedKind, string> = {
  plan: '执行方案',
  pmFirst: '前置成果',
  contract: '锁定契约',
  memory: '记忆规则',
}

/** What a team waits for, as its management group shows it. */
export interface ManagerTeamConfirm {
  teamId: string
  teamName: string
  roundId: string
  kind: AwaitedKind
  text: string
}

export interface ManagerDetail extends ManagerGroupRecord {
  /** A split waits for the user. */
  pendingPlan: boolean
  pendingTeamConfirms: ManagerTeamConfirm[]
  /** The entries that are stored as running, but that a restart has cut off from their teams. */
  cutGoals: string[]
}

export interface ManagerStateEvent
  extends Pick<ManagerDetail, 'name' | 'pendingPlan' | 'pmTeams' | 'history' | 'pendingTeamConfirms' | 'cutGoals'> {
  managerId: string
  managerName: string
}
