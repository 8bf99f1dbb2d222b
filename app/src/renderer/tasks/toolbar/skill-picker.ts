/** Which skills a task in manual mode gets. */
import {
  $,
  $$,
  callPage,
  closeModal,
  enabledSkills,
  html,
  modalShell,
  openModal,
  say,
  state,
  toast,
} from '../../common'

/**
 * The ticks live only in the dialog's checkboxes. state.manualSkillIds decides what starts ticked
 * and changes on confirmation alone, so a dialog that goes away otherwise leaves the earlier
 * choice as it was.
 */
export function openSkillPicker(): void {
  const skills = enabledSkills()
  const mask = openModal(
    modalShell(
      '勾选技能（手动模式）',
      html`
        ${skills.length === 0 && html`<div class="empty">暂无可用技能</div>`}
        ${skills.map(
          ({ id, name, description }) => html`
            <label class="check">
              <input type="checkbox" value="${id}" ${state.manualSkillIds.includes(id) && 'checked'}>
              <span class="grow path" translate="no">${name} <small class="clamp" title="${description}">${description}</small></span>
            </label>`,
        )}`,
      html`
        <button type="button" class="btn develop" title="${say('AI 对话开发 / 改进技能（生成后可安装到技能列表）')}">🧪 开发技能…</button>
        <button type="button" class="btn main">确定</button>`,
    ),
    { sm: true },
  )
  $('.develop', mask).addEventListener('click', () => callPage('openSkillDevModal'))
  $('.main', mask).addEventListener('click', () => {
    // The chosen ids are replaced, not merged. An id whose skill isn't among enabledSkills() has
    // no checkbox here, so confirming drops it, and with nothing ticked the list becomes empty.
    state.manualSkillIds = $$<HTMLInputElement>('input:checked', mask).map(({ value }) => value)
    toast(`已勾选 ${state.manualSkillIds.length} 个技能`, 'info')
    closeModal(mask)
  })
}
