/** Feishu proves itself by the Verification Token in its body. Events that it has encrypted show none, and are refused. */

import { fieldsOf, listIn, parseObject, recordIn } from '../../../shared/json'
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
  const text = textOf(message.content)
  const isAnnouncement = text.includes(EVERYBODY)
  const { user_id, open_id, union_id }: Loose = body.event?.sender?.sender_id ?? {}
  return {
    text: isStale || isAnnouncement ? '' : withNames(text, message),
    marks: [asText(message.message_id) || asText(body.header?.event_id)],
    sender: [user_id, open_id, union_id].map(textOrNothing).find(Boolean) ?? '',
  }
}

const EVERYBODY = '@_all'

function textOf(content: unknown): string {
  const said: Loose | undefined = typeof content === 'string' ? parseObject(content) : fieldsOf(content)
  if (!said) return textOrNothing(content)
  return Array.isArray(said.content) ? richText(said) : textOrNothing(said.text) || textOrNothing(said.content)
}

/** Paragraphs of pieces: words, links, people, pictures. */
function richText({ title, content }: Loose): string {
  const textOfPiece = ({ tag, text, href, user_id }: Loose): string => {
    if (tag === 'at') return ` ${textOrNothing(user_id)} `
    return textOrNothing(text) + (tag === 'a' && href !== text ? `（${textOrNothing(href)}）` : '')
  }
  const paragraphs = listIn(content).map(pieces => listIn(pieces).map(fieldsOf).map(textOfPiece).join(''))
  return [textOrNothing(title), ...paragraphs].join('\n').trim()
}

/**
 * People stand in a text as placeholders, which become their names. Only the robot's own goes: in a group, a message
 * begins with it. The longest go first: `@_user_1` is in `@_user_10`.
 */
function withNames(text: string, { mentions, chat_type }: Loose): string {
  const mentioned: Loose[] = listIn(mentions)
    .map(fieldsOf)
    .filter(({ key }) => textOrNothing(key))
    .sort((one: Loose, other: Loose) => other.key.length - one.key.length)
  const addressed = chat_type === 'p2p' ? undefined : mentioned.find(({ key }) => text.trimStart().startsWith(key))
  const isRobot = (one: Loose) => (one.mentioned_type ? one.mentioned_type !== 'user' : one === addressed)
  return mentioned
    .reduce((rest, one) => rest.replaceAll(one.key, isRobot(one) ? '' : textOrNothing(one.name)), text)
    .replace(/ {2,}/g, ' ')
    .trim()
}
