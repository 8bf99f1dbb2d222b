/**
 * By what a drawn flow decides, in the flow's own words: names, conditions and exits. What nobody can read of them is
 * asked for once more, that alone. Where that brings nothing either, the step says so in `unclear`, and no run goes past
 * it.
 */
import type { FlowGraph } from '../../../shared/flows'
import { fieldsOf, isRecord } from '../../../shared/json'
import { inWords, itemAtPlace, textsIn } from '../../../system/model-replies'
import { headOf, withNames } from '../templates'
import { entriesOf, type Fields } from '../text'
import { graphIn } from './own-keys'
import { keyIn, kindMeant, labelIn, modeMeant, namesGiven, writtenSteps } from './reply-fields'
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

  const edges = entriesOf([reply.edges ?? []].flat())
  const sources = edges.map(edge => stepMeant(all, edge.from || edge.fromKey))
  const targets = edges.map(edge => stepMeant(all, edge.to || edge.toKey))
  /** Whether a step that nothing leads to may be what a branch does otherwise: by order alone, it would do both. */
  const isOpen = (branch: Fields) => {
    const ways = targets.filter((_, index) => sources[index] === branch)
    const next = all.indexOf(ways[0] ?? branch) + 1
    const loose = all.slice(next).filter(step => !targets.includes(step))
    return ways.length === 0 ? loose.length > 1 : ways.length === 1 && loose.includes(all[next]!)
  }
  const names = { made: known, inputs: Array.isArray(reply.inputs) ? textsIn(reply.inputs) : undefined }
  const links = new Map<Fields, Fields>()
  const read = await Promise.all(
    all.map(async (step, index) => {
      const kind = kindMeant(step.kind || step.type ? step : (oldOf(step) ?? step))
      const decides = index < written.length && (kind === 'branch' || (kind === 'loop' && modeMeant(step) === 'while'))
      const askOfStep = (question: string) => ask(`第 ${index + 1} 步「${labelIn(step) || keyIn(step)}」${question}`)
      const drawn = edges.filter((_, index) => sources[index] === step)
      const isAsked = !shown && kind === 'branch' && isOpen(step)
      const ways = isAsked ? await askedWays(step, written, said => stepMeant(written, said), askOfStep) : []
      const leaving = ways.length > 0 ? ways.map(way => ({ ...way, from: keyIn(step) || index + 1 })) : drawn
      const [clear, exits] = await Promise.all([
        decides ? withCondition(step, { ...names, mayBeSilent: oldOf(step) !== undefined }, askOfStep) : step,
        withExits(leaving, kind, askOfStep),
      ])
      for (const [index, link] of leaving.entries()) links.set(link, exits.links[index]!)
      const lacksWays = isAsked && leaving.length === 0 && '没写「是」和「否」各接哪一步'
      const unclear = [clear.unclear, exits.unclear, lacksWays].filter(Boolean).join('；')
      return unclear ? { ...clear, unclear } : clear
    }),
  )
  const kept = edges.flatMap((edge, index) => links.get(edge) ?? (sources[index] ? [] : edge))
  return {
    ...reply,
    nodes: read.filter((step, index) => index < written.length || step.unclear),
    edges: [...kept, ...[...links].flatMap(([given, link]) => (edges.includes(given) ? [] : link))],
  }
}
