/** Where a new message goes: to the page, and the ones that matter to the chat's group robot. */
import { translateMessage, translatePhoneNotice } from '../../shared/english/forms'
import { MANAGER_CHAT, type MessageKind, type TeamMessage } from '../../shared/teams'
import { bilingual } from '../../system/user-language'
import { errorText } from '../../system/util'
import { withoutTags } from '../documents/markup'
import type { TeamContext } from './context'
import { findTeam } from './team-store'

const KEY_KINDS: MessageKind[] = ['deliver', 'final', 'error', 'stop']

/**
 * The page comes first and gets every message; a failure there is logged and doesn't keep the
 * robot from its turn.
 */
export function broadcast(context: TeamContext, message: TeamMessage): void {
  try {
    context.deps.emit('teamMessage', message)
  } catch (error) {
    context.log(`广播失败: ${errorText(error)}`)
  }
  const { teamId, from, kind, meta } = message
  // The user's own words don't go out, even with awaiting set. A project manager's do, whatever
  // their kind. Members and the system need one of KEY_KINDS or a wait for an answer: a member's
  // 'deliver' goes out, a plain 'revise' stays on the page.
  if (from.role !== 'user' && (from.role === 'pm' || KEY_KINDS.includes(kind) || meta.awaiting)) {
    const name = from.role === 'system' ? bilingual(from.name, 'System') : from.name
    send(context, teamId, `${name}${bilingual('：', ': ')}${translateMessage(message)}`)
  }
}

/** Past the chat, for what it needn't keep. */
export const tellPhone = (context: TeamContext, chatId: string, text: string): void =>
  send(context, chatId, translatePhoneNotice(text))

function send(context: TeamContext, chatId: string, text: string): void {
  // A management chat's id is the prefix and the group's id, a team's chat has the bare team id.
  // The chat must still be stored at this moment, or the text is dropped without a word.
  const group = context.managers.find(({ id }) => MANAGER_CHAT + id === chatId)
  const chat = group ?? findTeam(context, chatId)
  if (!chat?.notify?.webhookUrl) return
  try {
    const place = bilingual(
      `【${group ? '管理群' : '群'}「${chat.name}」】`,
      `[${group ? 'Management group' : 'Team'} "${chat.name}"] `,
    )
    context.deps.notify.post(chat.notify, place + withoutTags(text))
  } catch (error) {
    context.log(`通知转发失败: ${errorText(error)}`)
  }
}
