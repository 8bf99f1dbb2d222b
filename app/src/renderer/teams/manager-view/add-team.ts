/** The dialog in which one more team joins a management group. */
import { $, API, closeModal, field, html, modalShell, openModal, say, state, toast, whileBusy } from '../../common'
import { select, typedIn } from '../editors/fields'
import { showGroup } from './drawing'

export async function openAddPmTeamModal(managerId: string): Promise<void> {
  const [group, teams] = await Promise.all([API.managerGet(managerId), API.teamList()])
  // While the two requests ran, the user may have closed this group or opened another one. The
  // dialog would then belong to a group that isn't on screen.
  if (managerId !== state.managerRawId) return
  if (!group.ok) return toast(group.error.message, 'error')
  showGroup(group.value)
  // Leaves out dissolved teams and those that are in the group already, judged by the group just
  // fetched. A team list that failed counts as an empty one, so the dialog opens all the same,
  // only without a choice.
  const candidates = (teams.ok ? teams.value : [])
    .filter(({ id, status }) => status !== 'dissolved' && !group.value.pmTeams.some(({ teamId }) => teamId === id))
    .map(({ id, name, pmName }) => ({ id, name: name + say('（项目经理：') + pmName + say('）') }))
  const mask = openModal(
    modalShell(
      '＋ 添加项目经理Agent（多Agent群）',
      field(
        '选择要加入本管理群的多Agent群（其项目经理将成为本群群成员）',
        select('teamId', candidates, '', '— 选择多Agent群 —', '⚠️ 没有可添加的多Agent群（都已在群里或已解散）'),
      ),
      html`<button type="button" class="btn" data-close>取消</button><button type="button" class="btn main">加入</button>`,
    ),
  )
  const button = $<HTMLButtonElement>('.main', mask)
  button.addEventListener('click', async () => {
    const teamId = typedIn(mask, 'teamId')
    if (!teamId) return toast('请选择要加入的多Agent群', 'warn')
    const answer = await whileBusy(button, () => API.managerAddPmTeam({ managerId, teamId }))
    if (!answer.ok) return toast(answer.error.message, 'error')
    toast('已加入', 'success')
    // Only after a success. When the request fails, the dialog stays open with the choice still
    // made, and the user can try again.
    closeModal(mask)
    showGroup(answer.value)
  })
}
