/** What the window's own buttons, selects and fields do. */
import { $, $$, callPage, state, toast } from '../common'
import type { PageFunctions } from '../common/page-functions'
import type { ChatMode } from '../common/state'

/** Functions that a button can call without more ado. */
type Plain = {
  [Name in keyof PageFunctions]: Parameters<PageFunctions[Name]> extends [] | [unknown?] ? Name : never
}[keyof PageFunctions]

const MENU: Record<string, Plain> = {
  kb: 'openKbModal',
  project: 'openProjectModal',
  skills: 'refreshSkillsAndOpen',
  models: 'openModelsModal',
  videomodels: 'openVideoModelsModal',
  agents: 'openAgentsModal',
  teams: 'openTeamsModal',
  external: 'openExternalModal',
  export: 'openExportModal',
  sysmgmt: 'openSystemManagementModal',
  settings: 'openSettingsModal',
}

const BUTTONS: Record<string, Plain> = {
  '#tb-mainfile': 'openMainFilePicker',
  '#tb-skills': 'openSkillPicker',
  '#tb-sk-dev': 'openSkillDevModal',
  '#tb-files': 'addFiles',
  '#tb-kb-toggle': 'openKbSelectModal',
  '#tb-newtask': 'newTaskIntent',
  '#btn-send': 'sendTask',
  '#btn-stop': 'stopTask',
  '#btn-clear-chat': 'clearChat',
  '#btn-copy-process': 'copyProcessText',
  '#btn-ask-stop': 'stopAnswer',
}

export function wireControls(): void {
  wireMenu()
  wireToolbar()
  wireAskPanel()
  wireRightPanel()
  for (const [selector, name] of Object.entries(BUTTONS)) onClick(selector, () => callPage(name))
  onEnter('#chat-input', () => callPage('sendTask'))
}

const onClick = (selector: string, action: () => unknown) => $(selector).addEventListener('click', action)

/** One listener for a group of buttons that say in their data what they stand for. */
function onChoice(selector: string, member: string, action: (choice: string) => unknown): void {
  for (const button of $$(selector)) button.addEventListener('click', () => action(button.dataset[member]!))
}

/** Enter that ends the input of a Chinese word is not meant for the page, and Shift+Enter begins a line in a text area. */
function onEnter(selector: string, action: () => unknown): void {
  $(selector).addEventListener('keydown', event => {
    const breaksLine = event.shiftKey && event.target instanceof HTMLTextAreaElement
    if (event.key !== 'Enter' || event.isComposing || breaksLine) return
    event.preventDefault()
    action()
  })
}

function wireMenu(): void {
  onChoice('#menu .menu-item', 'page', page => {
    if (page !== 'tavrin') return MENU[page] && callPage(MENU[page])
    // Its dialog comes with a script of its own.
    if (window.openTavrinModal) return window.openTavrinModal()
    toast('Tavrin 界面未加载，请重启软件', 'error')
  })
}

function wireToolbar(): void {
  onChoice('#mode-seg button', 'mode', mode => {
    state.mode = mode as ChatMode
    callPage('applyModeUI')
  })
  const agent = $<HTMLSelectElement>('#tb-agent')
  agent.addEventListener('change', () => {
    state.singleAgentId = agent.value
  })
  for (const select of $$('#toolbar select')) select.addEventListener('change', () => callPage('applyModeUI'))
}

function wireAskPanel(): void {
  const input = $<HTMLInputElement>('#ask-input')
  const ask = () => callPage('askSubmit', input.value)
  onClick('#btn-ask', () => {
    state.askOpen = !state.askOpen
    callPage('renderAskPanel')
    if (state.askOpen) setTimeout(() => input.focus(), 60)
  })
  onClick('#btn-ask-close', () => {
    state.askOpen = false
    callPage('renderAskPanel')
  })
  onClick('#btn-ask-send', ask)
  onEnter('#ask-input', ask)
  onChoice('[data-ask-q]', 'askQ', question => callPage('openAskPanel', state.currentTaskId, question))
}

function wireRightPanel(): void {
  onClick('#run-chip', () => callPage('switchPanelTab', 'tasks'))
  onChoice('[data-tab]', 'tab', tab => callPage('switchPanelTab', tab as 'tasks' | 'process'))
  onChoice('[data-sub]', 'sub', sub => {
    callPage('switchSubTab', sub as 'process' | 'result')
    if (state.processViewKind !== 'skdev' || !state.skdev) return
    callPage(sub === 'process' ? 'renderSkdevProcessBody' : 'renderSkdevResultBody')
  })
}
