/**
 * By what a drawn flow decides, in the flow's own words. What nobody can read of that, the model which has drawn it is asked
 * to correct. Where this brings nothing, the step says so in `unclear`, and no run goes past it.
 */
import { isDeepStrictEqual as isEqual } from 'node:util'
import type { FlowEdge } from '../../../shared/flows'
import { nodeOf } from '../../../shared/flows/links'
import { isRecord } from '../../../shared/json'
import { inWords, textsIn } from '../../../system/model-replies'
import { cutTo, type Fields } from '../text'
import { type Drawing, type Link, readDrawing, readGraph } from './drawing'
import { correctionPrompt } from './prompts'
import { type Names, type Read, readCondition } from './written-conditions'
import { inOwnNames } from './written-names'
import { labelIn, modeMeant, type Step } from './written-steps'

type FindTool = (said: string) => unknown

/** A repair has rounds of its own for tools that don't exist, and gives no `findTool`. */
export async function withoutDoubts(
  drawing: Drawing,
  ask: (request: string) => Promise<string>,
  findTool: FindTool = () => true,
): Promise<Drawing> {
  const first = inOwnWords(drawing, findTool)
  if (first.doubts.length === 0) return first.drawing
  const corrected = (answer: string) => inOwnWords(readDrawing(readGraph(answer).object ?? {}, drawing), findTool)
  const second = await ask(correctionPrompt(first.doubts, first.names))
    .then(corrected)
    .catch(() => first)
  // What keeps a run from going on counts twice.
  const faultsIn = ({ doubts, drawing: { steps } }: typeof first) =>
    doubts.length + steps.filter(({ unclear }) => unclear).length
  return faultsIn(second) <= faultsIn(first) ? second.drawing : first.drawing
}

function inOwnWords(drawing: Drawing, findTool: FindTool) {
  const { links, about } = drawing
  const { steps, known, isInput, nameOf, unknownIn } = inOwnNames(drawing)
  const isProse = (step: Step | undefined) => step?.kind === 'llm' && step.format !== 'json'
  const answers = steps.filter(isProse).map(({ outputVar }) => nameOf(outputVar, 'aiText'))
  const doubts: string[] = []
  const read = steps.map((step, index): Step => {
    const prose = isProse(steps[index - 1]) ? [...answers, 'last'] : answers
    const { cond, unclear, doubt } = decisionIn(step, { made: known, isInput, prose }, drawing)
    const roads = roadsFrom(step, drawing)
    const open = [unclear, roads.unclear, nestedSteps(step, steps)].filter(Boolean).join('；')
    const others = [doubt, roads.doubt, unknownNames(unknownIn(step)), inventedTool(step, about, findTool)]
    const worthAsking = [open, ...others].filter(Boolean).join('；')
    if (worthAsking) doubts.push(`- 第 ${index + 1} 步「${step.label || step.key}」：${worthAsking}`)
    return { ...step, cond, unclear: open }
  })
  return { drawing: { ...drawing, steps: read, links }, doubts, names: [...known] }
}

/** Without a word, they would be left out. */
function nestedSteps({ args: _args, set: _set, store: _store, ...step }: Step, steps: readonly Step[]): string | false {
  const inner = Object.values(step).flat().filter(isRecord)
  const nested = inner.filter(each => ['kind', 'tool', 'prompt'].some(name => name in each))
  const names = nested.flatMap(each => {
    const isDrawn = steps.some(({ key, label }) => key === inWords(each.key) || label === labelIn(each))
    return isDrawn ? [] : labelIn(each) || inWords(each.key) || '没有名称的步骤'
  })
  return names.length > 0 && `里面还写着步骤（${names.join('、')}）：每一步都要是 nodes 里单独的一项，用连线接上`
}

const unknownNames = (names: readonly string[]): string | false =>
  names.length > 0 &&
  `用了「${names.join('、')}」，但没有哪一步给出它：前面步骤的结果，先存成变量（store、outputVar）再用变量名引用；由用户填写的，写进 inputs`

/** Whoever knows that there is no such tool has told the user of it. */
function inventedTool({ kind, tool, label }: Step, { questions }: Fields, findTool: FindTool): string {
  const said = cutTo(tool, 120)
  const isTold = textsIn(questions).some(question => [said, label].some(name => name && question.includes(name)))
  if (kind !== 'tool' || isTold || findTool(said)) return ''
  return (
    `清单里没有工具「${said || label}」。清单里有做同一件事的，就照抄它的 fn；没有就在 questions 里写明，不要换成做别的事的工具；` +
    '只是要把内容存成文件时，去掉这一步，在给出内容的步骤上写 "file"'
  )
}

/** What a correction has left as it was holds, whoever has written it. */
function decisionIn(step: Step, names: Names, { flow }: Drawing): Omit<Read, 'cond'> & Pick<Step, 'cond'> {
  const { kind, cond, unclear } = step
  const stored = flow && nodeOf(flow, step.key)
  const isAsItWas = unclear || (stored && 'cond' in stored && isEqual(cond, stored.cond))
  const decides = kind === 'branch' || (kind === 'loop' && modeMeant(step) === 'while')
  return decides && !isAsItWas ? readCondition(cond ?? { left: '', op: '', right: '' }, names) : { cond, unclear }
}

const isFork = ({ from, fromPort }: FlowEdge, index: number, edges: readonly FlowEdge[]): boolean =>
  edges.findIndex(other => other.from === from && other.fromPort === fromPort) < index

/** What isn't clear of where a step leads. */
function roadsFrom({ key, kind }: Step, { steps, links, flow }: Drawing): Omit<Read, 'cond'> {
  const own = links.filter(({ from }) => from === key)
  // One that leads nowhere is left out, of which the user hears.
  const unclear = own.flatMap(link => (steps.some(step => step.key === link.to) && link.unclear) || [])
  // A run follows one link of an exit, and what the others lead to would be left out without a word.
  for (const ways of flow?.edges.some(isFork) ? [] : Map.groupBy(own, ({ fromPort }) => fromPort).values()) {
    const next = steps.filter(step => ways.some(({ to }) => to === step.key))
    if (next.length > 1) {
      unclear.push(`同一个出口连到了几步（${next.map(({ label }) => label).join('、')}），只会执行其中一步`)
    }
  }
  const lacking = !flow && kind === 'branch' && lacksWays(key, own, { steps, links }) && '没写「是」和「否」各接哪一步'
  if (lacking && own.length === 0) unclear.push(lacking)
  return { unclear: unclear.join('；'), ...(lacking && own.length > 0 && { doubt: lacking }) }
}

/** Whether a step that nothing leads to may be what a branch does otherwise: by order alone, it would do both. */
function lacksWays(key: string, ways: readonly Link[], { steps, links }: Pick<Drawing, 'steps' | 'links'>): boolean {
  const next = steps.findIndex(step => step.key === (ways[0]?.to ?? key)) + 1
  const loose = steps.slice(next).filter(step => !links.some(({ to }) => to === step.key))
  return ways.length === 0 ? loose.length > 1 : ways.length === 1 && loose.includes(steps[next]!)
}
