/**
 * A model's yes or no. It is asked to give one in a line of its own, and nothing else is read as one: what people and
 * models can say in its place has no end.
 */
import { withoutThoughts } from '../../system/model-replies'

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
const WHOLE = new Map([
  ...'是 是的 对 对的 通过 符合 合格 成立 yes true'.split(' ').map(word => [word, true] as const),
  ...'否 不 不是 不对 不通过 不符合 不合格 不成立 no false'.split(' ').map(word => [word, false] as const),
])

const inOneForm = (text: string): string => text.normalize('NFKC').toLowerCase()

/** Nothing for a text that says more than yes or no, or something else. */
export function wordVerdict(text: string): boolean | undefined {
  if (text.trim().length > MOST_CHARS) return undefined
  // Backtracks, but over no more than MOST_CHARS.
  return WHOLE.get(inOneForm(text.trim()).replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, ''))
}

/** What ends a sentence. "不能写【判断】是" goes on, and says the contrary. */
const ENDED = /(?:^|[。！？!?.；;…）)])[\s*_]*$/

const linesIn = (text: string): string[] => text.split('\n').filter(line => /[\p{L}\p{N}]/u.test(line))

function lineVerdict(line = ''): boolean | undefined {
  const { said, word = '' } = readLine(inOneForm(line))
  return ENDED.test(said) ? WHOLE.get(word) : undefined
}

/** Nothing for an answer that isn't clear. Who thinks aloud names both words, and says the right one last. */
export function verdictIn(answer: string): boolean | undefined {
  const text = withoutThoughts(answer)
  return lineVerdict(linesIn(text).at(-1)) ?? wordVerdict(text)
}

/** Who says so hasn't judged, whatever word it begins with. */
const REFUSAL = /我(?:不能|无法|没法)|\bI(?: a|')m (?:not able|unable|sorry)|\bI can(?:no|')t/i

/** Who is asked for nothing but a yes or no says one of them, or begins with it, whatever follows. */
export function directVerdict(reply: string): boolean | undefined {
  const text = withoutThoughts(reply)
  const lines = linesIn(text)
  const last = verdictIn(text) ?? wordVerdict(lines.at(-1) ?? '')
  if (last !== undefined || REFUSAL.test(text)) return last
  const [verdict, ...others] = new Set(lines.flatMap(line => lineVerdict(line) ?? []))
  const [, word = ''] = /^[^\p{L}\p{N}]*(\p{L}{1,5})(?!\s*[\p{L}\p{N}])/u.exec(text) ?? []
  return others.length > 0 ? undefined : (verdict ?? WHOLE.get(word.toLowerCase()))
}

/** The answer as it would have been without the question for a verdict. */
export function withoutVerdict(answer: string): string {
  const lines = answer.split('\n').map(readLine)
  const own = lines.filter(({ said, word }) => !word || said.trim()).map(({ said }) => said)
  return own.join('\n').trim() || lines.findLast(({ word }) => word)?.word || answer
}
