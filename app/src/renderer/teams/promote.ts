/** The dialog that turns a team into a system team, which can be changed but not removed. */
import type { TeamSummary } from '../../shared/teams'
import { API, html, openNamingDialog, state, toast } from '../common'

/**
 * Holds what doesn't depend on how the naming dialog is opened; `openTeamPromoteModal` spreads it
 * and adds the title, the choice and the texts.
 */
export const TEAM_NAMING = {
  labels: { name: '团队名称', description: '团队描述', unnamed: '请输入团队名称' },
  save: (change: { id: string }) => API.teamPromoteSystem(change),
  // The answer to the saving is the whole list of teams, so it replaces the one held instead of
  // being merged.
  onSaved(teams: TeamSummary[]): void {
    state.teams = teams
  },
}

export function openTeamPromoteModal(): void {
  // System teams are left out, as there is nothing more to turn them into. With no other team a
  // toast takes the dialog's place.
  const items = state.teams.filter(({ system }) => !system)
  if (items.length === 0) {
    toast('暂无可设为系统团队的多Agent团队（请先创建多Agent团队）', 'warn')
    return
  }
  const hint = html`
    ${__i18n.t('agents.promote.from')}<strong>已创建的多Agent团队</strong> 中选择一个设为<strong>${__i18n.t('team.promote.kind')}</strong>。设为后该团队不可删除，只能修改与更新。<br>
    可修改团队名称与描述（默认原团队名称/描述）。`
  openNamingDialog({
    ...TEAM_NAMING,
    title: '系统多Agent团队',
    choice: { hint, label: '选择多Agent团队' },
    items,
    button: '保存为系统多Agent团队',
    news: '✅ 已保存为系统多Agent团队',
  })
}
