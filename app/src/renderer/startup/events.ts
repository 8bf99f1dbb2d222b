/** Where the events that the main process pushes go. */

import type { SkillDevEvent } from '../../shared/skills/development'
import { API, state, toast } from '../common'
import { mayLeavePage } from '../common/modal'
import { openBuildPackageModal, openExportPackageModal, openImportPackageModal } from '../distribution/package-modals'
import { openResetModal } from '../distribution/reset-modal'
import { onSkdevEvent } from '../skills/development/session'
import { showSkillUploadReport } from '../skills/skills-modal/report'
import { flushAskAnswer, onAskEvent } from '../tasks/ask-panel'
import { flushChatPaint, onTaskEvent } from '../tasks/chat'
import { onManagerMessage, onManagerState } from '../teams/manager-view'
import { onTeamLive, onTeamMessage, onTeamState } from '../teams/team-view'
import { onBackendStatus } from './backend-badge'
import { refreshAll } from './refresh'

export function subscribeToEvents(): void {
  API.on('backendStatus', onBackendStatus)
  API.on('menuReset', openResetModal)
  API.on('menuExportPackage', openExportPackageModal)
  API.on('menuImportPackage', openImportPackageModal)
  API.on('menuBuildPackage', openBuildPackageModal)
  API.on('menuQuit', async () => (await mayLeavePage()) && API.appLeave())
  API.on('startCompleted', refreshAll)
  API.on('buildProgress', progress => state._packageProgressCb?.(progress))
  API.on('task', onTaskEvent)
  API.on('teamMessage', onTeamMessage)
  API.on('teamMessage', onManagerMessage)
  API.on('teamState', onTeamState)
  API.on('teamLive', onTeamLive)
  API.on('managerState', onManagerState)
  API.on('taskAnswer', onAskEvent)
  API.on('warning', ({ message }) => toast(message, 'warn', 12_000))
  // It may name dozens of skills.
  API.on('skillWarning', ({ message }) => message && toast(message, 'warn', Math.max(8000, message.length * 60)))
  API.on('skillReport', report => report && showSkillUploadReport(report))
  API.on('skillDevelopment', passToSession)

  document.addEventListener('visibilitychange', () => {
    if (!document.hidden) paintWhatStreamedIn()
  })
}

/** Only the page's own session counts. It learns its id from the first event when that overtakes the start's answer. */
function passToSession(event: SkillDevEvent): void {
  const { sessionId, event: news } = event ?? {}
  if (!sessionId || !state.skdev) return
  state.skdev.sessionId ??= sessionId
  if (state.skdev.sessionId === sessionId) onSkdevEvent(news)
}

/** A hidden window gets no animation frames, so what arrived meanwhile is painted at once when it shows again. */
function paintWhatStreamedIn(): void {
  flushChatPaint()
  flushAskAnswer(state.currentTaskId)
}
