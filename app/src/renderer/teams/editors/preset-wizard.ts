/** A team in one step: a scenario's roles are given to agents that are there. */

import type { TeamPresetView } from '../../../shared/teams'
import { stepAgents } from '../../agents/step-agents'
import {
  $,
  $$,
  API,
  field,
  html,
  mayDiscard,
  modalShell,
  openModal,
  say,
  setMarkup,
  showChosen,
  state,
  toast,
  verbatim,
  whileBusy,
} from '../../common'
import { modelSelect, NO_MODEL_YET, select, textInput, typedIn } from './fields'
import { enterSavedTeam, problemOfPm, typedPm } from './team-wizard'

/**
 * The cards are drawn in the order of presets, which the wizard relies on to find the preset of a
 * card. The section for the form stays hidden until one is chosen.
 */
const body = (presets: TeamPresetView[]) => html`
  <p class="hint">选一个<b>系统类通用场景模板</b>：内置「预审 → 项目经理初步方案 → 契约产出锁定 → 用户审核 → 业务Agent执行 → 验收打回」通用流程，按场景的角色名册一键建群；也可点「➕ 自定义创建」自由组建。</p>
  <div class="pair">
    ${presets.map(
      ({ key, icon, name, description }) => html`
        <button type="button" class="card link preset" data-preset="${key}" aria-pressed="false">
          <span class="card-title">${icon || '🧩'} <b>${name}</b></span>
          <span class="card-text">${description}</span>
        </button>`,
    )}
  </div>
  <section class="section preset-form" hidden></section>`

/**
 * Uses the input names pmName and modelConfigId because typedPm reads those. Each role's select is
 * named after its key, such as role-x for the key x, and create looks it up by the same name.
 */
const form = ({ icon, name, contractFileName, roles }: TeamPresetView) => html`
  <h3>${icon} ${name} · 角色名册（${roles.length} 个角色）</h3>
  <p class="hint">锁定契约文件：<b>${verbatim(contractFileName)}</b>（由「${roles.find(role => role.contract)?.name ?? '契约产出Agent'}」产出并锁定）</p>
  ${field('团队名称', textInput('name', say(name)))}
  ${field('项目经理 Agent 名称', textInput('pmName', say('项目经理Agent')))}
  ${field('项目经理模型', modelSelect(state.models.activeId, NO_MODEL_YET))}
  <p class="hint">给各角色映射已创建的 Agent（<b>契约产出角色必填</b>，其余按需；未映射的角色建群后可再加）：</p>
  ${roles.map(({ key, name, contract, duty }) =>
    field(
      contract ? `🔒 ${name}（契约产出，必填）` : name,
      select(`role-${key}`, stepAgents(), '', '— 选择 Agent —', '⚠️ 尚无已创建 Agent（请先到【Agent 项】创建）'),
      duty,
    ),
  )}
  <div class="row form-end"><button type="button" class="btn main save">💾 按此模板创建团队</button></div>`

export async function openPresetTeamWizard(): Promise<void> {
  const answer = await API.teamPresets()
  if (!answer.ok) return toast(answer.error.message, 'error')
  const presets = answer.value
  // Without presets there would be nothing to choose, so no dialog is opened.
  if (presets.length === 0) return toast('暂无系统类通用团队模板', 'warn')
  const mask = openModal(modalShell('🎯 系统类通用团队 · 一键创建', body(presets)), { lg: true })
  const cards = $$('[data-preset]', mask)
  for (const [index, card] of cards.entries()) {
    card.addEventListener('click', async () => {
      // Asked before anything changes: showForm replaces the form and with it the entries made for
      // the preset chosen before. A refusal leaves both the form and the marked card alone.
      if (!(await mayDiscard(mask))) return
      // Goes over all the cards, so that the one chosen earlier loses its mark.
      for (const other of cards) showChosen(other, other === card)
      showForm(mask, presets[index]!)
    })
  }
}

/**
 * Each call draws a new form with a new save button, so the listener is added to a fresh element
 * and remembers the preset just chosen. Looking for the button within area keeps it to this form.
 */
function showForm(mask: HTMLElement, preset: TeamPresetView): void {
  const area = $('.preset-form', mask)
  setMarkup(area, form(preset))
  area.hidden = false
  const button = $<HTMLButtonElement>('.save', area)
  button.addEventListener('click', () => whileBusy(button, () => create(mask, preset)))
}

/**
 * The checks of the project manager come before the request, so a missing name or model costs no
 * call.
 */
async function create(mask: HTMLElement, { key, name, roles }: TeamPresetView): Promise<void> {
  const pm = typedPm(mask)
  const problem = problemOfPm(pm)
  if (problem) return toast(problem, 'error')
  // Roles left without an agent are dropped, not sent as empty strings. Of three roles with two
  // agents chosen, roleAgentMap gets two entries.
  const mapped = roles.map(role => [role.key, typedIn(mask, `role-${role.key}`)]).filter(([, agentId]) => agentId)
  // An emptied team name falls back to the name of the preset.
  const answer = await API.teamCreateFromPreset({
    presetKey: key,
    name: typedIn(mask, 'name') || name,
    pm,
    roleAgentMap: Object.fromEntries(mapped),
  })
  // The dialog stays open after a failure, so the mapping needn't be made again.
  if (!answer.ok) return toast(answer.error.message, 'error', 6000)
  await enterSavedTeam(mask, answer.value.id, '✅ 已按模板创建团队')
}
