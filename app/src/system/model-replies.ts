/** Where JSON stands in what a model wrote. Which of several finds counts is for each reader to say. */

/** A fenced block; its first group is what the fence holds. */
export const JSON_FENCE = /```(?:json)?(.*?)```/is

/** Each stretch from an opening brace to the one that closes it. Braces inside strings don't count. */
export function outermostBraces(text: string): string[] {
  const spans: string[] = []
  let [depth, start, inString] = [0, 0, false]
  for (let index = 0; index < text.length; index++) {
    const character = text[index]
    if (character === '"') inString = !inString
    else if (inString) index += character === '\\' ? 1 : 0
    else if (character === '{' && depth++ === 0) start = index
    else if (character === '}' && depth > 0 && --depth === 0) spans.push(text.slice(start, index + 1))
  }
  return spans
}
