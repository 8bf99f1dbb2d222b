/**
 * What the page knows at the moment. Nothing of it is stored: start-up reads the lists from the main process, the
 * dialogs that change them renew them, and the rest is built up while the page runs. An area that needs fields of its
 * own adds them here.
 */

import type { AgentRecord } from '../../shared/agents'
import type { WorkflowSummary } from '../../shared/agents/workflows'
import type { BackendStatus } from '../../shared/connections/backend'
import type { ModelConfig, ModelList } from '../../shared/connections/chat-models'
import type { ExternalResources } from '../../shared/connections/external'
import type { VideoModelList } from '../../shared/connections/media'
import type { PackageProgress } from '../../shared/distribution'
import type { KnowledgeBaseOverview } from '../../shared/knowledge/documents'
import type { Settings } from '../../shared/settings'
import type { ProjectList } from '../../shared/settings/projects'
import type { SkillRecord, SkillView } from '../../shared/skills'
import type { Attachment, MainDocumentRef, StepFileCheck, TaskDetail, TaskEvent, TaskSummary } from '../../shared/tasks'
import type { TeamDetail, TeamMessage, TeamSummary } from '../../shared/teams'
import type { ManagerDetail, ManagerSummary } from '../../shared/teams/managers'
import type { SkillDevState } from '../skills/development/record'
import type { AskRecord, ChatEntry, TaskLiveModel } from '../tasks/records'

export type ChatMode = 'single' | 'multi' | 'workflow' | 'manual' | 'skdev'

export interface PageState {
  backend: Partial<BackendStatus> | { status: 'client' }
  settings: Settings | null
  kb: KnowledgeBaseOverview | null
  projects: ProjectList
  models: ModelList
  videoModels: VideoModelList
  /** Nothing until it could be read. */
  external: ExternalResources | null
  edition: 'full' | 'client'

  skills: SkillView[]
  /** Skills that agents are bound to although they aren't here. */
  awaitedSkills: SkillRecord[]
  agents: AgentRecord[]
  workflows: WorkflowSummary[]
  teams: TeamSummary[]
  managers: ManagerSummary[]
  /** The management group whose chat is open: its id, its chat's id, and itself as it was last drawn. */
  managerRawId: string | null
  managerViewId: string | null
  managerViewTeam: ManagerDetail | null
  managerMsgs: Record<string, TeamMessage[]>
  /** The team whose chat is open. */
  teamViewId: string | null
  teamViewTeam: TeamDetail | null
  /** By team: the messages of its chat, and how many of them are drawn. */
  teamMsgs: Record<string, TeamMessage[]>
  teamMsgLimit: Record<string, number>
  /** What goes with the next message to the open team. */
  teamAttachments: Attachment[]
  teamForceNew: boolean

  /** The next task: what it is to run with. */
  mode: ChatMode
  singleAgentId: string
  manualSkillIds: string[]
  mainFile: MainDocumentRef | null
  attachments: Attachment[]
  /** Knowledge bases that everybody searches this time, though they are meant for some agents or for nobody. */
  kbShared: string[]
  /** The finished task that the next message continues. */
  contTaskId: string | null
  /** Since then the user has chosen who is to do it. Otherwise its own agents go on. */
  isDoerChosen: boolean

  /** The task list and the task on screen. Keys of records by task are task ids, or those of drafts. */
  tasks: TaskSummary[]
  currentTaskId: string | null
  currentTask: TaskDetail | null
  running: boolean
  /** Tasks that the page counts as running, with the time since when. */
  runningIds: Record<string, number>
  tasksLive: Record<string, TaskLiveModel>
  liveTask: TaskLiveModel | null
  /** The cards of the live process view on screen, by task and step. */
  liveStepEls: Record<string, Record<number, HTMLElement>>
  chatLog: Record<string, ChatEntry[]>
  /** Events of tasks that the page doesn't know yet. */
  chatBuffered: Record<string, TaskEvent[]>
  listRenderTimer: ReturnType<typeof setTimeout> | null
  reasonOpen: boolean
  taskManage: boolean
  taskSel: Record<string, true>

  /** The task whose step is being confirmed, and those that wait for their turn. */
  confirmPendingTask: string | null
  confirmQueue: { taskId: string; check: StepFileCheck }[]

  askOpen: boolean
  askByTask: Record<string, AskRecord>

  panelTab: 'tasks' | 'process'
  processSub: 'process' | 'result'
  processViewKind: 'task' | 'skdev'
  /** The skill that a model is writing. */
  skdev: SkillDevState | null

  /** Waits for news of a running installer build. */
  _packageProgressCb?: ((progress: PackageProgress) => void) | null
}

export const state: PageState = {
  backend: { status: 'stopped' },
  settings: null,
  kb: null,
  projects: { projects: [], currentProjectId: null },
  models: { configs: [], activeId: null },
  videoModels: { configs: [], activeId: null },
  external: null,
  edition: 'full',

  skills: [],
  awaitedSkills: [],
  agents: [],
  workflows: [],
  teams: [],
  managers: [],
  managerRawId: null,
  managerViewId: null,
  managerViewTeam: null,
  managerMsgs: {},
  teamViewId: null,
  teamViewTeam: null,
  teamMsgs: {},
  teamMsgLimit: {},
  teamAttachments: [],
  teamForceNew: false,

  mode: 'single',
  singleAgentId: '',
  manualSkillIds: [],
  mainFile: null,
  attachments: [],
  kbShared: [],
  contTaskId: null,
  isDoerChosen: false,

  tasks: [],
  currentTaskId: null,
  currentTask: null,
  running: false,
  runningIds: {},
  tasksLive: {},
  liveTask: null,
  liveStepEls: {},
  chatLog: {},
  chatBuffered: {},
  listRenderTimer: null,
  reasonOpen: true,
  taskManage: false,
  taskSel: {},

  confirmPendingTask: null,
  confirmQueue: [],

  askOpen: false,
  askByTask: {},

  panelTab: 'tasks',
  processSub: 'process',
  processViewKind: 'task',
  skdev: null,
}

export function currentProject() {
  const { projects, currentProjectId } = state.projects
  return projects.find(({ id }) => id === currentProjectId)
}

export const modelOf = (id?: string): ModelConfig | undefined => state.models.configs.find(model => model.id === id)

/** A package names those that it didn't bring. */
export const awaitedSkill = (bound: string): SkillRecord | undefined =>
  state.awaitedSkills.find(({ id, name }) => id === bound || name === bound)

export const enabledSkills = (): SkillView[] => state.skills.filter(({ enabled }) => enabled)

/** Where the next task writes its files; empty without a project. */
export function currentProjectDir(): string {
  return currentProject()?.dir ?? ''
}
