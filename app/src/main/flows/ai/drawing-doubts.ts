/**
 * By what a drawn flow decides, in the flow's own words. What nobody can read of that, the model which has drawn it is asked
 * to correct. Where this brings nothing, the step says so in `unclear`, and no run goes past it.
 */
import { isDeepStrictEqual as isEqual } from 'node:util'
import type { FlowEdge } from '../../../shared/flows'
import { nodeOf } from '../../../shared/flows/links'
import { isRecord } from '../../../shared/json'
import { textsIn } from '../../../system/model-replies'
import { headOf, namesIn, withNames } from '../templates'
import { cutTo, type Fields } from '../text'
import { type Drawing, type Link, readDrawing, readGraph } from './drawing'
import { correctionPrompt } from './prompts'
import { type Names, type Read, readCondition } from './written-conditions'
import { modeMeant, namesGiven, type Step } from './written-steps'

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
  const unclearIn = ({ drawing: { steps } }: typeof first) => steps.filter(({ unclear }) => unclear).length
  return unclearIn(second) <= unclearIn(first) ? second.drawing : first.drawing
}

function inOwnWords(drawing: Drawing, findTool: FindTool) {
  const { links, flow, about } = drawing
  const steps = flow ? drawing.steps : withNamedResults(drawing.steps)
  const { nameOf, known } = namesGiven(steps, flow)
  const inputs = Array.isArray(about.inputs) ? textsIn(about.inputs) : undefined
  const isKnown = (name: string) => known.has(headOf(name)) || inputs?.includes(name) === true
  // A step keeps "总金额元" for "总金额（元）", by which the others still call it. Some say whose value it is: "inputs.周次".
  const ownName = (given: string) => {
    const name = isKnown(given) ? given : given.replace(/^(?:inputs|vars)\./, '')
    const [head, own] = [headOf(name), nameOf(headOf(name))]
    const answer = steps.find(step => step.kind === 'llm' && isNamed(step, head))
    if (answer && !known.has(head))
      return nameOf(answer.outputVar, 'aiText') + (answer.format === 'json' ? name.slice(head.length) : '')
    return known.has(head) || !known.has(own) ? name : own + name.slice(head.length)
  }
  const inBraces = (text: string) =>
    withNames(
      text.replace(SINGLE_BRACES, (whole, name: string) => (isKnown(name) ? `{{${name}}}` : whole)),
      ownName,
    )
  const isProse = (step: Step | undefined) => step?.kind === 'llm' && step.format !== 'json'
  const answers = steps.filter(isProse).map(({ outputVar }) => nameOf(outputVar, 'aiText'))
  // What the user fills in is for some step, also where its model has left out the braces.
  const unused = inputs?.filter(name => !namesIn(steps).some(used => used.endsWith(name))) ?? []
  const doubts: string[] = []
  const read = steps.map((written, index): Step => {
    const args = withTexts(written.args, text => (unused.includes(text) ? `{{${text}}}` : text))
    const step = withTexts({ ...written, args }, inBraces) as Step
    const prose = isProse(steps[index - 1]) ? [...answers, 'last'] : answers
    const { cond, unclear, doubt } = decisionIn(step, { made: known, inputs, prose }, drawing)
    const roads = roadsFrom(step, drawing)
    const open = [unclear, roads.unclear].filter(Boolean).join('；')
    const unknown = flow ? '' : unknownIn(step, isKnown, inputs ? [] : steps)
    const worthAsking = [open, doubt, roads.doubt, unknown, inventedTool(step, about, findTool)]
      .filter(Boolean)
      .join('；')
    if (worthAsking) doubts.push(`- 第 ${index + 1} 步「${step.label || step.key}」：${worthAsking}`)
    return { ...step, cond, unclear: open }
  })
  return { drawing: { ...drawing, steps: read, links }, doubts, names: [...known] }
}

const SINGLE_BRACES = /(?<!\{)\$?\{([^{}"':,\n]{1,40})\}(?!\})/g

const isNamed = ({ key, label }: Step, name: string): boolean => name !== '' && (key === name || label === name)

/** On other platforms a step's result is called by the step's name, and some put it into a field. */
function withNamedResults(steps: readonly Step[]): Step[] {
  const { known } = namesGiven(steps, undefined)
  const names = namesIn(steps).filter(name => !known.has(headOf(name)) && !/^[^.]+\.(?:output|result)s?\b/.test(name))
  return steps.map(step => {
    const name = names.map(headOf).find(head => step.kind === 'tool' && isNamed(step, head))
    return name ? { ...step, store: [...(step.store ?? []), { name, path: '' }] } : step
  })
}

/** Where nobody has said what the user fills in, only the names of steps count as a slip. */
function unknownIn(
  { cond: _cond, unclear: _unclear, ...step }: Step,
  isKnown: (name: string) => boolean,
  steps: readonly Step[],
): string {
  const isSlip = (name: string) => steps.length === 0 || steps.some(each => isNamed(each, headOf(name)))
  const unknown = new Set(namesIn(step).filter(name => !isKnown(name) && isSlip(name)))
  if (unknown.size === 0) return ''
  return `用了「${[...unknown].join('、')}」，但没有哪一步给出它：前面步骤的结果，先存成变量（store、outputVar）再用变量名引用；由用户填写的，写进 inputs`
}

/** Whoever knows that there is no such tool has told the user of it. */
function inventedTool({ kind, tool, label }: Step, { questions }: Fields, findTool: FindTool): string {
  const said = cutTo(tool, 120)
  const isTold = textsIn(questions).some(question => question.includes(said || label))
  if (kind !== 'tool' || isTold || findTool(said)) return ''
  return (
    `清单里没有工具「${said || label}」。清单里有做同一件事的，就照抄它的 fn；没有就在 questions 里写明，不要换成做别的事的工具；` +
    '只是要把内容存成文件时，去掉这一步，在给出内容的步骤上写 "file"'
  )
}

function withTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return value.map(each => withTexts(each, change))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, withTexts(each, change)]))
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
