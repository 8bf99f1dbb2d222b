/**
 * A model's answer as the document that it was asked for: without the fence around it, the opening that hands it over and
 * the closing that offers more. "根据《民法典》，双方订立本合同：" is a contract's own opening.
 */
import { isClosing, isOpening } from './remarks'

const FENCE = /^(`{3,}|~{3,})[ \t]*(?![ \t])([\w.+-]*)[ \t]*$/
const RULE = /^(?:-{3,}|\*{3,}|_{3,})$/

/** Byte for byte the same where nothing stands around it. */
export function documentIn(answer: string): string {
  const whole = answer.trim()
  const lines = whole.split('\n')
  const isRest = (line: string | undefined) => line !== undefined && (line.trim() === '' || RULE.test(line.trim()))
  let [start, end] = [0, lines.length]
  if (lines.length > 1 && isOpening(lines[0]!.trim(), lines.slice(1))) {
    start = 1
    while (start < end && isRest(lines[start])) start++
  }
  let last = end
  while (last > start && (isRest(lines[last - 1]) || isClosing(lines[last - 1]!.trim()))) last--
  // A rule at the end of a text that nobody closes is its own.
  if (lines.slice(last, end).some(line => isClosing(line.trim()))) end = last
  const text = withoutFence(lines.slice(start, end).join('\n'))
  return text.trim() && text !== whole ? text : answer
}

/** A text in one fence. Of Markdown, code in a fence is a part of the text. */
export function withoutFence(text: string, isMarkdown = true): string {
  const lines = text.trim().split(/\r?\n/)
  const [, mark = '', language = ''] = FENCE.exec(lines[0]!.trim()) ?? []
  const isWhole = mark !== '' && lines.length > 2 && lines.at(-1)!.trim() === mark
  if (!isWhole || (isMarkdown && !/^(?:|text|txt|markdown|md|csv)$/i.test(language))) return text
  const inner = lines.slice(1, -1)
  // Two texts with a fence each begin and end with one too.
  const others = inner.filter(line => line.trim().startsWith(mark))
  return others.length % 2 === 0 && !(others.length > 0 && others[0]!.trim() === mark) ? inner.join('\n') : text
}
