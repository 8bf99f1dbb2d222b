/**
 * Branches and loops that go by a model's answer. The model is asked for a clear yes or no along with the answer, and
 * once more where it gave none. What isn't clear then is told: neither way would be the right one.
 */
import {
  type BranchNode,
  type FlowNode,
  isBySize,
  type LoopNode,
  type ModelNode,
  operatorOf,
  PORTS,
} from '../../../shared/flows'
import { nextId, nodeOf } from '../../../shared/flows/links'
import { textOrJson } from '../../../shared/json'
import { reportedFailure } from '../../../shared/refusals'
import { condText, evalCond, isNumber, listOf } from '../conditions'
import { namesMadeBy } from '../inputs'
import { fillTpl, lookupPath, namesIn, type TemplateContext, wholeVar } from '../templates'
import { directVerdict, VERDICT_LINES, verdictIn, wordVerdict } from '../verdicts'
import { comparesNothing } from './missing-values'
import type { ModelAnswer, RunState } from './state'

type Decider = BranchNode | LoopNode

/**
 * Whether the flow goes on by a step's condition. Fails where nobody can say. Before its first round a loop may look at
 * what only its rounds bring.
 */
export async function holds(run: RunState, decider: Decider, isFirstLook = false): Promise<boolean> {
  const { cond } = decider
  const value = fillTpl(cond?.left, run.data)
  const answer = answerIn(run, cond?.left)
  const wanted = wantedVerdict(decider)
  if (answer && wanted !== undefined && isToBeJudged(run, decider, value)) {
    return (await verdictOn(run, decider, answer, value)) === wanted
  }
  const isMeant = answer && (await comesToWord(run, decider, answer, value))
  if (isMeant !== undefined) return isMeant === (operatorOf(cond?.op) === '==')
  const isForFigure = answer !== undefined && wantsFigure(run, decider, value)
  const figure = isForFigure ? await figureIn(run, decider, answer) : undefined
  if (figure) return evalCond({ ...cond, left: figure }, run.data)
  if (!isFirstLook && comparesNothing(run, decider)) return false
  // Beside a number, a cell that is left blank is 0. A model that gives none hasn't said so.
  if (isForFigure) throw new Error(unclearFigure(answer, value, fillTpl(cond?.right, run.data)))
  return evalCond(cond, run.data)
}

/** What isn't said in words, or is left out of them. */
const isToBeJudged = ({ data }: RunState, { cond }: Decider, value: unknown): boolean =>
  typeof value === 'string' && !reportedFailure(value) && (value.trim() !== '' || isLeftOut(data, cond?.left))

const isLeftOut = (data: TemplateContext, template = ''): boolean =>
  namesIn(template).some(name => lookupPath(name, data) === undefined)

async function verdictOn(run: RunState, decider: Decider, answer: ModelAnswer, value: unknown): Promise<boolean> {
  const isWhole = answer.value === value
  const said = (isWhole ? answer.verdict : undefined) ?? verdictIn(String(value))
  const verdict = said ?? (await saysYes(run, answer, value, `${purposeOf(run, decider)}\n按这个回答，应该是哪一个？`))
  if (isWhole) answer.verdict = verdict
  return verdict
}

/**
 * Whether an answer comes to the word that a branch looks for: "风险等级：高" does to "高", and "风险不高" doesn't. Nothing
 * where that is plain, or a letter is looked for, which stands in every other word.
 */
async function comesToWord(
  run: RunState,
  { label, cond }: Decider,
  answer: ModelAnswer,
  value: unknown,
): Promise<boolean | undefined> {
  const [word, text] = [textOrJson(fillTpl(cond?.right, run.data)).trim(), textOrJson(value)]
  const isSame = (said: string) => evalCond({ left: said, op: '==', right: word }, run.data)
  if (!['==', '!='].includes(operatorOf(cond?.op)) || !word || !text.includes(word) || isSame(text)) return undefined
  if (isSame(text.split(/[:：]/).at(-1)!)) return true
  if (isNumber(text) || !/\p{Script=Han}|../u.test(word)) return undefined
  return saysYes(run, answer, value, `流程会在「${label}」这一步看：按这个回答，结果是不是「${word}」？`)
}

/** Fails where the model can't say either. */
async function saysYes(run: RunState, answer: ModelAnswer, value: unknown, question: string): Promise<boolean> {
  const form = '“是”或“否”'
  const verdict = directVerdict(await askAgain(run, answer, value, `${question}只输出${form}。`, form))
  if (verdict === undefined) throw new Error(unclearAnswer(answer, value))
  return verdict
}

/** A number that a model was asked for may come in words, with its unit or under another name. */
function wantsFigure({ data }: RunState, { cond }: Decider, value: unknown): boolean {
  const right = fillTpl(cond?.right, data)
  return isBySize(operatorOf(cond?.op)) && (right === '' || isNumber(right)) && !isNumber(value) && !listOf(value)
}

async function figureIn(run: RunState, decider: Decider, answer: ModelAnswer): Promise<string | undefined> {
  const { label, cond } = decider
  const wanted = `流程会在「${label}」这一步判断：${condText(cond)}。按这个回答，${cond?.left} 是多少？只输出一个阿拉伯数字，不带单位；回答里没有说清，就只输出“无”。`
  const reply = await askAgain(run, answer, fillTpl(cond?.left, run.data), wanted, '一个阿拉伯数字')
  const last = reply.trim().split('\n').at(-1)
  return isNumber(last) ? last : undefined
}

/** What a model is told beside its task, where the flow goes by what it answers. */
export function verdictRequest(run: RunState, node: ModelNode): string {
  const decider = node.format === 'text' && deciderFrom(run, nextId(run.flow, node, 'out'), [node.outputVar, 'last'])
  if (!decider) return ''
  const { yes, no } = VERDICT_LINES
  return `先照要求回答，最后另起一行，只写「${yes}」或「${no}」，不要写别的。${purposeOf(run, decider)}`
}

/**
 * The verdict by which a condition holds, where it asks for one. Whoever looks for "合格" in a model's answer doesn't mean
 * the one in "不合格".
 */
function wantedVerdict({ kind, cond, ...node }: Decider): boolean | undefined {
  if (kind === 'loop' && 'mode' in node && node.mode !== 'while') return undefined
  const op = operatorOf(cond?.op)
  if (op === 'truthy' || op === 'falsy') return op === 'truthy'
  const word = wordVerdict(cond?.right ?? '')
  if (op === '==' || op === 'contains') return word
  return (op === '!=' || op === 'notContains') && word !== undefined ? !word : undefined
}

/** Also of a field of an answer, and of a text that was put together with one. */
function answerIn({ data, answers }: RunState, template: unknown): ModelAnswer | undefined {
  const paths = namesIn(template).flatMap(name => {
    const pieces = name.split(/(?=[.[])/)
    return pieces.map((_, index) => pieces.slice(0, index + 1).join(''))
  })
  for (const path of paths) {
    const value = lookupPath(path, data)
    const same = answers.filter(answer => answer.value === value)
    const own = path === 'last' ? same.at(-1) : same.findLast(({ name }) => name === path)
    if (own) return own
    const latest = same.at(-1)
    // Words that were a yes in one round and a no in another say nothing alone.
    const isDoubtful = same.some(({ verdict }) => verdict !== latest?.verdict)
    if (latest) return isDoubtful ? { ...latest, verdict: undefined } : latest
  }
  return undefined
}

/** The first step that goes by a value, before others have taken its names. */
function deciderFrom(
  run: RunState,
  nodeId: string | undefined,
  names: readonly string[],
  passed = new Set<FlowNode>(),
): Decider | undefined {
  // A round that ends leads back to its loop.
  const node = nodeOf(run.flow, nodeId) ?? run.loop
  if (!node || passed.has(node) || names.length === 0) return undefined
  passed.add(node)
  let known = names
  if (!node.disabled) {
    const isDecider = node.kind === 'branch' || node.kind === 'loop'
    if (isDecider && wantedVerdict(node) !== undefined && names.includes(wholeVar(node.cond?.left ?? '') ?? ''))
      return node
    const taken = [...namesMadeBy(node), ...(isDecider ? [] : ['last'])]
    known = names.filter(name => !taken.includes(name))
  }
  for (const port of PORTS[node.kind]) {
    const decider = deciderFrom(run, nextId(run.flow, node, port), known, passed)
    if (decider) return decider
  }
  return undefined
}

/** A model that knows what follows knows what is meant by yes. */
function purposeOf({ flow }: RunState, decider: Decider): string {
  const after = (port: 'yes' | 'no') => {
    const next = nodeOf(flow, nextId(flow, decider, port))
    return next ? `接着做「${next.label}」` : '到此为止'
  }
  const ways = decider.kind === 'loop' ? ['再做一轮', '不再重复'] : [after('yes'), after('no')]
  const [yes, no] = wantedVerdict(decider) ? ways : ways.toReversed()
  return `流程会在「${decider.label}」这一步根据它往下走：是＝${yes}；否＝${no}。`
}

const unclearAnswer = (answer: ModelAnswer, value: unknown): string =>
  `模型的回答不是明确的“是”或“否”，再问一次也没有说清，所以两边都没有走。它的回答：${saidIn(answer, value).slice(0, 200)}`

const unclearFigure = (answer: ModelAnswer, value: unknown, beside: unknown): string =>
  `「${saidIn(answer, value).slice(0, 200)}」不是明确的数字，没法和「${beside}」比大小，所以两边都没有走`

const saidIn = ({ value: whole }: ModelAnswer, value: unknown): string => textOrJson(value).trim() || textOrJson(whole)

async function askAgain(run: RunState, answer: ModelAnswer, value: unknown, wanted: string, form: string) {
  const ai = run.ai()
  if (!ai) throw new Error('AI 推理节点需要大模型：请先到「🔌 大模型设置」里配置一个模型')
  const { modelId, prompt } = answer
  const user = `【当时的要求】\n${prompt}\n\n【当时的回答】\n${saidIn(answer, value)}\n\n【现在要判断的】\n${wanted}`
  const system = `你只做判断：只输出${form}，不要解释，不要写别的。`
  return (await ai.ask({ modelId, system, user, signal: run.ctx.signal })).text
}
