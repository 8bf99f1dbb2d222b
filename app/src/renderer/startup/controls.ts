/** What the window's own buttons, selects and fields do. */

import { openAgentsModal } from '../agents/agents-modal'
import { $, $$, state, toast } from '../common'
import type { ChatMode } from '../common/state'
import { openModelsModal } from '../connections/chat-models-modal'
import { openExternalModal } from '../connections/external-modal'
import { openVideoModelsModal } from '../connections/media-modal'
import { openSystemManagementModal } from '../distribution/system-items-modal'
import { openKbModal } from '../knowledge/documents-modal'
import { openSettingsModal } from '../settings'
import { openProjectModal } from '../settings/projects-modal'
import { openSkillDevModal } from '../skills/development/modal'
import { renderSkdevProcessBody, renderSkdevResultBody } from '../skills/development/panel'
import { refreshSkillsAndOpen } from '../skills/skills-modal'
import { askSubmit, focusQuestion, openAskPanel, renderAskPanel, stopAnswer } from '../tasks/ask-panel'
import { clearChat, newTaskIntent, sendTask, stopTask, updateContBar } from '../tasks/chat'
import { openExportModal } from '../tasks/export-modal'
import { copyProcessText, switchPanelTab, switchSubTab } from '../tasks/panel'
import { addFiles, applyModeUI, openKbSelectModal, openMainFilePicker, openSkillPicker } from '../tasks/toolbar'
import { openTeamsModal } from '../teams/teams-modal'
import { languageIsKnown } from './refresh'

/**
 * The keys are the `data-page` values of the menu items. An item without an entry here does
 * nothing when pressed.
 */
const MENU: Record<string, () => unknown> = {
  kb: openKbModal,
  // Its dialog comes with a script of its own.
  tavrin: () => (window.openTavrinModal ? window.openTavrinModal() : toast('Tavrin 界面未加载，请重启软件', 'error')),
  project: openProjectModal,
  skills: refreshSkillsAndOpen,
  models: openModelsModal,
  videomodels: openVideoModelsModal,
  agents: openAgentsModal,
  teams: openTeamsModal,
  external: openExternalModal,
  export: openExportModal,
  sysmgmt: openSystemManagementModal,
  settings: openSettingsModal,
}

const BUTTONS: Record<string, () => unknown> = {
  '#tb-mainfile': openMainFilePicker,
  '#tb-skills': openSkillPicker,
  '#tb-sk-dev': openSkillDevModal,
  '#tb-files': addFiles,
  '#tb-kb-toggle': openKbSelectModal,
  '#tb-newtask': newTaskIntent,
  '#btn-send': sendTask,
  '#btn-stop': stopTask,
  '#btn-clear-chat': clearChat,
  '#btn-copy-process': copyProcessText,
  '#btn-ask-stop': stopAnswer,
}

/**
 * Meant to run once, when the elements are on the page: each run would add all listeners again,
 * and one press would then act twice.
 */
export function wireControls(): void {
  onChoice('#menu .menu-item', 'page', async page => {
    // A press that comes before the language is known waits for it, so the dialog is drawn
    // afterwards.
    await languageIsKnown
    return MENU[page]?.()
  })
  wireToolbar()
  wireAskPanel()
  wireRightPanel()
  for (const [selector, action] of Object.entries(BUTTONS)) onClick(selector, action)
  onEnter('#chat-input', sendTask)
  $('#chat-input').addEventListener('input', updateContBar)
}

/**
 * The wrapper keeps the click event away from the action, which might otherwise take it for an
 * optional argument. The selector must match an element, or the wiring breaks off here.
 */
const onClick = (selector: string, action: () => unknown) => $(selector).addEventListener('click', () => action())

/** One listener for a group of buttons that say in their data what they stand for. */
function onChoice(selector: string, member: string, action: (choice: string) => unknown): void {
  // `member` is the camel-case form of the attribute: `askQ` reads `data-ask-q`. Only buttons that
  // exist at this moment are wired, not ones drawn later.
  for (const button of $$(selector)) button.addEventListener('click', () => action(button.dataset[member]!))
}

/** Enter that ends the input of a Chinese word is not meant for the page, and Shift+Enter begins a line in a text area. */
function onEnter(selector: string, action: () => unknown): void {
  $(selector).addEventListener('keydown', event => {
    // Shift matters in a text area alone. In a one-line input, Shift+Enter acts like Enter.
    const breaksLine = event.shiftKey && event.target instanceof HTMLTextAreaElement
    if (event.key !== 'Enter' || event.isComposing || breaksLine) return
    // Without this, Enter would also put a line break into the text area.
    event.preventDefault()
    action()
  })
}

function wireToolbar(): void {
  onChoice('#mode-seg button', 'mode', mode => {
    state.mode = mode as ChatMode
    onDoerChosen()
  })
  const agent = $<HTMLSelectElement>('#tb-agent')
  // Registered before the loop below, because listeners run in the order they were added: if this
  // select is among the toolbar's, `singleAgentId` is already new when `onDoerChosen` redraws.
  agent.addEventListener('change', () => {
    state.singleAgentId = agent.value
  })
  for (const select of $$('#toolbar select')) select.addEventListener('change', onDoerChosen)
}

/**
 * Runs after a press on a mode button and after a change of a toolbar select. It records that the
 * user has chosen, then brings the toolbar and the bar at the chat input in line with `state`.
 */
function onDoerChosen(): void {
  state.isDoerChosen = true
  applyModeUI()
  updateContBar()
}

function wireAskPanel(): void {
  const input = $<HTMLInputElement>('#ask-input')
  // Reads the field at the time of asking, so the button and Enter both send what stands there
  // then.
  const ask = () => askSubmit(input.value)
  onClick('#btn-ask', () => {
    state.askOpen = !state.askOpen
    renderAskPanel()
    // Comes after the drawing, since a field that is still hidden can't take the focus.
    if (state.askOpen) focusQuestion()
  })
  onClick('#btn-ask-close', () => {
    state.askOpen = false
    renderAskPanel()
  })
  onClick('#btn-ask-send', ask)
  onEnter('#ask-input', ask)
  // These buttons carry a ready question in their data and ask it about the current task.
  onChoice('[data-ask-q]', 'askQ', question => openAskPanel(state.currentTaskId, question))
}

function wireRightPanel(): void {
  onClick('#run-chip', () => switchPanelTab('tasks'))
  onChoice('[data-tab]', 'tab', tab => switchPanelTab(tab as 'tasks' | 'process'))
  onChoice('[data-sub]', 'sub', sub => {
    switchSubTab(sub as 'process' | 'result')
    // The tab has been switched by now. Its body is drawn here only while the panel shows the
    // development of a skill and there is one in `state`.
    if (state.processViewKind !== 'skdev' || !state.skdev) return
    if (sub === 'process') renderSkdevProcessBody()
    else renderSkdevResultBody()
  })
}
