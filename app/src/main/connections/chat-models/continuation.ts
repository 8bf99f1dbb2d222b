/** Going on with an answer that was cut at the model's output limit. */

/** What the model is asked, after its answer so far. */
export const GO_ON =
  '你的回答达到单次输出上限，在上文末尾处中断了。请紧接着中断处继续写完：你的输出会原样接在上文之后，' +
  '不要重复已经写出的内容，不要加任何开场白、说明或代码块标记。'

const [SHORTEST_REPEAT, LONGEST_REPEAT] = [8, 400]

/** Some models repeat their last words, or open the code block once more, whatever they are told. */
export function joinAnswer(text: string, more: string): string {
  const rest = isInCode(text) ? more.replace(/^\s*```\w+\n/, '') : more
  for (let length = Math.min(LONGEST_REPEAT, rest.length); length >= SHORTEST_REPEAT; length--) {
    const repeated = rest.slice(0, length)
    // Lines, blanks and zeros go on, and are no repetition.
    if (text.endsWith(repeated) && new Set(repeated).size > SHORTEST_REPEAT / 2) return text + rest.slice(length)
  }
  return text + rest
}

const isInCode = (text: string): boolean => /^\s*[[{]/.test(text) || text.split('```').length % 2 === 0
