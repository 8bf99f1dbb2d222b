/** Going on with an answer that was cut at the model's output limit. */

import { BLOCK_START } from '../../documents/markdown-blocks'
import { isOpening } from '../../documents/remarks'

/** What the model is asked, after its answer so far. */
export const GO_ON =
  '你的回答达到单次输出上限，在上文末尾处中断了。请紧接着中断处继续写完：你的输出会原样接在上文之后，' +
  '不要重复已经写出的内容，不要加任何开场白、说明或代码块标记。'

const [SHORTEST_REPEAT, LONGEST_REPEAT] = [8, 400]
/** Both may have reached the same limit. */
const MOST_OF_IT = 0.8
/** A bracket or a word says little. */
const SHORTEST_LINE = 4

/** Some models repeat their last words, open the code block once more or say "好的，继续：", whatever they are told. */
export const joinAnswer = (text: string, more: string): string => joined(text, more, breakBetween)

/** Of what may be a script: "# …" is no heading there. */
export const joinExactly = (text: string, more: string): string => joined(text, more, () => '')

function joined(text: string, more: string, between: (text: string, rest: string) => string): string {
  if (!text) return more
  const rest = isInCode(text) ? more.replace(/^\s*```\w+\n/, '') : withoutOpening(more)
  const anew = joinedAnew(text, rest)
  if (anew !== undefined) return anew
  // Many write the line again in which they were cut. A whole one behind a blank is the next, such as another "</div>".
  const last = text.slice(text.lastIndexOf('\n') + 1).trim()
  const line = rest.trimStart()
  const isAgain = line.startsWith(last) && (line === rest || /^./.test(line.slice(last.length)))
  if (isAgain && new Set(last).size >= SHORTEST_LINE) return text.trimEnd().slice(0, -last.length) + line
  for (let length = Math.min(LONGEST_REPEAT, rest.length); length >= SHORTEST_REPEAT; length--) {
    const repeated = rest.slice(0, length)
    // Lines, blanks and zeros go on, and are no repetition.
    if (text.endsWith(repeated) && new Set(repeated).size > SHORTEST_REPEAT / 2) return text + rest.slice(length)
  }
  return text + between(text, rest) + rest
}

/** Where a text was cut between two lines, hardly any model begins with the break. */
function breakBetween(text: string, rest: string): string {
  if (isInCode(text) || /\s$/.test(text) || /^\s/.test(rest)) return ''
  const isEnded = /[。！？；：.!?;:|]$/.test(text) && BLOCK_START.test(rest)
  // A heading that was cut itself goes on in a few words.
  const isBelowHeading = /^#{1,6}\s/.test(text.slice(text.lastIndexOf('\n') + 1)) && /^.*[。！？；]/.test(rest)
  return isEnded || isBelowHeading || /^#{1,6}\s/.test(rest) ? (rest.startsWith('|') ? '\n' : '\n\n') : ''
}

/** Of a model that has begun again: what it had, and what follows the cut. In other words than before, its new text alone. */
function joinedAnew(text: string, more: string): string | undefined {
  const before = withoutOpening(text).trim()
  const again = more.trimStart()
  if (before.length >= SHORTEST_REPEAT && again.startsWith(before)) return again
  const lines = before.split('\n')
  // Whoever goes on with a table or a list may write its head once more.
  const beginning = lines.slice(0, /[|,\t[{]/.test(lines[0]!) ? 3 : 1).join('\n')
  if (lines.length < 2 || !again.startsWith(`${beginning}\n`)) return undefined
  // It has been interrupted again before it came as far.
  if (before.startsWith(again.trimEnd())) return text
  const last = lines.at(-1)!
  const at = last.length < SHORTEST_REPEAT ? -1 : again.indexOf(last, before.length / 2)
  if (at >= 0) return text + again.slice(at + last.length)
  return again.length > MOST_OF_IT * before.length ? again : undefined
}

function withoutOpening(more: string): string {
  const [opening = '', line = ''] = /^\s*([^\n]{1,40}[：:])[ \t]*\n\s*(?=\S)/.exec(more) ?? []
  return line && isOpening(line, []) ? more.slice(opening.length) : more
}

const isInCode = (text: string): boolean => /^\s*[[{]/.test(text) || text.split('```').length % 2 === 0
