/** The page's main script. What an area offers by name to menu, toolbar and events is joined here. */

import { openAgentsModal } from './agents/agents-modal'
import { closeModal, confirmBox, esc, html, modalShell, openModal, toast } from './common'
import { watchForErrors } from './common/errors'
import { watchCloseButtons } from './common/modal'
import { offerPageFunctions } from './common/page-functions'
import { watchTyping } from './common/painting'
import { loadModels, openModelsModal } from './connections/chat-models-modal'
import { openExternalModal } from './connections/external-modal'
import { openVideoModelsModal } from './connections/media-modal'
import { askSubmit, flushAskAnswer, onAskEvent, openAskPanel, renderAskPanel, stopAnswer } from './console/ask-panel'
import {
  activateTask,
  clearChat,
  clearTaskPanelIfCurrent,
  flushBufferedEvents,
  flushChatPaint,
  newTaskIntent,
  onTaskEvent,
  renderChatFor,
  sendTask,
  stopTask,
  syncRunUI,
  updateContBar,
  watchChat,
} from './console/chat'
import { openExportModal } from './console/export-modal'
import { copyProcessText, renderTaskList, switchPanelTab, switchSubTab, watchTaskPanel } from './console/panel'
import {
  addFiles,
  applyModeUI,
  openKbSelectModal,
  openMainFilePicker,
  openSkillPicker,
  renderToolbarSelects,
  updateKbToggleLabel,
} from './console/toolbar'
import { openBuildPackageModal, openExportPackageModal, openImportPackageModal } from './distribution/package-modals'
import { openResetModal } from './distribution/reset-modal'
import { openSystemManagementModal } from './distribution/system-items-modal'
import type { EditorOptions } from './flows/parts'
import { openKbModal } from './knowledge/documents-modal'
import { openSettingsModal } from './settings'
import { openProjectModal } from './settings/projects-modal'
import { skillDevFunctions, watchSkillDevPanel } from './skills/development'
import { openSkillsModal, refreshSkillsAndOpen } from './skills/skills-modal'
import { showSkillUploadReport } from './skills/skills-modal/report'
import { bootstrap } from './startup'
import { onManagerMessage, onManagerState } from './teams/manager-view'
import { onTeamLive, onTeamMessage, onTeamState } from './teams/team-view'
import { openTeamsModal } from './teams/teams-modal'
import { openToolsModal } from './tools/tools-modal'

/** For the window's other scripts. */
const windowFunctions = {
  closeModal,
  confirmBox,
  esc,
  html,
  modalShell,
  openModal,
  toast,
  openKbModal,
}

declare global {
  interface Window extends Readonly<typeof windowFunctions> {
    /** The text of a key in the interface language. */
    t?: (key: string) => string
    openTavrinModal?: () => unknown
    openFlowEditModal(flowId: string, onSaved?: () => unknown, options?: EditorOptions): unknown
    openFlowTestModal(flowId: string): unknown
  }
}

Object.assign(window, windowFunctions)

// The canvas' own script puts the real ones in their place.
window.openFlowEditModal = () => toast('编排画布没加载成功：请重启软件再试', 'error')
window.openFlowTestModal = () => toast('测试台没加载成功：请重启软件再试', 'error')

offerPageFunctions({
  loadModels,
  openAgentsModal,
  openExternalModal,
  openKbModal,
  openModelsModal,
  openProjectModal,
  openSettingsModal,
  openSystemManagementModal,
  openResetModal,
  openBuildPackageModal,
  openExportPackageModal,
  openImportPackageModal,
  openTeamsModal,
  openToolsModal,
  openVideoModelsModal,

  openSkillsModal,
  refreshSkillsAndOpen,
  showSkillUploadReport,
  ...skillDevFunctions,

  addFiles,
  applyModeUI,
  openKbSelectModal,
  openMainFilePicker,
  openSkillPicker,
  renderToolbarSelects,
  updateKbToggleLabel,

  activateTask,
  clearChat,
  clearTaskPanelIfCurrent,
  flushBufferedEvents,
  flushChatPaint,
  newTaskIntent,
  onTaskEvent,
  renderChatFor,
  sendTask,
  stopTask,
  syncRunUI,
  updateContBar,

  askSubmit,
  flushAskAnswer,
  onAskEvent,
  openAskPanel,
  renderAskPanel,
  stopAnswer,

  openExportModal,
  copyProcessText,
  renderTaskList,
  switchPanelTab,
  switchSubTab,

  onManagerMessage,
  onManagerState,
  onTeamLive,
  onTeamMessage,
  onTeamState,
})

watchForErrors()
watchCloseButtons()
watchTyping()
watchChat()
watchTaskPanel()
watchSkillDevPanel()
document.addEventListener('DOMContentLoaded', bootstrap)
