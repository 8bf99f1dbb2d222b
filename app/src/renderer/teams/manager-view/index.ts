/**
 * A management group's chat: the user sends a goal, confirms its split and answers what the teams ask. Like a team's
 * view it owns no data, and follows the pushed events also while it is minimised.
 */
import type { IpcResult } from '../../../shared/ipc-result'
import { MANAGER_CHAT, type TeamMessage } from '../../../shared/teams'
import type { ManagerDetail, ManagerStateEvent } from '../../../shared/teams/managers'
import { $, API, button, confirmBox, html, pressed, setMarkup, speak, state, toast, verbatim } from '../../common'
import {
  appendMessage,
  closeChat,
  composerHtml,
  drawMessages,
  groupChatHtml,
  minimizeChat,
  openChat,
  restoreChat,
  shownText,
  watchComposer,
  watchMessages,
  withArrived,
} from '../group-chat'
import { openAddPmTeamModal } from './add-team'
import { partOfView, showGroup } from './drawing'

/**
 * Looked up at each use, so nothing here holds on to an element.
 */
const view = () => $('#manager-view')

const chatHtml = () =>
  groupChatHtml({
    title: '🕹️ 加载中…',
    buttons: html`${[
      button('add', '＋ 添加项目经理Agent', 'small', '添加一个多Agent群项目经理到本管理群'),
      button('minimize', '— 最小化', 'small quiet', '最小化到右下角小窗（不退出，可继续后台执行并切换其它菜单）'),
      button('close', '✕ 关闭', 'small quiet', '关闭管理群聊'),
    ]}`,
    confirmations: html`<div class="group-confirm split" hidden></div><div class="team-confirms" hidden></div>`,
    composer: composerHtml(
      '给管理者 Agent 发总目标/任务，例如：技术标编制团队做××、视频制作团队做××……（Enter 发送，Shift+Enter 换行）',
    ),
  })

/**
 * The state is set and the message list emptied before anything is asked for. From then on pushed
 * events count as belonging to this group, and messages that come during the loading gather in the
 * list until `loadManagerView` puts the history before them.
 */
export async function openManagerView(id: string): Promise<void> {
  const managerId = String(id)
  const chatId = MANAGER_CHAT + managerId
  // Two forms of one id: the bare one goes into requests and is compared with state events, the
  // one with the prefix is what the group's messages carry as their `teamId`.
  Object.assign(state, { managerRawId: managerId, managerViewId: chatId, managerViewTeam: null })
  state.managerMsgs[chatId] = []
  const chat = openChat(view(), chatHtml())
  watchMessages(chat, () => state.managerMsgs[chatId] ?? [])
  watchComposer(chat, {
    group: managerId,
    whenEmpty: '请输入要派发给管理者 Agent 的目标',
    send: text => sendManagerMessage(managerId, text),
  })
  // One listener on the chat also serves buttons that are drawn later. Actions without an entry in
  // `ACTIONS`, such as `unfold` and `open-file`, fall through here and are handled by
  // `watchMessages`. Outside a `group-confirm` the typed text is empty.
  chat.addEventListener('click', event => {
    const { action = '', id = '' } = pressed(event)
    const typed = (event.target as Element).closest('.group-confirm')?.querySelector('input')?.value.trim() ?? ''
    void ACTIONS[action]?.(managerId, id, typed)
  })
  await loadManagerView(chat, managerId).catch(error => toast(`加载管理群失败：${error.message}`, 'error'))
}

/**
 * A group that can't be had closes the view, while a history that can't be had only counts as
 * empty.
 */
async function loadManagerView(chat: HTMLElement, managerId: string): Promise<void> {
  const [group, history] = await Promise.all([API.managerGet(managerId), API.managerHistory({ managerId, limit: 0 })])
  // The chat may have been closed while the answers were on their way. Going on would write into a
  // view that is gone.
  if (!chat.isConnected) return
  if (!group.ok) {
    toast(group.error.message, 'error')
    return closeManagerView()
  }
  const { name, manager } = group.value
  const chatId = MANAGER_CHAT + managerId
  // Joins the history with what was pushed meanwhile, without repeats: a history of 1 and 2 and
  // arrivals 2 and 3 give 1, 2, 3.
  state.managerMsgs[chatId] = withArrived(history.ok ? history.value : [], state.managerMsgs[chatId] ?? [])
  setMarkup(
    $('.group-name', chat),
    html`<span class="clip">🕹️ ${verbatim(name)}（管理者：${verbatim(manager?.name ?? '')}）</span>`,
  )
  // If an event came during the loading, `onManagerState` has asked for the group again and may
  // already have filled `managerViewTeam`. That answer was asked for later than this one, so it
  // goes first.
  showGroup(state.managerViewTeam ?? group.value)
  renderManagerMessages(chatId)
}

const renderManagerMessages = (chatId: string): void =>
  drawMessages(partOfView('.group-chat'), state.managerMsgs[chatId] ?? [], {
    whenEmpty: '管理群里还没有消息：在下方输入总目标，发送给管理者 Agent。',
  })

/**
 * With the ids set to null, late answers and pushed events no longer match and are dropped by
 * `showGroup`, `onManagerState` and `onManagerMessage`. The messages stay in the state until the
 * group is opened again, which starts a new list.
 */
export function closeManagerView(): void {
  Object.assign(state, { managerRawId: null, managerViewId: null, managerViewTeam: null })
  closeChat(view())
}

/**
 * Unlike closing, this leaves the state alone, so the hidden view goes on taking events.
 */
const minimizeManagerView = (managerId: string): void =>
  minimizeChat(view(), '🕹️ 管理群', () => void restoreManagerView(managerId))

/**
 * The view is shown at once with what it has, and then brought up to date. The answer is dropped
 * if another group is open by then.
 */
async function restoreManagerView(managerId: string): Promise<void> {
  restoreChat(view())
  await refreshGroup(managerId)
}

/** When it fails, the view keeps what it shows. */
async function refreshGroup(managerId: string): Promise<void> {
  const group = await API.managerGet(managerId)
  if (group.ok) showGroup(group.value)
}

export function onManagerState({ managerId, managerName, ...news }: ManagerStateEvent): void {
  if (!managerId || managerId !== state.managerRawId) return
  const held = state.managerViewTeam
  // The view is still loading, and what it is about to draw may be older than this.
  if (!held) return void refreshGroup(managerId)
  // The event brings only some of the fields, and they replace those held. An empty manager's name
  // in it doesn't wipe out the known one.
  showGroup({ ...held, ...news, manager: { ...held.manager, name: managerName || held.manager?.name } })
}

export function onManagerMessage(message: TeamMessage): void {
  const held = message.teamId === state.managerViewId && state.managerMsgs[message.teamId]
  // A message for another chat is ignored, and so is one that is already in the list.
  if (!held || held.some(({ id }) => id === message.id)) return
  // It goes into the list as well as on screen, because unfolding looks the message up in the
  // list, and the loading draws everything from there again.
  held.push(message)
  appendMessage(partOfView('.group-chat'), message)
  const { kind, meta } = message
  // How the goal has ended, and what waits for the user.
  if (['final', 'error'].includes(kind) || meta.awaiting || meta.pending) speak(verbatim(shownText(message)))
}

/**
 * Only a failure is reported here. Nothing is drawn after a success, since the views follow the
 * pushed events.
 */
async function succeeds(request: Promise<IpcResult<unknown>>, toastMs?: number): Promise<boolean> {
  const answer = await request
  if (!answer.ok) toast(answer.error.message, 'error', toastMs)
  return answer.ok
}

/**
 * Resolves to whether the goal was accepted, which is what the composer gets back. A failure is
 * shown with a duration of its own, 6000.
 */
const sendManagerMessage = (managerId: string, text: string): Promise<boolean> =>
  succeeds(API.managerSubmit({ managerId, text }), 6000)

/**
 * `request` is a function so that nothing is sent before the user has agreed. The answer holds the
 * group as it is after the removal, and is drawn directly.
 */
async function remove(question: string, request: () => Promise<IpcResult<ManagerDetail>>, news: string): Promise<void> {
  if (!(await confirmBox(question))) return
  const answer = await request()
  toast(answer.ok ? news : answer.error.message, answer.ok ? 'success' : 'error')
  if (answer.ok) showGroup(answer.value)
}

/** By the `data-do` of their buttons, with the id of the team or entry around the button, and what is typed beside it. */
const ACTIONS: Record<string, (managerId: string, id: string, typed: string) => unknown> = {
  add: openAddPmTeamModal,
  minimize: minimizeManagerView,
  close: closeManagerView,
  'accept-split': managerId => succeeds(API.managerConfirmPlan({ managerId, accept: true, feedback: '' })),
  'redo-split': (managerId, _, feedback) => succeeds(API.managerConfirmPlan({ managerId, accept: false, feedback })),
  // With the text: that is where a team's open questions are answered.
  'accept-team': (managerId, teamId, feedback) =>
    succeeds(API.managerTeamConfirm({ managerId, teamId, accept: true, feedback })),
  'redo-team': (managerId, teamId, feedback) =>
    succeeds(API.managerTeamConfirm({ managerId, teamId, accept: false, feedback })),
  // Takes no team's id: one press covers the whole group, which is why its button stands in the
  // heading above the cards.
  authorize: managerId => succeeds(API.managerAuthorizeConfirms({ managerId })),
  'remove-member': (managerId, teamId) =>
    remove('确定把该多Agent群项目经理移出本管理群？', () => API.managerRemovePmTeam({ managerId, teamId }), '已移出'),
  'remove-entry': (managerId, historyId) =>
    remove(
      '确定删除这条任务清单记录？（不影响已生成的成果文件）',
      () => API.managerRemoveRound({ managerId, historyId }),
      '已删除',
    ),
}
