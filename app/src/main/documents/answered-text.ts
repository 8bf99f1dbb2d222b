/**
 * A model's answer as the document that it was asked for: without the fence around it, the opening that hands it over and
 * the closing that offers more. "根据《民法典》，双方订立本合同：" is a contract's own opening.
 */
import { isClosing } from './remarks'

const YES = /^(?:好的?|当然|没问题|可以的?|明白了?|收到|了解)[，,。！!～~]/
/** What is handed over is a version, and no list of duties: "以下是各部门职责：" stays. */
const HANDS_OVER =
  /^(?:以下|下面|如下|这|现将?)[^。；]{0,20}?(?:修改|更新|调整|修订|润色|改写|精简|改好|整理好|完整|全文|正文|版本|文稿|初稿|草稿)[^。；]{0,30}[：:。]$/
const AS_ORDERED = /^(?:根据|按照?|应|遵照|已(?:经)?(?:根据|按照?|为))(?:您|你)[^。]{0,60}[：:。]$/
const ENGLISH =
  /^(?:(?:sure|certainly|of course|absolutely|okay|ok|done)\b[,.!]|(?:here(?:'s| is| are)|below is)\b.{0,60}\b(?:version|text|document|draft|revised|updated|full|complete)\b).{0,160}[:.!]$/i
const LONGEST = 200
const FENCE = /^(`{3,}|~{3,})[ \t]*(?![ \t])([\w.+-]*)[ \t]*$/
const RULE = /^(?:-{3,}|\*{3,}|_{3,})$/

const isOpening = (line: string): boolean =>
  line.length <= LONGEST && (YES.test(line) || HANDS_OVER.test(line) || AS_ORDERED.test(line) || ENGLISH.test(line))

/** Byte for byte the same where nothing stands around it. */
export function documentIn(answer: string): string {
  const whole = answer.trim()
  const lines = whole.split('\n')
  const isRest = (line: string | undefined) => line !== undefined && (line.trim() === '' || RULE.test(line.trim()))
  let [start, end] = [0, lines.length]
  if (lines.length > 1 && isOpening(lines[0]!.trim())) {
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
