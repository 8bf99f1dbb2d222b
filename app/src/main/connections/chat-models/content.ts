/** What a message's `content` says. Most providers send a text; some send a list of parts, thoughts among them. */
export function readContent(content: unknown): { text: string; reasoning: string } {
  if (!Array.isArray(content)) return { text: typeof content === 'string' ? content : '', reasoning: '' }
  const joined = (member: 'text' | 'thinking') => content.map(part => readContent(part?.[member]).text).join('')
  return { text: joined('text'), reasoning: joined('thinking') }
}

/** Where a model's template begins the thoughts itself, only their end stands in the answer's text. */
export function withoutThoughts(text: string): string {
  const [before, ...answer] = text.split('</think>')
  return answer.length > 0 && !before?.includes('<think>') ? answer.join('</think>').trimStart() : text
}
