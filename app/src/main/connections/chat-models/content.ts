/** What a message's `content` says. Most providers send a text; some send a list of parts, thoughts among them. */
export function readContent(content: unknown): { text: string; reasoning: string } {
  if (!Array.isArray(content)) return { text: typeof content === 'string' ? content : '', reasoning: '' }
  const joined = (member: 'text' | 'thinking') => content.map(part => readContent(part?.[member]).text).join('')
  return { text: joined('text'), reasoning: joined('thinking') }
}
