/** Where a new message goes: to the page, and the ones that matter to the chat's group robot. */
import { MANAGER_CHAT, type MessageKind, type TeamMessage } from '../../shared/teams'
import { errorText } from '../../system/util'
import type { TeamContext } from './context'
import { findTeam } from './team-store'

const KEY_KINDS: MessageKind[] = ['deliver', 'final', 'error']

export function broadcast(context: TeamContext, message: TeamMessage): void {
  try {
    context.deps.emit('teamMessage', message)
  } catch (error) {
    context.log(`广播失败: ${errorText(error)}`)
  }
  try {
    notifyMessage(context, message)
  } catch (error) {
    context.log(`通知转发失败: ${errorText(error)}`)
  }
}

/** Nobody waits for the robot. */
function notifyMessage(context: TeamContext, { teamId, from, kind, text }: TeamMessage): void {
  if (from.role !== 'pm' && !KEY_KINDS.includes(kind)) return
  const group = context.managers.find(({ id }) => MANAGER_CHAT + id === teamId)
  const chat = group ?? findTeam(context, teamId)
  if (!chat?.notify?.webhookUrl) return
  context.deps.notify
    .send(
      chat.notify.type,
      chat.notify.webhookUrl,
      `【${group ? '管理群' : '群'}「${chat.name}」】${from.name}：${text}`,
    )
    .catch(error => context.log(`通知发送失败: ${errorText(error)}`))
}
