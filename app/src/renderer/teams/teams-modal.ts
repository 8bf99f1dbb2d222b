/** The way to every team and management group. It shows them as they were when it opened. */

import type { IpcResult } from '../../shared/ipc-result'
import type { Choices } from '../agents/agents-modal/choices'
import {
  API,
  closeDialogs,
  confirmBox,
  html,
  modalShell,
  openModal,
  pressed,
  say,
  state,
  tabs,
  toast,
  watchTabs,
} from '../common'
import { openManagerCreateModal } from './editors/manager-editor'
import { openPmEditorModal } from './editors/pm-editor'
import { openPresetTeamWizard } from './editors/preset-wizard'
import { openTeamCreateModal } from './editors/team-wizard'
import { readLists } from './lists'
import { openManagerView } from './manager-view'
import { openTeamPromoteModal } from './promote'
import { builtTeams } from './team-rows'
import { closeTeamView, openTeamView } from './team-view'

/**
 * A hindrance does two things at once: it disables the button and becomes its tooltip. An empty
 * one leaves the button usable.
 */
const offer = (action: string, hint: string, button: string, hindrance = '') => html`
  <div class="team-offer">
    <p>${hint}</p>
    <button type="button" class="btn main" data-do="${action}" title="${say(hindrance)}"
      ${hindrance !== '' && 'disabled'}>${button}</button>
  </div>`

/**
 * Shared by the preset tab and the tab of built teams, which shows it while there are none.
 */
const presetOffer = () =>
  offer(
    'preset',
    '按场景模板（工程方案编制 / 投标方案 / 科研方案 / 视频制作 / 通用方案）一键创建，内置「预审 → 初步方案 → 契约锁定 → 业务Agent执行 → 验收打回」通用流程。',
    '🎯 系统类通用团队 · 一键创建',
  )

/**
 * Reads state.teams at the moment of drawing. With 0 or 1 teams the management group is barred,
 * and it stays so until the dialog is drawn again.
 */
const body = () =>
  tabs(
    [
      {
        id: 'preset',
        label: '🎯 系统类通用团队',
        panel: presetOffer(),
      },
      {
        id: 'custom',
        label: '➕ 自定义创建',
        panel: offer(
          'custom',
          '自由组建：项目经理 Agent（群主）+ 多个主业务 Agent（成员），完全自定义角色与分工。',
          '➕ 自定义创建多Agent团队',
        ),
      },
      {
        id: 'manager',
        label: '🕹️ 管理群',
        panel: offer(
          'manager',
          '由管理者 Agent 接收总体目标，拆解派发给多个多Agent群项目经理执行并汇总（需先创建 ≥2 个多Agent群）。',
          '🕹️ 创建多项目经理Agent管理群',
          state.teams.length < 2 ? '需先创建至少 2 个多Agent群' : '',
        ),
      },
      { id: 'built', label: '📋 已建团队', panel: html`${builtTeams()}${state.teams.length === 0 && presetOffer()}` },
      {
        id: 'system',
        label: '⭐ 系统多Agent团队',
        panel: offer(
          'system',
          '把已创建的团队（系统类通用团队 或 自定义团队）设为「系统内置多Agent团队」，设为后不可删除、只能修改更新。',
          '⭐ 设为系统多Agent团队',
        ),
      },
    ],
    'built',
  )

/** With an open one it takes that one's place. */
export async function openTeamsModal(instead?: HTMLElement): Promise<void> {
  // Read before anything is drawn; the editors opened from this dialog get the same choices.
  const choices = await readLists()
  // The user may have closed the old dialog during the reading. Going on would bring back a dialog
  // they had left.
  if (instead && !instead.isConnected) return
  const foot = html`<button type="button" class="btn" data-close>关闭</button>`
  const mask = openModal(modalShell('🫂 多Agent团队', body(), foot), {
    lg: true,
    instead,
    // Draws a whole new dialog in this one's place, with its lists read again.
    onReturn: () => openTeamsModal(mask),
  })
  watchTabs(mask)
  // One listener serves every button. The action table is made per click for the pressed id, and a
  // click that names no known action does nothing.
  mask.addEventListener('click', event => {
    const { action = '', id = '' } = pressed(event)
    return actions(mask, choices, id)[action]?.()
  })
}

function actions(mask: HTMLElement, choices: Choices, id: string): Record<string, () => unknown> {
  // For actions that lead to a view in the page: the dialogs go first, or they would cover it. The
  // editors skip this and leave the team dialog in place.
  const leave = (open: () => unknown) => () => {
    closeDialogs()
    return open()
  }
  // Resolves to true only if the request succeeded; a declined question and a failed request both
  // give false. After success the dialog is redrawn without waiting, so the caller goes on at
  // once.
  const change = async (request: (id: string) => Promise<IpcResult<unknown>>, news: string, question?: string) => {
    if (question && !(await confirmBox(question))) return false
    const answer = await request(id)
    toast(answer.ok ? news : answer.error.message, answer.ok ? 'success' : 'error')
    if (answer.ok) void openTeamsModal(mask)
    return answer.ok
  }
  return {
    preset: openPresetTeamWizard,
    // No id means a new team, whereas edit passes one to the same function.
    custom: () => openTeamCreateModal(undefined, choices),
    manager: () => openManagerCreateModal(),
    system: openTeamPromoteModal,

    enter: leave(() => openTeamView(id)),
    edit: () => openTeamCreateModal(id, choices),
    editPm: () => openPmEditorModal(id, choices),
    restore: () => change(API.teamRestore, '群已启用'),
    dissolve: () =>
      change(API.teamDissolve, '群已解散', '确定解散该群？解散后本轮执行会停止，群保留可重新启用（消息记录保留）。'),
    async remove() {
      const isGone = await change(
        API.teamRemove,
        '群已删除',
        '确定删除该群？将停止本轮执行并清空该群的消息记录（不可恢复）。',
      )
      // The chat view is closed only if it shows the very team that was removed; another team's
      // view stays.
      if (isGone && state.teamViewId === id) closeTeamView()
    },

    enterGroup: leave(() => openManagerView(id)),
    editGroup: () => openManagerCreateModal(id),
    removeGroup: () => change(API.managerRemove, '管理群已删除', '确定删除该管理群？（不影响其管理的各多Agent群）'),
  }
}
