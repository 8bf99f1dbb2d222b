/** The local commands that a skill recommends. None of them runs until it is enabled here. */
import type { LocalRuleCandidate } from '../../../shared/settings'
import type { SkillView } from '../../../shared/skills'
import {
  $$,
  API,
  closeModal,
  html,
  modalShell,
  openModal,
  pressed,
  state,
  toast,
  verbatim,
  whileBusy,
} from '../../common'
import { isRuleEnabled } from './list'

/**
 * Used where a rule has no timeout, or one that is zero or not a number. It serves the display
 * alone; the rule is saved with what it came with.
 */
const DEFAULT_TIMEOUT_MS = 900_000

export function openSkillLocalCmdModal(skill: SkillView): void {
  const { name, localRules } = skill
  if (localRules.length === 0) {
    toast('该技能没有自带的本地直呼推荐规则', 'warn', 5000)
    return
  }
  const title = html`⚡ 本地直呼（0 token）· ${verbatim(name)}`
  const mask = openModal(modalShell(title, body(localRules), foot), { lg: true })
  // One listener serves both buttons in the foot. Clicks on the checkboxes arrive here too, but
  // name no action.
  mask.addEventListener('click', async event => {
    const { action } = pressed(event)
    if (!action) return
    const boxes = $$<HTMLInputElement>('input', mask)
    // Boxes and rules are paired by position: `row` draws one input for each rule, in the order of
    // `localRules`. Another input in this dialog would shift the pairs. For `all` the ticks aren't
    // looked at.
    const chosen = localRules.filter((_rule, index) => action === 'all' || boxes[index]!.checked)
    if (chosen.length === 0) return toast('请先勾选要启用的规则', 'warn', 5000)
    // `origin` is left out of what is saved, and the skill's name is added as `sourceSkill`. An
    // unticked rule is merely not sent, so unticking one that is already enabled doesn't switch it
    // off here.
    const rules = chosen.map(({ origin, ...rule }) => ({ ...rule, sourceSkill: name, enabled: true }))
    const answer = await whileBusy(event.target as HTMLButtonElement, () => API.localCommandsSaveMany(rules))
    if (!answer.ok) return toast(answer.error.message || '启用失败', 'error', 8000)
    // Must happen before the dialog closes: `isRuleEnabled` reads these settings when the skills
    // dialog redraws its badges on return.
    if (state.settings) state.settings.localCommands = answer.value
    toast(`已启用 ${rules.length} 条本地直呼规则：命中即直接执行本机脚本（0 token）`, 'success', 8000)
    closeModal(mask)
  })
}

const foot = html`
  <button type="button" class="btn" data-do="all">全部启用</button>
  <button type="button" class="btn main" data-do="ticked">启用所选规则（0 token）</button>`

const body = (rules: LocalRuleCandidate[]) => html`
  <div class="notice stack">
    <p>启用后，任务文字命中触发说法时直接执行本机脚本，不发起任何模型请求、token 恒为 0，任务详情中标注「本地直呼（未调用模型）· 0 token」。未命中、缺少参数或脚本已删除时，照旧交给模型。</p>
    <p>脚本只来自该技能的文件夹，仍受脚本安全检查、白名单指纹与运行时看门狗约束；不启用则不会生效。</p>
  </div>
  <div class="list">${rules.map(row)}</div>
  <p class="hint">启用后也可在【系统设置】→「本地直呼命令」里查看 / 停用 / 删除这些规则。</p>`

const code = (text: string) => html`<code translate="no">${text}</code>`

function row(rule: LocalRuleCandidate) {
  const { name, origin, pattern, script, argsTemplate, timeoutMs, note } = rule
  const isEnabled = isRuleEnabled(rule)
  // Milliseconds become whole seconds: a missing timeout gives 900_000 / 1000 = 900, and 1500
  // gives 2.
  const seconds = Math.round((Number(timeoutMs) || DEFAULT_TIMEOUT_MS) / 1000)
  return html`
    <div class="card">
      <div class="card-title">
        <label class="check"><input type="checkbox" ${isEnabled && 'checked'}>${verbatim(__i18n.translateStandIn(name))}</label>
        <span class="tag">${origin === 'manifest' ? '技能自带声明' : '软件内置推荐'}</span>
        ${isEnabled && html`<span class="badge good">已启用</span>`}
      </div>
      <div class="card-text">触发说法（正则）：${code(pattern)}</div>
      <div class="card-text">执行脚本：${verbatim(script)}</div>
      <div class="card-text">参数模板：${code(JSON.stringify(argsTemplate ?? []))} ｜ 超时 ${seconds} 秒</div>
      ${note && html`<div class="card-text">${verbatim(__i18n.translateStandIn(note))}</div>`}
    </div>`
}
