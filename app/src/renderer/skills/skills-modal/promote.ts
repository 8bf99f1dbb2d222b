/** Making one of the user's skills a system skill. */
import { API, html, openNamingDialog, state, toast } from '../../common'
import { setSkills } from './list'

/** Local commands move with a skill that gets another name, and its row shows which of them are enabled. */
export async function promoteSkill(promotion: Parameters<typeof API.skillPromoteSystem>[0]) {
  const answer = await API.skillPromoteSystem(promotion)
  const rules = await API.localCommands()
  if (rules.ok && state.settings) state.settings.localCommands = rules.value
  return answer
}

export function openSkillPromoteModal(): void {
  const candidates = state.skills.filter(skill => skill.source === 'user' && !skill.protected)
  if (candidates.length === 0) {
    toast('暂无可设为系统技能的技能（请先上传或创建技能）', 'warn')
    return
  }
  openNamingDialog({
    title: '自定义系统技能',
    choice: {
      hint: html`所选技能将成为系统技能：不可删除、不可下载，只能升级。名称与描述可修改，默认沿用该技能自己的。`,
      label: '选择技能',
    },
    items: candidates.map(({ name, description }) => ({ id: name, name, description })),
    labels: { name: '技能名称（仅小写字母 / 数字 / 连字符）', description: '技能描述', unnamed: '请输入技能名称' },
    button: '保存为系统技能',
    save: ({ id, ...change }) => promoteSkill({ name: id, ...change }),
    news: '✅ 已保存为系统技能',
    onSaved: setSkills,
  })
}
