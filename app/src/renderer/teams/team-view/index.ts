/**
 * A team's chat: the user sends goals, confirms plans and watches the members work. The view owns no data. It reads the
 * team when it opens and when a round ends, and follows the pushed events in between, also while it is minimised.
 */
import type { IpcResult } from '../../../shared/ipc-result'
import { $, API, button, confirmBox, html, pressed, state, toast } from '../../common'
import {
  closeChat,
  groupChatHtml,
  minimizeChat,
  openChat,
  restoreChat,
  watchMessages,
  withArrived,
} from '../group-chat'
import { teamComposerHtml, watchTeamComposer } from './composer'
import { confirmPlan } from './confirm-bar'
import { openAddMemberModal, openTeamLogCleanModal, showTeamInfo } from './dialogs'
import { refreshTeam, renderTeamHeader, renderTeamStatus } from './header'
import { LIVE_PANEL, showLiveEnd } from './live-panel'
import { forgetMemberStates } from './members'
import { deleteMessage, loadEarlier, renderTeamMessages } from './messages'

export { onTeamState } from './header'
export { onTeamLive } from './live-panel'
export { onTeamMessage } from './messages'

const view = () => $('#team-view')

const chatHtml = () =>
  groupChatHtml({
    title: '🫂 加载中…',
    buttons: html`${[
      button('info', '📋 成员/规则', 'small', '查看成员/规则/策略'),
      button('clean', '🧹 清理记录', 'small', '自己清理本群聊天记录：删单条 / 只留最近 N 条 / 全部清空'),
      button('stop', '⛔ 停止本轮', 'small danger', '停止本轮所有执行'),
      button('dissolve', '解散', 'small danger', '解散本群'),
      button('minimize', '— 最小化', 'small quiet', '最小化到右下角小窗（不退出群，可继续后台执行）'),
      button('close', '✕ 关闭', 'small quiet', '关闭群聊（返回主界面）'),
    ]}`,
    status: html`<div class="team-status" hidden></div>`,
    confirmations: html`<div class="group-confirm" hidden></div>`,
    composer: teamComposerHtml(),
    sideEnd: LIVE_PANEL,
  })

export async function openTeamView(id: string): Promise<void> {
  const teamId = String(id)
  // Must come before the new id is set, because it clears the id along with the files, the switch
  // and the member news of the chat before.
  closeTeamView()
  state.teamViewId = teamId
  // `onTeamMessage` adds to a list that exists, so the empty one gathers what arrives while the
  // history is still being read.
  state.teamMsgs[teamId] = []
  const chat = openChat(view(), chatHtml())
  // A function and not the list itself, since deleting and reloading put a new array into the
  // state.
  watchMessages(chat, () => state.teamMsgs[teamId] ?? [])
  watchTeamComposer(chat, teamId)
  // One listener serves all buttons of the chat, also those drawn later. A click without a known
  // action does nothing.
  chat.addEventListener('click', event => {
    const { action = '', id = '' } = pressed(event)
    void ACTIONS[action]?.(teamId, id)
  })
  // Catches calls that reject. Answers that merely say no are dealt with inside.
  await loadTeamView(chat, teamId).catch(error => toast(`加载群聊失败：${error.message}`, 'error'))
}

async function loadTeamView(chat: HTMLElement, teamId: string): Promise<void> {
  // A limit of 0 brings the whole history. The page itself decides how much of it is drawn.
  const [team, history] = await Promise.all([API.teamGet(teamId), API.teamHistory({ teamId, limit: 0 })])
  // Tests the element and not the team id, because the same team may have been closed and opened
  // again meanwhile, and that newer chat does its own loading.
  if (!chat.isConnected) return
  if (!team.ok) {
    toast(team.error.message, 'error')
    return closeTeamView()
  }
  // Joins the history with the messages pushed during the request. A history that can't be read
  // doesn't close the chat, which then starts with those messages.
  state.teamMsgs[teamId] = withArrived(history.ok ? history.value : [], state.teamMsgs[teamId] ?? [])
  renderTeamHeader(team.value)
  // Who is busy isn't known from this read, so no names are given until the first event.
  renderTeamStatus(team.value.round, [])
  renderTeamMessages(teamId)
}

/**
 * Clearing the id makes later events pass this view by, and forgetting the member states stops
 * their timer. The messages stay in the state until the team is opened again.
 */
export function closeTeamView(): void {
  Object.assign(state, { teamViewId: null, teamViewTeam: null, teamAttachments: [], teamForceNew: false })
  forgetMemberStates()
  closeChat(view())
}

/**
 * Nothing in the state is cleared, unlike on closing, so pushed events still find their team.
 */
const minimizeTeamView = (teamId: string): void => minimizeChat(view(), '🫂 群', () => void restoreTeamView(teamId))

/**
 * The view has to be visible before its live panel can be scrolled. Messages are drawn from the
 * state, which was filled meanwhile, and the team is read last because that takes a request.
 */
async function restoreTeamView(teamId: string): Promise<void> {
  restoreChat(view())
  renderTeamMessages(teamId)
  showLiveEnd()
  await refreshTeam(teamId)
}

/** Asks first. Afterwards the view shows the team as it then is. */
async function change(teamId: string, question: string, request: () => Promise<IpcResult<unknown>>, done: () => void) {
  if (!(await confirmBox(question))) return
  const answer = await request()
  if (!answer.ok) return toast(answer.error.message, 'error')
  // The notice comes at once and doesn't wait for the second request.
  done()
  await refreshTeam(teamId)
}

const stopTeamRound = (teamId: string) =>
  change(
    teamId,
    '确定停止本轮？（将停止项目经理与所有主业务Agent的执行）',
    () => API.teamStopRound(teamId),
    () => toast('正在停止本轮…'),
  )

/**
 * The view stays open, and the refreshed header shows the badge of a dissolved team.
 */
const dissolveTeamFromView = (teamId: string) =>
  change(
    teamId,
    '确定解散该群？解散后本轮执行会停止，群保留可重新启用。',
    () => API.teamDissolve(teamId),
    () => toast('群已解散', 'success'),
  )

const removeMemberFromTeam = (teamId: string, memberId: string) =>
  change(
    teamId,
    '确定把该主业务Agent移出本群？若其正在执行会先停止。',
    () => API.teamRemoveMember({ teamId, memberId }),
    () => toast('已移出', 'success'),
  )

/**
 * The id is that of the entry in the task list, and not of a message.
 */
const removeRoundFromTeam = (teamId: string, historyId: string) =>
  change(
    teamId,
    '确定删除这条任务清单记录？（不影响已生成的成果文件）',
    () => API.teamRemoveRound({ teamId, historyId }),
    () => toast('已删除', 'success'),
  )

/** By the `data-do` of their buttons. The id is that of the member, entry or message around the button. */
const ACTIONS: Record<string, (teamId: string, id: string) => unknown> = {
  info: showTeamInfo,
  clean: openTeamLogCleanModal,
  add: openAddMemberModal,
  minimize: minimizeTeamView,
  close: closeTeamView,
  // Both buttons send what stands in the same field. The flag alone tells agreement from a request
  // for changes.
  accept: teamId => confirmPlan(teamId, true),
  'send-back': teamId => confirmPlan(teamId, false),
  'load-earlier': loadEarlier,
  'delete-message': deleteMessage,
  stop: stopTeamRound,
  dissolve: dissolveTeamFromView,
  'remove-member': removeMemberFromTeam,
  'remove-entry': removeRoundFromTeam,
}
