/** Reads what the page shows from the main process: at its start, after a reset and after a package import. */

import type { IpcResult } from '../../shared/ipc-result'
import { $, API, safeRender, state } from '../common'
import type { PageState } from '../common/state'
import { loadModels } from '../connections/chat-models-modal'
import { applyBranding } from '../settings/branding'
import { renderTaskList } from '../tasks/panel'
import { renderToolbarSelects } from '../tasks/toolbar'
import { refreshTeams } from '../teams/lists'
import { updateSidebarChips } from './side-chips'

const language = Promise.withResolvers<void>()

/** A dialog that is made sooner would stay half Chinese in English mode. */
export const languageIsKnown = language.promise

export async function refreshAll(): Promise<void> {
  await Promise.all([
    applyEdition().finally(language.resolve),
    load('settings', API.settingsGet()),
    load('kb', API.kbGet()),
    load('projects', API.projectList()),
    load('skills', API.skillList()),
    load('models', API.modelList()),
    load('agents', API.agentList()),
    load('workflows', API.workflowList()),
    refreshTeams(),
    load('external', API.externalGet()),
    load('tasks', API.taskList()),
  ])
  // The language has rewritten every text with a key.
  await applyBranding()
  updateSidebarChips()
  renderToolbarSelects()
  // One damaged record must not keep the window from starting.
  safeRender('任务列表渲染', renderTaskList, '#task-list')
  // The backend may take a minute to name its own, so the stored connections are shown first.
  void loadModels()
}

/** What can't be had stays as it was. */
async function load<Field extends keyof PageState>(field: Field, request: Promise<IpcResult<PageState[Field]>>) {
  const answer = await request
  if (answer.ok) state[field] = answer.value
}

async function applyEdition(): Promise<void> {
  const answer = await API.editionGet()
  if (!answer.ok) return
  const { edition, lang, label } = answer.value
  state.edition = edition === 'client' ? 'client' : 'full'
  $('#version-label').textContent = label
  const { applyI18n, loadEnglish, setLang, startAutoTranslate, t, translateDom } = __i18n
  if (lang === 'en') await loadEnglish()
  setLang(lang)
  applyI18n()
  startAutoTranslate()
  // The user may have opened a dialog by now.
  translateDom()
  window.t = t
}
