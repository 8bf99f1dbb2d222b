/** Feishu proves itself by the Verification Token in its body. Events that it has encrypted show none, and are refused. */

import { recordIn } from '../../../shared/json'
import type { FeishuCredentials } from '../../../shared/teams/chat-bridge'
import { asText } from '../../../system/util'
import { type Callback, isSameSecret, type Loose, type Meaning, textOrNothing } from './callback'
import { isFresh } from './taken-callbacks'

export function readFeishu({ verifyToken }: Partial<FeishuCredentials>, callback: Callback): Meaning | null {
  const body: Loose = recordIn(callback.body)
  if (!verifyToken || !isSameSecret(body.header?.token ?? body.token, verifyToken)) return null
  if (body.challenge) return { echo: JSON.stringify({ challenge: body.challenge }), contentType: 'application/json' }
  const message: Loose = body.event?.message ?? {}
  const sentAt = Number(body.header?.create_time ?? message.create_time)
  // Refused, it would come again and again.
  const isStale = sentAt > 0 && !isFresh(sentAt)
  return {
    text: isStale ? '' : withoutMentions(extractText(message.content), message.mentions),
    marks: [asText(message.message_id)],
  }
}

function extractText(content: unknown): string {
  let said = content
  try {
    if (typeof content === 'string') said = JSON.parse(content)
  } catch {
    return textOrNothing(content)
  }
  return textOrNothing((said as Loose | null)?.text) || textOrNothing((said as Loose | null)?.content)
}

/** In a group, every message opens with a placeholder for the robot. The longest go first: `@_user_1` is in `@_user_10`. */
function withoutMentions(text: string, mentions: unknown): string {
  const keys = (Array.isArray(mentions) ? mentions : []).map(mention => textOrNothing(mention?.key))
  return keys
    .sort((one, other) => other.length - one.length)
    .reduce((rest, key) => rest.replaceAll(key, ''), text)
    .trim()
}
