/** What the strictest chat templates demand of a conversation, as those of Mistral and Gemma do. */

interface Message {
  role: string
  content?: unknown
  tool_calls?: { id: string }[]
  tool_call_id?: string
}

const NEXT: Record<string, string[]> = {
  start: ['system', 'user'],
  system: ['user'],
  user: ['assistant'],
  assistant: ['user'],
  tool: ['assistant'],
}

/** The words with which such a model refuses the conversation; empty when it takes it. */
export function templateRefusal(messages: readonly Message[]): string {
  let last = 'start'
  let open: string[] = []
  for (const { role, content, tool_calls: calls = [], tool_call_id: id = '' } of messages) {
    const expected = open.length > 0 ? ['tool'] : NEXT[last]!
    if (!expected.includes(role)) return `Unexpected role '${role}' after role '${last}'`
    if (role === 'tool' && !open.includes(id)) return `Unexpected tool call id ${id}`
    if (role === 'assistant' && calls.length === 0 && !hasContent(content))
      return 'Assistant message must have either content or tool_calls'
    open = role === 'tool' ? open.filter(known => known !== id) : calls.map(call => call.id)
    last = role
  }
  return last === 'assistant' ? 'Expected last role user or tool but got assistant' : ''
}

const hasContent = (content: unknown): boolean =>
  typeof content === 'string' ? content.trim() !== '' : Array.isArray(content) && content.length > 0
