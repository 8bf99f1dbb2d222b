/**
 * A model's answer as the document that it was asked for: without the fence around it, the opening that hands it over and
 * the closing that offers more. `documentMeant` asks its author, who knows also whether there is a text at all, in whatever
 * words it refuses, promises or reports. Call it where an answer without marks would become a file. `documentIn` goes by
 * the words alone, for whatever was marked or saved as a text, and where nobody can be asked.
 */
import { type AskModel, answeredChoice, type Choice } from '../../system/choices'
import { withoutThoughts } from '../../system/model-replies'
import { truncate } from '../../system/util'
import { isClosing, isOpening } from './remarks'

const FENCE = /^(`{3,}|~{3,})[ \t]*(?![ \t])([\w.+-]*)[ \t]*$/
const RULE = /^(?:-{3,}|\*{3,}|_{3,})$/

/** Byte for byte the same where nothing stands around it. "根据《民法典》，双方订立本合同：" is a contract's own opening. */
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

/** What stands around a text is short, and so is what tells it apart. */
const [LINES_SHOWN, CHARACTERS_SHOWN] = [60, 60]

/**
 * The text in an answer, and empty where there is none. `ask` puts one question to whoever has written it. Where that fails,
 * or its reply isn't clear, the answer counts as a text.
 */
export const documentMeant = async (answer: string, ask: AskModel): Promise<string> =>
  documentIn((await linesMeant(answer, ask)) ?? answer)

/**
 * The lines that their author names by their numbers, word by word. Nothing where that isn't clear.
 */
export async function linesMeant(answer: string, ask: AskModel): Promise<string | undefined> {
  const lines = answer.trim().split('\n')
  const reply = await replyOn(lines, ask, questionOn(lines))
  if (answeredChoice(reply, NO_TEXT)) return ''
  const text = linesNamed(lines, reply).join('\n')
  return isTooLittle(text, answer) ? undefined : text
}

/**
 * The same of an answer that may change an earlier text, and show no more than what it has changed. Nothing where that
 * isn't clear.
 */
export async function versionMeant(
  answer: string,
  ask: AskModel,
  hasEarlier: boolean,
): Promise<{ text: string } | 'change' | undefined> {
  const lines = answer.trim().split('\n')
  const reply = await replyOn(lines, ask, questionOn(lines) + (hasEarlier ? OR_CHANGE : ''))
  const word = answeredChoice(reply, VERSION)
  if (word) return word === 'none' ? { text: '' } : word
  const text = linesNamed(lines, reply).join('\n')
  return isTooLittle(text, answer) ? undefined : { text: documentIn(text) }
}

/** A draft may stand before the text. Whoever names still less has miscounted. */
const isTooLittle = (text: string, answer: string): boolean => 3 * text.trim().length < documentIn(answer).length

const NO_TEXT: Choice<'none'> = { field: 'lines|行号', words: { none: '没有正文|没有|无' } }
const VERSION: Choice<'none' | 'change'> = {
  field: NO_TEXT.field,
  words: { ...NO_TEXT.words, change: '只有改动|只写出了改动|改动' },
}
const OR_CHANGE =
  '\n\n用户此前已经有一份正文。如果这段回答没有写出改好后的完整正文，只写出或说明了其中改动的部分，就不要回答行号，只回答 change。'

const replyOn = async (lines: readonly string[], ask: AskModel, question: string): Promise<string> =>
  withoutLinesOf(lines, withoutThoughts(await ask(question).catch(() => '')))

function questionOn(lines: readonly string[]): string {
  const numbered = lines.map((line, at) => `${at + 1}| ${truncate(line, CHARACTERS_SHOWN)}`)
  const left = numbered.length - 2 * LINES_SHOWN
  if (left > 0) numbered.splice(LINES_SHOWN, left, `（中间 ${left} 行略）`)
  return (
    `下面是你刚才的回答，每行前面是行号。哪几行是要交出的正文？` +
    `开场白、说明、草稿、提问和结束语都不是正文。` +
    // Without an example, which some models would give back: of a refusal, that made a text.
    `只回答第一行和最后一行的行号，用短横线连接；没有写出正文就只回答 none。\n\n${numbered.join('\n')}`
  )
}

/** Some give the text back in place of an answer, and "附件：无" in it says nothing of its lines. */
function withoutLinesOf(lines: readonly string[], reply: string): string {
  const own = new Set(lines.flatMap(line => [line.trim(), truncate(line, CHARACTERS_SHOWN).trim()]))
  const said = reply.split('\n').filter(line => !own.has(line.replace(/^\s*\d+\|/, '').trim()))
  return said.join('\n')
}

/** "3-5个工作日" names none. */
const NO_UNIT = '(?:行|(?=[是为都均]|is|are)|(?![\\p{L}\\d%]))'
const RANGE = new RegExp(`(?<!\\d)(\\d{1,6})行?(?:[-–—~～至到]|to)第?(\\d{1,6})${NO_UNIT}`, 'gu')
const SINGLE = new RegExp(`^\\D*(\\d+)${NO_UNIT}\\D*$`, 'u')

/** Who thinks aloud names the right ones last. */
function linesNamed(lines: readonly string[], reply: string): readonly string[] {
  const said = reply.replace(/[^\S\n]/g, '')
  const [, first, last = first] = [...said.matchAll(RANGE)].at(-1) ?? SINGLE.exec(said) ?? []
  return lines.slice(Number(first) - 1, Number(last))
}
