/**
 * By what a drawn flow decides, in the flow's own words: names, conditions and exits. What nobody can read of them is
 * asked for once more, that alone. Where that brings nothing either, the step says so in `unclear`, and no run goes past
 * it.
 */
import { type FlowEdge, type FlowGraph, type NodeKind, PORTS } from '../../../shared/flows'
import { fieldsOf, isRecord } from '../../../shared/json'
import { inWords, itemAtPlace, textsIn } from '../../../system/model-replies'
import { headOf, withNames } from '../templates'
import { entriesOf, type Fields } from '../text'
import { graphIn } from './own-keys'
import { endsOf, keyIn, kindMeant, labelIn, modeMeant, namesGiven, writtenSteps } from './reply-fields'
import { withCondition } from './written-conditions'
import { askedWays, withExits } from './written-exits'

export interface Drawing {
  /** The flow that the reply corrects. */
  shown?: FlowGraph
  /** Puts a question about it to the model that has drawn it. */
  ask(question: string): Promise<string>
}

/** Models name a step by its key, its name or its number. */
function stepMeant(steps: readonly Fields[], said: unknown): Fields | undefined {
  const isNamed = (name: string) => name !== '' && name === inWords(said)
  const named = steps.find(step => isNamed(keyIn(step))) ?? steps.find(step => isNamed(labelIn(step)))
  return named ?? itemAtPlace(steps, said)
}

/** A step keeps "总金额元" for "总金额（元）", by which the others still call it. */
function withOwnNames(value: unknown, ownName: (name: string) => string): unknown {
  if (typeof value === 'string') return withNames(value, ownName)
  if (Array.isArray(value)) return value.map(each => withOwnNames(each, ownName))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, withOwnNames(each, ownName)]))
}

interface Link {
  edge: Fields
  source: Fields | undefined
  target: Fields | undefined
}

/** Whether a step that nothing leads to may be what a branch does otherwise: by order alone, it would do both. */
function isOpen(branch: Fields, steps: readonly Fields[], links: readonly Link[]): boolean {
  const ways = links.filter(({ source }) => source === branch)
  const next = steps.indexOf(ways[0]?.target ?? branch) + 1
  const loose = steps.slice(next).filter(step => !links.some(({ target }) => target === step))
  return ways.length === 0 ? loose.length > 1 : ways.length === 1 && loose.includes(steps[next]!)
}

const isFork = ({ from, fromPort }: FlowEdge, index: number, edges: readonly FlowEdge[]): boolean =>
  edges.findIndex(other => other.from === from && other.fromPort === fromPort) < index

/** A run follows one link of an exit, and what the others lead to would be left out without a word. */
function forkIn(exits: readonly Fields[], kind: NodeKind, stepMeant: (said: unknown) => Fields | undefined): string {
  for (const links of Map.groupBy(exits, ({ fromPort }) => PORTS[kind].length > 1 && fromPort).values()) {
    const next = new Set(links.map(link => stepMeant(endsOf(link)[1])).filter(step => step !== undefined))
    if (next.size > 1)
      return `同一个出口连到了几步（${[...next].map(step => labelIn(step)).join('、')}），只会执行其中一步`
  }
  return ''
}

export async function inOwnWords(drawn: Fields, { shown, ask }: Drawing): Promise<Fields> {
  const reply = graphIn(drawn)
  const given = writtenSteps(reply, shown)
  if (given.length === 0) return reply
  const { nameOf, known } = namesGiven(given, shown)
  const ownName = (name: string) => {
    const [head, own] = [headOf(name), nameOf(headOf(name))]
    return known.has(head) || !known.has(own) ? name : own + name.slice(head.length)
  }
  const written = given.map(({ unclear: _, ...step }) => fieldsOf(withOwnNames(step, ownName)))
  // A correction may leave out what a step is, and steps that its links leave.
  const olds = (shown?.nodes ?? []).map(({ id, label, kind }): Fields => ({ key: id, label, kind }))
  const oldOf = (step: Fields) => olds.find(({ key, label }) => key === keyIn(step) || label === labelIn(step))
  const all = [...written, ...olds.filter(old => !written.some(step => oldOf(step) === old))]
  const links = entriesOf([reply.edges ?? []].flat()).map((edge): Link => {
    const [source, target] = endsOf(edge).map(said => stepMeant(all, said))
    return { edge, source, target }
  })
  const names = { made: known, inputs: Array.isArray(reply.inputs) ? textsIn(reply.inputs) : undefined }

  async function clarified(step: Fields, index: number) {
    const askOfStep = (question: string) => ask(`第 ${index + 1} 步「${labelIn(step) || keyIn(step)}」${question}`)
    const old = oldOf(step)
    const kind = kindMeant(step.kind || step.type ? step : (old ?? step))
    const decides = kind === 'branch' || (kind === 'loop' && modeMeant(step) === 'while')
    const lacksWays = !shown && kind === 'branch' && isOpen(step, written, links)
    const ways = lacksWays ? await askedWays(step, written, said => stepMeant(written, said), askOfStep) : []
    const drawn = links.filter(({ source }) => source === step).map(({ edge }) => edge)
    const edges = ways.length > 0 ? ways.map(way => ({ ...way, from: keyIn(step) || index + 1 })) : drawn
    const [clear, { links: exits, unclear: doubt }] = await Promise.all([
      decides && step !== old ? withCondition(step, { ...names, mayBeSilent: old !== undefined }, askOfStep) : step,
      withExits(edges, kind, askOfStep),
    ])
    const unlinked = lacksWays && edges.length === 0 && '没写「是」和「否」各接哪一步'
    const forked = shown?.edges.some(isFork) ? '' : forkIn(exits, kind, said => stepMeant(all, said))
    const unclear = [clear.unclear, doubt, unlinked, forked].filter(Boolean).join('；')
    return {
      step: unclear ? { ...clear, unclear } : clear,
      exits: new Map(edges.map((edge, at) => [edge, exits[at]!])),
    }
  }

  const read = await Promise.all(all.map(clarified))
  const exits = new Map(read.flatMap(each => [...each.exits]))
  // In the order in which they were written, since a run follows the first of an exit.
  const drawnEdges = links.flatMap(({ edge, source }) => exits.get(edge) ?? (source ? [] : edge))
  const added = [...exits].flatMap(([edge, exit]) => (links.some(link => link.edge === edge) ? [] : exit))
  return {
    ...reply,
    nodes: read.flatMap(({ step }, index) => (index < written.length || step.unclear ? step : [])),
    edges: [...drawnEdges, ...added],
  }
}
