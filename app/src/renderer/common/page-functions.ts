/** What menu, toolbar and events call by name, and what two areas need of each other. All else is imported. */

import type { ManagerStateEvent } from '../../shared/managers'
import type { SkillDevNews } from '../../shared/skill-development'
import type { SkillHealthReport } from '../../shared/skills'
import type { AskEvent, TaskEvent } from '../../shared/tasks'
import type { TeamLiveEvent, TeamMessage, TeamStateEvent } from '../../shared/teams'

export interface PageFunctions {
  openKbModal(): unknown
  openProjectModal(): unknown
  refreshSkillsAndOpen(): unknown
  /** With the skills that the page knows. */
  openSkillsModal(): unknown
  openToolsModal(): unknown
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

let table: PageFunctions

export function offerPageFunctions(functions: PageFunctions): void {
  table = functions
}

export function callPage<Name extends keyof PageFunctions>(name: Name, ...args: Parameters<PageFunctions[Name]>) {
  const call = table[name] as (...args: unknown[]) => ReturnType<PageFunctions[Name]>
  return call(...args)
}
