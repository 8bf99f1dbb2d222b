/**
 * The agents dialog: the one place where agents and workflows are made and kept.
 *
 * It opens with what the page knows and reads its lists anew meanwhile. Saving drops no binding but those that the user
 * has cleared: a service that is gone may come back, and a list may be late or fail.
 */
import type { AgentRecord } from '../../../shared/agents'
import {
  $,
  API,
  confirmRemoval,
  html,
  modalShell,
  openModal,
  panelOf,
  pressed,
  redraw,
  showTab,
  state,
  tabs,
  toast,
  verbatim,
  watchTabs,
} from '../../common'
import { refreshAgents } from '../refresh'
import { designerFields, WorkflowDesigner, workflowRows } from '../workflow-designer'
import { createdAgents, systemAgents } from './agent-rows'
import { Choices } from './choices'
import { AgentForm } from './form'
import { agentForm } from './form-view'
import { openAgentPromoteModal } from './promote'

/**
 * These ids also name the panels for `panelOf` and the tab buttons in `data-shows`, so they have
 * to agree with `body` and with the keys in `_drawLists`.
 */
type Tab = 'create' | 'agents' | 'workflows' | 'system'

/**
 * The count starts empty and is filled in by `_drawLists`.
 */
const counted = (title: string) => html`<span>${title}</span> <span class="count"></span>`
const LIST = html`<div class="list"></div>`
const WORKFLOWS = html`<section class="section"><h3>已建编排</h3>${LIST}</section>`

const body = () =>
  tabs([
    { id: 'create', label: '➕ 创建Agent', panel: agentForm() },
    { id: 'agents', label: counted('🤖 已建Agent'), panel: LIST },
    { id: 'workflows', label: counted('🔀 多Agent编排'), panel: html`${designerFields()}${WORKFLOWS}` },
    { id: 'system', label: counted('⭐ 系统Agent'), panel: LIST },
  ])

export function openAgentsModal(): void {
  new AgentsDialog()
}

/**
 * The lists live in the shared `state`. Whatever changes them here stores the new list there and
 * then calls `_drawLists`, which reads it again, so the dialog holds no copy that could get stale.
 */
class AgentsDialog {
  /**
   * Comes first, because the form and the designer look for their elements inside it as soon as
   * they are made.
   */
  private readonly _mask = openModal(modalShell('Agent 项', body()), { lg: true, onReturn: () => this._drawLists() })
  private readonly _choices = new Choices()
  private readonly _form: AgentForm
  private readonly _designer: WorkflowDesigner

  constructor() {
    const mask = this._mask
    this._form = new AgentForm(mask, this._choices, () => this._drawLists())
    this._designer = new WorkflowDesigner(mask, () => this._drawLists())
    watchTabs(mask, shown => this._show(shown as Tab))
    // The rows are replaced with each drawing, so the click listener sits on the panel, which
    // stays.
    for (const panel of ['agents', 'system']) {
      panelOf(mask, panel).addEventListener('click', event => this._onRow(event))
    }
    $('.promote', mask).addEventListener('click', openAgentPromoteModal)

    // Must follow the making of the designer, which `_drawLists` uses. It shows what `state` holds
    // already, before any list has been read.
    this._show('create')
    // Each list redraws the dialog when its news comes, so a slow one doesn't hold up the others.
    this._choices.read(list => {
      this._form.draw(list)
      this._designer.renderWfSteps()
      this._drawLists()
    })
  }

  private _show(shown: Tab): void {
    showTab(this._mask, shown)
    this._drawLists()
    // The tabs that merely list agents have no form, and there the focus is left alone.
    const form = $('form', panelOf(this._mask, shown))
    if (form) $('[name=name]', form).focus()
  }

  private _drawLists(): void {
    this._designer.renderWfSteps()
    const created = state.agents.filter(({ system }) => !system).length
    // System agents are what remains: 5 agents of which 3 are created give 2.
    const counts = { agents: created, workflows: state.workflows.length, system: state.agents.length - created }
    for (const [tab, count] of Object.entries(counts)) {
      // A count of 0 becomes an empty text, so the tab shows no number.
      $(`[data-shows=${tab}] .count`, this._mask).textContent = `${count || ''}`
    }
    // Hundreds of rows take their time, so a list waits until its tab is opened.
    for (const [tab, rows] of Object.entries({
      agents: createdAgents,
      workflows: workflowRows,
      system: systemAgents,
    })) {
      const panel = panelOf(this._mask, tab)
      // The workflows panel also holds the designer's `.steps` box, which `renderWfSteps` draws;
      // without `:not(.steps)` the rows could land in there.
      if (!panel.hidden) redraw($('.list:not(.steps)', panel), rows(this._choices))
    }
  }

  /**
   * A press beside the buttons, or on a row whose agent has gone from `state`, does nothing.
   */
  private async _onRow(event: Event): Promise<unknown> {
    const { action, id } = pressed(event)
    const agent = state.agents.find(agent => agent.id === id)
    if (!agent) return
    if (action === 'edit') return this._edit(agent)
    if (action === 'export') return exportAgent(agent)
    if (action === 'remove' && (await confirmRemoval('确定删除该 Agent？', agent.id))) return this._remove(agent)
  }

  private _edit(agent: AgentRecord): void {
    // The tab is shown first, since `edit` scrolls to the name field and focuses it, which has no
    // effect in a hidden panel.
    this._show('create')
    void this._form.edit(agent)
  }

  private async _remove({ id }: AgentRecord): Promise<void> {
    const answer = await API.agentRemove(id)
    if (!answer.ok) return toast(answer.error.message, 'error')
    // The answer is the list after the removal, so the rows can be drawn at once. The fresh
    // reading beside it is not awaited.
    state.agents = answer.value
    void refreshAgents()
    this._drawLists()
  }
}

async function exportAgent({ id }: AgentRecord): Promise<void> {
  const answer = await API.agentExport(id)
  if (!answer.ok) return toast(answer.error.message, 'error')
  // Closing the file dialog without saving is no error and brings no message.
  if (!answer.value.canceled) toast(html`Agent 已导出：${verbatim(answer.value.filePath)}`, 'success', 5000)
}
