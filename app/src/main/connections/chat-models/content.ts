/** What a message's `content` says. Most providers send a text; some send a list of parts, thoughts among them. */
export function readContent(content: unknown): { text: string; reasoning: string } {
  if (!Array.isArray(content)) return { text: typeof content === 'string' ? content : '', reasoning: '' }
  const joined = (member: 'text' | 'thinking') => content.map(part => readContent(part?.[member]).text).join('')
  return { text: joined('text'), reasoning: joined('thinking') }
}

/** Some servers leave the thoughts in the answer's text, at times without the mark that opens them. */
export function withoutThoughts(text: string): string {
  const start = text.indexOf('<think>')
  const end = text.indexOf('</think>')
  const begins = start >= 0 && text.slice(0, start).trim() === ''
  if (end < 0) return begins ? '' : text
  return begins || start < 0 || start > end ? text.slice(end + '</think>'.length).trimStart() : text
}
