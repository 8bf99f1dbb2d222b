/** Where the events that the main process pushes go. */
import type { SkillDevEvent } from '../../shared/skill-development'
import { API, callPage, state, toast } from '../common'
import { onBackendStatus } from './backend-badge'

export function subscribeToEvents(): void {
  API.on('backendStatus', onBackendStatus)
  API.on('menuReset', () => callPage('openResetModal'))
  API.on('menuExportPackage', () => callPage('openExportPackageModal'))
  API.on('menuImportPackage', () => callPage('openImportPackageModal'))
  API.on('menuBuildPackage', () => callPage('openBuildPackageModal'))
  API.on('buildProgress', progress => state._packageProgressCb?.(progress))
  API.on('task', event => callPage('onTaskEvent', event))
  API.on('teamMessage', message => callPage('onTeamMessage', message))
  API.on('teamMessage', message => callPage('onManagerMessage', message))
  API.on('teamState', news => callPage('onTeamState', news))
  API.on('teamLive', live => callPage('onTeamLive', live))
  API.on('managerState', news => callPage('onManagerState', news))
  API.on('taskAnswer', event => callPage('onAskEvent', event))
  API.on('warning', ({ message }) => toast(message, 'warn', 12_000))
  API.on('skillWarning', ({ message }) => message && toast(message, 'warn', 8000))
  API.on('skillReport', report => report && callPage('showSkillUploadReport', report))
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
  if (state.skdev.sessionId === sessionId) callPage('onSkdevEvent', news)
}

/** A hidden window gets no animation frames, so what arrived meanwhile is painted at once when it shows again. */
function paintWhatStreamedIn(): void {
  callPage('flushChatPaint')
  callPage('flushAskAnswer', state.currentTaskId)
}
