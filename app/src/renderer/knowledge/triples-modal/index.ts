/**
 * The dialog of the triple knowledge bases: the choice of a base above seven tabs, a module for each. It is a page script
 * of its own, so what has state in the page (the open dialog, toasts, questions) is reached through `window`.
 */

import { $ } from '../../../drawing/dom'
import { html } from '../../../drawing/html'
import { button } from '../../common/controls'
import { panelOf, showTab, tabs, watchTabs } from '../../common/tabs'
import { agentPane } from './agent-pane'
import { basesPane, kbChoice } from './bases'
import { entitiesPane } from './entities'
import { extractionPane } from './extraction'
import { graphPane } from './graph'
import { onPress } from './parts'
import { complain, type Frame, type Pane, refreshKbs, type Tab, UI } from './state'
import { transferPane } from './transfer'
import { triplesPane } from './triples'

const TABS: [key: Tab, icon: string, caption: string][] = [
  ['kb', '🗂️', '库管理'],
  ['entity', '🔹', '实体'],
  ['triple', '🔗', '三元组'],
  ['graph', '🕸️', '图谱'],
  ['extract', '📄', '文档抽取'],
  ['io', '📦', '导入导出'],
  ['agent', '🤖', 'Agent 调用'],
]

export async function openTavrinModal(tab: Tab = 'kb'): Promise<void> {
  await refreshKbs()
  const body = html`
    ${kbChoice()}
    ${tabs(TABS.map(([id, icon, caption]) => ({ id, label: html`${icon} <span>${caption}</span>`, panel: html`` })))}`
  const foot = html`${button('back', '← 返回文档知识库')}<button type="button" class="btn" data-close>关闭</button>`
  const mask = window.openModal(window.modalShell('🕸️ Tavrin 轻量化私有维基 · 三元组知识库', body, foot), { lg: true })
  mask.classList.add('tavrin')
  try {
    // The dialog is already open here, so a failure while the panes are set up is reported and the
    // dialog stays.
    bringToLife(mask, tab)
  } catch (error) {
    complain(`Tavrin 界面初始化失败：${(error as Error).message || error}`)
    console.error('[Tavrin] 初始化失败', error)
  }
}

function bringToLife(mask: HTMLElement, firstTab: Tab): void {
  // place looks panels up by data-tvpane, so these marks have to be set before any pane is built.
  for (const [key] of TABS) {
    $(`[data-shows=${key}]`, mask).dataset.tvtab = key
    panelOf(mask, key).dataset.tvpane = key
  }
  // The last value of the shared counter that this dialog has acted on; showData compares against
  // it.
  let seenChanges = UI.kbChanges
  const frame: Frame = {
    mask,
    // Ends after showData, so callers can wait for it before they confirm, as the merge wizard
    // does.
    async reloadAll(kbId) {
      await refreshKbs(kbId)
      await showData()
    },
    showInGraph(entityName) {
      // turnTo and not switchTab: the graph pane's show is skipped, as loadAround is called in its
      // place.
      turnTo('graph')
      void graph.loadAround(entityName)
    },
  }
  const place = (key: Tab) => $(`[data-tvpane=${key}]`, mask)
  const graph = graphPane(place('graph'))
  // basesPane gets showData before panes is assigned. Called while the panes are still being
  // built, it would read panes too early and reject.
  const panes: Record<Tab, Pane> = {
    kb: basesPane(place('kb'), frame, showData),
    entity: entitiesPane(place('entity'), frame),
    triple: triplesPane(place('triple'), frame),
    graph,
    extract: extractionPane(place('extract'), frame),
    io: transferPane(place('io'), frame),
    agent: agentPane(place('agent')),
  }

  async function showData(): Promise<void> {
    const hasChanged = seenChanges !== UI.kbChanges
    // Noted before the loop, so a later call at the same count reloads the panes instead of
    // resetting them again.
    seenChanges = UI.kbChanges
    for (const pane of Object.values(panes)) {
      // Resets start together and are not waited for; reloads run one after another.
      if (hasChanged) void pane.reset?.()
      else await pane.reload?.()
    }
  }

  function turnTo(key: Tab): void {
    UI.tab = key
    showTab(mask, key)
  }

  function switchTab(key: Tab): void {
    turnTo(key)
    void panes[key].show?.()
  }

  watchTabs(mask, key => switchTab(key as Tab))
  onPress($('.dialog-foot', mask), {
    back() {
      window.closeModal(mask)
      // It is there again where this one was opened from it.
      if (!$('#modal-root .kb-list')) window.openKbModal()
    },
  })
  // These three start loading before the first tab is chosen; the other panes get no reload here.
  for (const key of ['kb', 'entity', 'triple'] as const) void panes[key].reload?.()
  switchTab(firstTab)
}
