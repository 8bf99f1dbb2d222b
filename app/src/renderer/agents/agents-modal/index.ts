/** The agents dialog: the one place where agents and workflows are made and kept. */
import type { AgentRecord } from '../../../shared/agents'
import {
  $,
  $$,
  API,
  closeModal,
  confirmBox,
  html,
  modalShell,
  openModal,
  pressed,
  redraw,
  state,
  toast,
  verbatim,
} from '../../common'
import { designerFields, WorkflowDesigner, workflowRows } from '../workflow-designer'
import { createdAgents, systemAgents } from './agent-rows'
import { Choices } from './choices'
import { AgentForm } from './form'
import { agentForm } from './form-view'
import { openAgentPromoteModal } from './promote'
import { refreshAgents } from './refresh'

type Tab = 'create' | 'agents' | 'workflows' | 'system'

const TABS: [tab: Tab, title: string][] = [
  ['create', '➕ 创建Agent'],
  ['agents', '🤖 已建Agent'],
  ['workflows', '🔀 多Agent编排'],
  ['system', '⭐ 系统Agent'],
]

const body = () => html`
  <div class="tabs dialog-tabs">
    ${TABS.map(([tab, title]) => html`<button type="button" data-tab="${tab}"><span>${title}</span> <span class="count"></span></button>`)}
  </div>
  <div data-panel="create" class="stack">${agentForm()}${designerFields()}</div>
  <div data-panel="agents" class="list"></div>
  <div data-panel="workflows" class="list"></div>
  <div data-panel="system" class="list"></div>`

export function openAgentsModal(): void {
  new AgentsDialog('create')
}

class AgentsDialog {
  private readonly _mask = openModal(modalShell('Agent 项', body()), { lg: true })
  private readonly _choices = new Choices()
  private readonly _form: AgentForm
  private readonly _designer: WorkflowDesigner

  constructor(tab: Tab) {
    const mask = this._mask
    this._form = new AgentForm(mask, this._choices, () => this._startAfresh('create'))
    this._designer = new WorkflowDesigner(mask, {
      startAfresh: tab => this._startAfresh(tab),
      showForms: () => this._show('create'),
    })
    for (const button of $$('[data-tab]', mask)) {
      button.addEventListener('click', () => this._show(button.dataset.tab as Tab))
    }
    for (const panel of ['agents', 'system']) {
      $(`[data-panel=${panel}]`, mask).addEventListener('click', event => this._onRow(event))
    }
    $('.promote', mask).addEventListener('click', () => {
      if (!openAgentPromoteModal()) closeModal(mask)
    })

    this._show(tab)
    this._choices.read(list => {
      this._form.draw(list)
      this._designer.renderWfSteps()
      this._drawLists()
    })
  }

  private _show(shown: Tab): void {
    for (const button of $$('[data-tab]', this._mask)) {
      const isShown = button.dataset.tab === shown
      button.classList.toggle('on', isShown)
      button.ariaPressed = String(isShown)
    }
    for (const panel of $$('[data-panel]', this._mask)) panel.hidden = panel.dataset.panel !== shown
    this._drawLists()
    $('.dialog-body', this._mask).scrollTop = 0
    if (shown === 'create') $('[name=name]', this._mask).focus()
  }

  private _drawLists(): void {
    const created = state.agents.filter(({ system }) => !system).length
    const counts = { agents: created, workflows: state.workflows.length, system: state.agents.length - created }
    for (const [tab, count] of Object.entries(counts)) {
      $(`[data-tab=${tab}] .count`, this._mask).textContent = `${count || ''}`
    }
    // Hundreds of rows take their time, so a list waits until its tab is opened.
    for (const [tab, rows] of Object.entries({
      agents: createdAgents,
      workflows: workflowRows,
      system: systemAgents,
    })) {
      const panel = $(`[data-panel=${tab}]`, this._mask)
      if (!panel.hidden) redraw(panel, rows(this._choices))
    }
  }

  private async _onRow(event: Event): Promise<unknown> {
    const { action, id } = pressed(event)
    const agent = state.agents.find(agent => agent.id === id)
    if (!agent) return
    if (action === 'edit') return this._edit(agent)
    if (action === 'export') return exportAgent(agent)
    if (action === 'remove' && (await confirmBox('确定删除该 Agent？'))) return this._remove(agent)
  }

  private _edit(agent: AgentRecord): void {
    this._show('create')
    this._form.edit(agent)
  }

  private async _remove({ id }: AgentRecord): Promise<void> {
    const answer = await API.agentRemove(id)
    if (!answer.ok) return toast(answer.error.message, 'error')
    state.agents = answer.value
    void refreshAgents()
    this._startAfresh('agents')
  }

  /** With fresh lists and empty forms. Where another dialog has taken the place of this one, it stays. */
  private _startAfresh(tab: Tab): void {
    if (!this._mask.isConnected) return
    const { scrollTop } = $('.dialog-body', this._mask)
    const { _mask } = new AgentsDialog(tab)
    if (tab !== 'create') $('.dialog-body', _mask).scrollTop = scrollTop
  }
}

async function exportAgent({ id }: AgentRecord): Promise<void> {
  const answer = await API.agentExport(id)
  if (!answer.ok) return toast(answer.error.message, 'error')
  if (!answer.value.canceled) toast(html`Agent 已导出：${verbatim(answer.value.filePath)}`, 'success', 5000)
}
