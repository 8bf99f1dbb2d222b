/** Making one of the user's skills a system skill. */
import type { SkillView } from '../../../shared/skills'
import { $, API, html, modalShell, openModal, state, titled, toast, whileReading } from '../../common'
import { setSkills } from './list'

export function openSkillPromoteModal(back: (from: HTMLElement) => void): void {
  const candidates = state.skills.filter(skill => skill.source === 'user' && !skill.protected)
  if (candidates.length === 0) {
    toast('暂无可设为系统技能的技能（请先上传或创建技能）', 'warn')
    return
  }
  const foot = html`<button type="submit" form="promotion" class="btn main">保存为系统技能</button>`
  const mask = openModal(modalShell('自定义系统技能', body(candidates), foot), { sm: true })
  const choice = $<HTMLSelectElement>('select', mask)
  const name = $<HTMLInputElement>('input', mask)
  const description = $<HTMLTextAreaElement>('textarea', mask)
  const fill = () => {
    const skill = candidates[choice.selectedIndex]!
    name.value = skill.name
    description.value = skill.description
  }
  fill()
  choice.addEventListener('change', fill)
  $('form', mask).addEventListener('submit', async event => {
    event.preventDefault()
    const promotion = { name: choice.value, newName: name.value.trim(), newDescription: description.value.trim() }
    if (!promotion.newName) return toast('请输入技能名称', 'error')
    const answer = await whileReading($('.main', mask), '保存中…', () => API.skillPromoteSystem(promotion))
    if (!answer.ok) return toast(answer.error.message, 'error', 7000)
    setSkills(answer.value)
    toast('✅ 已保存为系统技能', 'success')
    back(mask)
  })
}

const body = (candidates: SkillView[]) => html`
  <p class="hint">所选技能将成为系统技能：不可删除、不可下载，只能升级。名称与描述可修改，默认沿用该技能自己的。</p>
  <form id="promotion" class="stack" autocomplete="off">
    <label class="field">
      <span>选择技能</span>
      <select translate="no">${candidates.map(
        ({ name, description }) =>
          html`<option value="${name}">${name}${description && `\u3000—\u3000${description.slice(0, 40)}`}</option>`,
      )}</select>
    </label>
    <label class="field"><span>${titled('技能名称（仅小写字母 / 数字 / 连字符）')}</span><input></label>
    <label class="field"><span>技能描述</span><textarea rows="3"></textarea></label>
  </form>`
