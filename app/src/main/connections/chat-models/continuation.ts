/** Going on with an answer that was cut at the model's output limit. */

import { isOpening } from '../../documents/remarks'

/** What the model is asked, after its answer so far. */
export const GO_ON =
  '你的回答达到单次输出上限，在上文末尾处中断了。请紧接着中断处继续写完：你的输出会原样接在上文之后，' +
  '不要重复已经写出的内容，不要加任何开场白、说明或代码块标记。'

const [SHORTEST_REPEAT, LONGEST_REPEAT] = [8, 400]

/** Some models repeat their last words, open the code block once more or say "好的，继续：", whatever they are told. */
export function joinAnswer(text: string, more: string): string {
  if (!text) return more
  const rest = isInCode(text) ? more.replace(/^\s*```\w+\n/, '') : withoutOpening(more)
  const again = restOfNewStart(text, rest)
  if (again !== undefined) return text + again
  for (let length = Math.min(LONGEST_REPEAT, rest.length); length >= SHORTEST_REPEAT; length--) {
    const repeated = rest.slice(0, length)
    // Lines, blanks and zeros go on, and are no repetition.
    if (text.endsWith(repeated) && new Set(repeated).size > SHORTEST_REPEAT / 2) return text + rest.slice(length)
  }
  return text + rest
}

/** What follows the cut, where the model has begun again with the same title or first line. */
function restOfNewStart(text: string, more: string): string | undefined {
  const [first = '', ...others] = text.trim().split('\n')
  const last = others.at(-1) ?? ''
  // A short one may stand in the beginning too.
  const at = last && more.trimStart().startsWith(`${first}\n`) ? more.indexOf(last, text.length / 2) : -1
  return at < 0 ? undefined : more.slice(at + last.length)
}

function withoutOpening(more: string): string {
  const [opening = '', line = ''] = /^\s*([^\n]{1,40}[：:])[ \t]*\n\s*(?=\S)/.exec(more) ?? []
  return line && isOpening(line, []) ? more.slice(opening.length) : more
}

const isInCode = (text: string): boolean => /^\s*[[{]/.test(text) || text.split('```').length % 2 === 0
