import type { SkillDevNews } from '../../shared/skill-development'
import type { SkillHealthReport } from '../../shared/skills'
import type { AskEvent, StepFileCheck, TaskEvent } from '../../shared/tasks'
import type { ManagerStateEvent, TeamLiveEvent, TeamMessage, TeamStateEvent } from '../../shared/teams'
import { toast } from './toast'

export interface PageFunctions {
  openKbModal(): unknown
  openProjectModal(): unknown
  refreshSkillsAndOpen(): unknown
  /** With the skills that the page knows. */
  openSkillsModal(): unknown
  openToolsModal(): unknown
  openSkillToolsModal(skillName: string): unknown
  openModelsModal(): unknown
  openVideoModelsModal(): unknown
  openAgentsModal(): unknown
  openTeamsModal(): unknown
  openExternalModal(): unknown
  openExportModal(): unknown
  openSystemManagementModal(): unknown
  openSettingsModal(): unknown
  openResetModal(): unknown
  openExportPackageModal(): unknown
  openImportPackageModal(): unknown
  openBuildPackageModal(): unknown

  /** Reads the connections anew, for everything that shows them. Answers the list that is now in `state.models`. */
  loadModels(): Promise<unknown>

  applyModeUI(): unknown
  renderToolbarSelects(): unknown
  updateKbToggleLabel(): unknown
  openMainFilePicker(): unknown
  openSkillPicker(): unknown
  openSkillDevModal(): unknown
  sendSkillDevFromChat(request: string): unknown
  addFiles(): unknown
  openKbSelectModal(): unknown
  newTaskIntent(): unknown
  sendTask(): unknown
  stopTask(taskId?: string): unknown
  clearChat(): unknown
  copyProcessText(): unknown
  renderTaskList(): unknown
  switchPanelTab(tab: 'tasks' | 'process'): unknown
  switchSubTab(sub: 'process' | 'result'): unknown

  /** The chat, as the right panel calls it. No key shows no task. */
  activateTask(key: string | null, options?: { draft?: boolean }): unknown
  renderChatFor(key: string | null): unknown
  syncRunUI(): unknown
  updateContBar(): unknown
  flushBufferedEvents(): unknown
  clearTaskPanelIfCurrent(taskId: string): unknown

  showSkdevProcess(): unknown
  continueSkillDev(): unknown
  /** Answers whether the session is stopping. */
  stopSkillDev(): Promise<boolean>
  clearSkdevRecord(): unknown
  renderSkdevProcessBody(): unknown
  renderSkdevResultBody(): unknown

  renderAskPanel(): unknown
  openAskPanel(taskId: string | null, question?: string): unknown
  askSubmit(question: string): unknown
  stopAnswer(): unknown

  /** Paints at once what has streamed into the chat on screen. */
  flushChatPaint(): unknown
  flushAskAnswer(taskId: string | null): unknown

  /** A step has worked on the main document, and its task waits for the user. */
  showStepConfirmModal(taskId: string, check: StepFileCheck): unknown
  /** The task doesn't wait any more: its question goes, also when it is the one on screen. */
  dropStepConfirms(taskId: string): unknown

  onTaskEvent(event: TaskEvent): unknown
  onAskEvent(event: AskEvent): unknown
  onTeamMessage(message: TeamMessage): unknown
  onManagerMessage(message: TeamMessage): unknown
  onTeamState(state: TeamStateEvent): unknown
  onTeamLive(live: TeamLiveEvent): unknown
  onManagerState(news: ManagerStateEvent): unknown
  onSkdevEvent(event: SkillDevNews): unknown
  showSkillUploadReport(report: SkillHealthReport): unknown
}

const table: Partial<PageFunctions> = {}

export function offerPageFunctions(functions: Partial<PageFunctions>): void {
  Object.assign(table, functions)
}

type Call = <Name extends keyof PageFunctions>(
  name: Name,
  ...args: Parameters<PageFunctions[Name]>
) => ReturnType<PageFunctions[Name]> | undefined

/** The page calls by itself: a function that isn't there is passed over. */
export const callPage: Call = (name, ...args) => {
  const call = table[name] as ((...args: unknown[]) => never) | undefined
  return call?.(...args)
}

/** The user asked for it, and is told when it isn't there. */
export const callForUser: Call = (name, ...args) => {
  if (!table[name]) toast('该功能尚未提供', 'info')
  return callPage(name, ...args)
}
