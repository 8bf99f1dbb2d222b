/** The right panel's two tabs, and the two halves of the second. */
import { $, $$, html, setMarkup, showChosen, state } from '../../common'

export function switchPanelTab(tab: 'tasks' | 'process'): void {
  state.panelTab = tab
  showChoice('[data-tab]', 'tab', tab)
  const left = $(tab === 'tasks' ? '#panel-process' : '#panel-tasks')
  const hadKeyboard = left.contains(document.activeElement)
  $('#panel-tasks').hidden = tab !== 'tasks'
  $('#panel-process').hidden = tab !== 'process'
  // It goes on from the tab that now shows, not from the top of the window.
  if (hadKeyboard) $(`[data-tab=${tab}]`).focus()
}

export function switchSubTab(sub: 'process' | 'result'): void {
  state.processSub = sub
  showChoice('[data-sub]', 'sub', sub)
  $('#process-body').hidden = sub !== 'process'
  $('#result-body').hidden = sub !== 'result'
}

function showChoice(selector: string, member: string, choice: string): void {
  for (const button of $$(selector)) showChosen(button, button.dataset[member] === choice)
}

export function renderProcessEmpty(text = '暂无执行过程'): void {
  $('#process-head').replaceChildren()
  setMarkup($('#process-body'), html`<div class="empty">${text}</div>`)
  setMarkup($('#result-body'), html`<div class="empty">${__i18n.t('result.empty')}</div>`)
}
