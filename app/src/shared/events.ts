/**
 * What the main process pushes to the page, by name. Both sides are checked against this list: an event that isn't
 * here can neither be sent nor be listened to.
 */

import type { BackendStatus } from './connections/backend'
import type { PackageProgress } from './distribution'
import type { LoopProgress } from './flows/runs'
import type { Leftover } from './leftovers'
import type { SkillHealthReport, SkillUploadWarning } from './skills'
import type { SkillDevEvent } from './skills/development'
import type { AskEvent, TaskEvent } from './tasks'
import type { TeamLiveEvent, TeamMessage, TeamStateEvent } from './teams'
import type { ManagerStateEvent } from './teams/managers'

type Nothing = Record<string, never>

export interface PushedEvents {
  backendStatus: BackendStatus

  /** The application menu asks for one of the page's dialogs. */
  menuReset: { leftovers?: Leftover[] }
  menuExportPackage: Nothing
  menuImportPackage: Nothing
  menuBuildPackage: Nothing
  /** And to end, which the page may have a reason against. */
  menuQuit: Nothing

  /** What the start had put off is done: there may be new skills, agents and teams. */
  startCompleted: Nothing

  buildProgress: PackageProgress
  flowProgress: LoopProgress & { flowId: string }
  task: TaskEvent
  /** Pieces of an answer about a task's progress. */
  taskAnswer: AskEvent

  /** A team's chat, the state of its round, and the text that its models are writing. */
  teamMessage: TeamMessage
  teamState: TeamStateEvent
  teamLive: TeamLiveEvent
  managerState: ManagerStateEvent

  /** What the user must know and hasn't asked for. */
  warning: { message: string }

  skillWarning: SkillUploadWarning
  skillReport: SkillHealthReport
  skillDevelopment: SkillDevEvent
}

export type EventName = keyof PushedEvents
