/** What the agent backend remembers of a session, and what can be read from it. */

export interface BackendEvent {
  type: string
  // biome-ignore lint/suspicious/noExplicitAny: each type of event brings data of its own
  data?: any
}

export interface SessionHistory {
  events?: { event?: BackendEvent }[]
}

interface TextPart {
  type?: string
  text?: unknown
}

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
