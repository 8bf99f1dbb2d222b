/** The page holds all messages of a team's chat and draws only the newest, so that a long chat opens at once. */
import type { TeamMessage } from '../../../shared/teams'
import { $, API, confirmBox, html, numbered, state, toast } from '../../common'
import { appendMessage, drawMessages, messageKey } from '../group-chat'
import { refreshTeams } from '../lists'
import { partOfView } from './parts'

const TEAM_RENDER_STEP = 100

const limitOf = (teamId: string): number => state.teamMsgLimit[teamId] ?? TEAM_RENDER_STEP

export function renderTeamMessages(teamId: string): void {
  if (teamId !== state.teamViewId) return
  const held = state.teamMsgs[teamId] ?? []
  const shown = held.slice(-limitOf(teamId))
  const older = held.length - shown.length
  drawMessages(partOfView('.group-chat'), shown, {
    whenEmpty: '群里还没有消息：在下方输入任务，点【发送】派发给项目经理。',
    above:
      older > 0 &&
      html`<button type="button" class="btn small earlier" data-do="load-earlier">${numbered('team.earlier', older, shown.length)}</button>`,
    deletable: true,
  })
}

export function loadEarlier(teamId: string): void {
  state.teamMsgLimit[teamId] = limitOf(teamId) + TEAM_RENDER_STEP
  renderTeamMessages(teamId)
}

export function onTeamMessage(message: TeamMessage): void {
  // The teams dialog is open, on whichever tab.
  if ($('.dialog [data-panel=built]')) void refreshTeams()
  const held = message.teamId === state.teamViewId && state.teamMsgs[message.teamId]
  // It may have come with the history already.
  if (!held || held.some(({ id }) => id === message.id)) return
  held.push(message)
  appendTeamMessage(message)
}

const appendTeamMessage = (message: TeamMessage): void =>
  appendMessage(partOfView('.group-chat'), message, { deletable: true })

export async function deleteMessage(teamId: string, msgId: string): Promise<void> {
  if (!(await confirmBox('确定删除这条群消息？（只删本地聊天记录，不影响群成员、任务清单和已生成的文件）'))) return
  const answer = await API.teamDeleteMsg({ teamId, msgId })
  if (!answer.ok) return toast(answer.error.message, 'error', 5000)
  state.teamMsgs[teamId] = (state.teamMsgs[teamId] ?? []).filter(message => messageKey(message) !== msgId)
  renderTeamMessages(teamId)
  toast('已删除该条群消息', 'success')
}

/** After the chat was cleared or cut short. */
export async function reloadMessages(teamId: string): Promise<void> {
  const history = await API.teamHistory({ teamId, limit: 0 })
  state.teamMsgs[teamId] = history.ok ? history.value : []
  delete state.teamMsgLimit[teamId]
  renderTeamMessages(teamId)
}
