/** Brings the page to life, once its document is there. */

import { $, state } from '../common'
import { fetchKeptResults } from '../connections/bench-results'
import { showNews } from '../distribution/news'
import { resumeMediaRuns } from '../tasks/chat/media-run'
import { showAwaitedConfirms } from '../tasks/step-confirm'
import { onBadgeClick, paintClientBadge, refreshBackend } from './backend-badge'
import { wireControls } from './controls'
import { subscribeToEvents } from './events'
import { refreshAll } from './refresh'
import { refreshRemoteStatus } from './side-chips'

const PHONE_INTERVAL = 8000

export async function bootstrap(): Promise<void> {
  subscribeToEvents()
  $('#backend-badge').addEventListener('click', onBadgeClick)
  wireControls()

  await refreshAll()
  // An event may have painted it before the edition was known.
  if (state.edition === 'client') paintClientBadge()
  resumeMediaRuns()
  void fetchKeptResults()
  showAwaitedConfirms()
  performance.mark('usable')

  // Neither waits for the other: starting the backend may take a minute.
  void refreshBackend(state.settings?.autoStartBackend !== false)
  void refreshRemoteStatus()
  showNews()
  setInterval(() => refreshRemoteStatus().catch(() => {}), PHONE_INTERVAL)
}
