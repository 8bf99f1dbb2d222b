/** What the agent backend remembers of a session, and what can be read from it. */
import { type BackendClient, DshError } from './dsh-client'

export interface BackendEvent {
  type: string
  // biome-ignore lint/suspicious/noExplicitAny: each type of event brings data of its own
  data?: any
}

export interface TurnEndReason {
  kind?: string
  error?: { message?: string }
}

interface SessionHistory {
  events?: { event?: BackendEvent }[]
  /** The backend doesn't know the session any more, so nothing will come of it. */
  isLost?: true
}

export const SESSION_LOST = '平台后台退出过，正在进行的会话已中断'

interface TextPart {
  type?: string
  text?: unknown
}

/** A session that can't be asked has no history. */
export const historyOf = (dsh: Pick<BackendClient, 'rpc'>, sessionId: string): Promise<SessionHistory> =>
  dsh.rpc<SessionHistory | null>('session.history', { sessionId }).then(
    history => history ?? {},
    error => (error instanceof DshError && error.isRefusal ? { isLost: true } : {}),
  )

/** The text of the last answer that the model gave; empty when there is none. */
export function lastReply({ events = [] }: SessionHistory): string {
  const replies = events.flatMap(({ event }) => {
    if (event?.type !== 'message' && event?.type !== 'assistant/message') return []
    const { role, content } = event.data?.message ?? {}
    if (role !== 'assistant' || !Array.isArray(content)) return []
    const texts = content.flatMap(({ type, text }: TextPart) =>
      type === 'text' && typeof text === 'string' ? text : [],
    )
    return texts.length > 0 ? texts.join('\n') : []
  })
  return replies.at(-1) ?? ''
}
