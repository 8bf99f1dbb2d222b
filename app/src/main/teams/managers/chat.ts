/** Who speaks in a management group. One that is gone is silent. */
import {
  MANAGER_CHAT,
  type MessageEndpoint,
  type MessageKind,
  type MessageMeta,
  type TeamRecord,
} from '../../../shared/teams'
import { post } from '../chat-logs'
import type { TeamContext } from '../context'
import type { Sender } from '../round'
import { userOf } from '../round-chat'
import { findManager } from './records'

type Say = (kind: MessageKind, text: string, meta?: Partial<MessageMeta>) => void

/**
 * Gives ready voices for the group's chat. The manager's name is read once, here, but each voice
 * looks for the group again whenever it speaks, so one that was made earlier falls silent once the
 * group is removed.
 */
export function voicesOf(context: TeamContext, groupId: string, sender?: Sender) {
  const voice =
    (from: MessageEndpoint, own: Partial<MessageMeta> = {}): Say =>
    (kind, text, meta) => {
      if (!findManager(context, groupId)) return
      post(context, {
        teamId: MANAGER_CHAT + groupId,
        from,
        kind,
        text,
        meta: { generated: 'deterministic', ...own, ...meta },
      })
    }
  const user = userOf(sender)
  return {
    user: voice(user.from, user.meta),
    manager: voice({ role: 'pm', id: 'manager', name: findManager(context, groupId)?.manager?.name || '管理者Agent' }),
    // Speaks as a member whose id is the team's. The teamId goes into the message's meta unless
    // the call's own meta replaces it.
    team: ({ id, name }: Pick<TeamRecord, 'id' | 'name'>) => voice({ role: 'member', id, name }, { teamId: id }),
  }
}

/**
 * Two names A and B become 「A」、「B」, and no names an empty string.
 */
export const quotedNames = (names: readonly string[]): string => names.map(name => `「${name}」`).join('、')
