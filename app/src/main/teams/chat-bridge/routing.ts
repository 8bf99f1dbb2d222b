/** A phone's message reaches its team or management group. Whoever has sent it hears why, when it doesn't. */
import { MANAGER_CHAT } from '../../../shared/teams'
import type { BridgeTarget } from '../../../shared/teams/chat-bridge'
import { errorText, truncate } from '../../../system/util'
import { post } from '../chat-logs'
import type { TeamContext } from '../context'
import { submitManager } from '../dispatch/dispatch'
import { findManager } from '../managers/records'
import type { Sender } from '../round'
import { submit } from '../rounds/submit'
import { findTeam } from '../team-store'

export async function takeFromPhone(
  context: TeamContext,
  { targetType, targetId }: BridgeTarget,
  text: string,
  sender: Sender,
): Promise<void> {
  const isForGroup = targetType === 'manager'
  try {
    if (isForGroup) submitManager(context, targetId, text, sender)
    else await submit(context, targetId, { text, sender })
  } catch (error) {
    const isThere = isForGroup ? findManager(context, targetId) : findTeam(context, targetId)
    const notice = `消息「${truncate(text, 60)}」没有处理：${errorText(error)}`
    if (isThere) post(context, { teamId: (isForGroup ? MANAGER_CHAT : '') + targetId, kind: 'error', text: notice })
    throw error
  }
}
