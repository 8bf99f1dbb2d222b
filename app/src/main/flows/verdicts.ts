/**
 * A model's yes or no. It is asked to give one in a line of its own, and nothing else is read as one: what people and
 * models can say in its place has no end.
 */
import { answeredChoice, choiceIn, isBare, type Words, YES_OR_NO } from '../../system/choices'

/** What a model adds to its answer where a flow goes by it. */
export const VERDICT_LINES = { yes: '【判断】是', no: '【判断】否' } as const

/** So long is the end of a line in which the verdict is looked for. */
const MOST_CHARS = 60

const SIGNS = '[^\\p{L}\\p{N}]'
/** Some translate the line, set it in bold, or write it behind their last sentence. */
const VERDICT = new RegExp(
  `(?:^|[*_ ]*(?=[【[]))${SIGNS}*(?:判断|判定|结论|答案|verdict|judge?ment|answer|conclusion)${SIGNS}+(是|否|yes|no)${SIGNS}*$`,
  'iu',
)

/** A line up to its verdict, and that. */
function readLine(line: string): { said: string; word?: string } {
  const end = line.slice(-MOST_CHARS)
  const found = VERDICT.exec(end)
  const isWhole = end.length === line.length
  if (!found || !(isWhole || /[【[]/.test(found[0]))) return { said: line }
  return { said: line.slice(0, line.length - end.length + found.index), word: found[1] }
}

/** What says yes or no when it is the whole answer. */
const WORDS: Words<'yes' | 'no'> = {
  yes: `${YES_OR_NO.yes}|对的|通过|符合|合格|成立|correct|passed|approved|valid`,
  no: `${YES_OR_NO.no}|不对|不通过|不符合|不合格|不成立|incorrect|wrong|failed|not passed|rejected|not approved|invalid`,
}

const isYes = (word: 'yes' | 'no' | undefined): boolean | undefined => word && word === 'yes'

/** Nothing for a text that says more than yes or no, or something else. */
export const wordVerdict = (text: string): boolean | undefined =>
  text.length <= MOST_CHARS && isBare(text, WORDS) ? isYes(choiceIn(text, WORDS)) : undefined

/** What ends a sentence. "不能写【判断】是" goes on, and says the contrary. */
const ENDED = /(?:^|[。！？!?.；;…）)])[\s*_]*$/

/** Nothing for an answer that isn't clear. Who thinks aloud names both words, and says the right one last. */
export function verdictIn(answer: string): boolean | undefined {
  const last = answer.split('\n').findLast(line => /[\p{L}\p{N}]/u.test(line)) ?? ''
  const { said, word } = readLine(last.normalize('NFKC'))
  return word && ENDED.test(said) ? wordVerdict(word) : wordVerdict(answer)
}

/** Of who is asked for nothing but a yes or no. Some go on with a polite word. */
export const directVerdict = (reply: string): boolean | undefined =>
  isYes(answeredChoice(reply, { field: '判断', words: WORDS }) ?? choiceIn(reply, WORDS))

/** The answer as it would have been without the question for a verdict. */
export function withoutVerdict(answer: string): string {
  const lines = answer.split('\n').map(readLine)
  const own = lines.filter(({ said, word }) => !word || said.trim()).map(({ said }) => said)
  return own.join('\n').trim() || lines.findLast(({ word }) => word)?.word || answer
}
