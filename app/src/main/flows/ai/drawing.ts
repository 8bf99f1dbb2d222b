/**
 * A model's reply as a whole drawing: each step with a key of its own, by which all links call it. A correction may write
 * only what it changes. What it leaves out stays as it was, so that nothing goes but what it names under "remove".
 */
import { type FlowEdge, type FlowGraph, type FlowNode, PORTS } from '../../../shared/flows'
import { fieldsOf, isRecord, listIn } from '../../../shared/json'
import { inWords, itemAtPlace, type ObjectReply, readObject, readPieces, textsIn } from '../../../system/model-replies'
import { cutTo, entriesOf, type Fields, firstSaid, isSaid } from '../text'
import { claimId } from '../validation'
import { inOurNames } from './own-keys'
import { nodeForAi } from './prompts'
import { exitOf, waysIn } from './written-exits'
import { labelIn, type Step, stepIn } from './written-steps'

export interface Link extends Omit<FlowEdge, 'id'> {
  /** Why nobody can say by which exit it leaves. */
  unclear?: string
}

export interface Drawing {
  /** What the reply says of the whole. */
  about: Fields
  steps: Step[]
  links: Link[]
  entry: string
  /** The flow that it corrects. */
  flow?: FlowGraph | undefined
}

/** Where some models let a flow begin and end. Nothing is done there. */
export const ENDS = /^(?:start|begin|end|finish|开始|结束)$/i
const isEnd = ({ kind, tool }: Fields): boolean => !isSaid(tool) && ENDS.test(inWords(kind))

/** Keyed by their names, or a single one without a list, they count too. */
function stepsIn({ nodes }: Fields): Fields[] {
  if (!isRecord(nodes)) return listIn(nodes).map(node => (typeof node === 'string' ? { tool: node } : fieldsOf(node)))
  const isOne = !Object.values(nodes).every(isRecord)
  return isOne ? [nodes] : Object.entries(nodes).map(([key, node]) => ({ key, ...(node as Fields) }))
}

/** Some models leave out the object around the nodes. */
export function readGraph(reply: string): ObjectReply {
  const [piece] = readPieces(reply)
  const isMeant = (object: Fields) => ['nodes', 'edges'].some(name => name in inOurNames(object))
  if (!Array.isArray(piece?.value)) return readObject(reply, isMeant)
  const graph = { nodes: piece.value }
  return piece.isCut ? { object: null, cut: graph } : { object: graph, cut: null }
}

export const stepOf = (node: FlowNode): Step => ({
  ...stepIn(inOurNames(nodeForAi(node)), node.id),
  ...(node.unclear && { unclear: node.unclear }),
})

export const drawingOf = (flow: FlowGraph): Drawing => ({
  about: {},
  steps: flow.nodes.map(stepOf),
  links: flow.edges,
  entry: flow.entryId,
  flow,
})

const keyIn = ({ key }: Fields): string => inWords(key)

/** Some describe what the user fills in, or write it as it is used. */
const inputName = (input: unknown): string => inWords(fieldsOf(input).name ?? input).replace(/[{}]/g, '')

/** `before` is what it corrects. */
export function readDrawing(given: Fields, before?: Drawing): Drawing {
  const reply = inOurNames(given)
  const drawn = stepsIn(reply)
  const nodes = drawn.filter(node => !isEnd(node))
  const ends = drawn.filter(isEnd).map(keyIn)
  const edges = entriesOf([reply.edges ?? []].flat()).filter(
    ({ from, to, target }) => ![from, to, target].some(each => isSaid(each) && ends.includes(inWords(each))),
  )
  // Of a correction that changes one step, some models write nothing else.
  const written = nodes.length === 0 && before && keyIn(reply) ? [reply] : nodes
  if (written.length === 0 && !(before && (edges.length > 0 || reply.remove))) {
    throw new Error('模型没有给出任何步骤：请把流程写得更具体一点（每行一个动作）')
  }
  const olds = correctedSteps(written, before?.steps ?? [])
  const taken = new Set(before?.steps.map(({ key }) => key))
  const steps = written.map((fields, index) => {
    const old = olds[index]
    const key = old?.key ?? claimId(taken, cutTo(keyIn(fields), 40) || `n${index + 1}`, index + 1)
    return stepIn(fields, key, old)
  })

  /** Models name a step by its key, its name or its number. */
  const keyMeant = (said: unknown): string => {
    const name = inWords(said)
    const known = name ? [...steps, ...(before?.steps ?? [])] : []
    const meant =
      steps[written.findLastIndex(fields => name !== '' && keyIn(fields) === name)] ??
      known.find(({ key }) => key === name) ??
      known.find(({ label }) => label === name) ??
      itemAtPlace(steps, said)
    return meant?.key ?? name
  }
  const inputs = [before?.about.inputs, reply.inputs].filter(Array.isArray)
  const dropped = textsIn(reply.remove).map(keyMeant)
  const kept = before?.steps.filter(({ key }) => !dropped.includes(key)) ?? []
  const all = withOthers(steps, kept)
  return {
    about: { ...before?.about, ...reply, inputs: inputs.length > 0 ? inputs.flat().map(inputName) : undefined },
    steps: all,
    links: linksOf(edges, { all, steps, kept, earlier: before?.links ?? [], keyMeant }),
    entry: keyMeant(reply.entry) || (before?.entry ?? ''),
    flow: before?.flow,
  }
}

/** By key and name, else by the name alone, since models number anew; then by the key, and last by the place. */
function correctedSteps(given: readonly Fields[], steps: readonly Step[]): (Step | undefined)[] {
  const found: (Step | undefined)[] = given.map(() => undefined)
  const isNamed = ({ label }: Step, fields: Fields) => label !== '' && label === labelIn(fields)
  const isKeyed = (step: Step, fields: Fields) => step.key === keyIn(fields)
  const ways: ((step: Step, fields: Fields, index: number) => boolean)[] = [
    (step, fields) => isKeyed(step, fields) && isNamed(step, fields),
    (step, fields) => isNamed(step, fields) && steps.filter(other => isNamed(other, fields)).length === 1,
    isKeyed,
    (step, fields, index) => given.length === steps.length && !keyIn(fields) && step === steps[index],
  ]
  for (const isMeant of ways) {
    for (const [index, fields] of given.entries()) {
      found[index] ??= steps.find(step => !found.includes(step) && isMeant(step, fields, index))
    }
  }
  return found
}

/** Each behind the one that it stood behind, and behind what the reply has put there. */
function withOthers(steps: readonly Step[], kept: readonly Step[]): Step[] {
  const all = [...steps]
  const isKept = ({ key }: Step) => kept.some(each => each.key === key)
  for (const [index, step] of kept.entries()) {
    if (all.some(({ key }) => key === step.key)) continue
    let place = all.findIndex(({ key }) => key === kept[index - 1]?.key) + 1
    while (place > 0 && all[place] && !isKept(all[place]!)) place++
    all.splice(place, 0, step)
  }
  return all
}

interface Linked {
  all: readonly Step[]
  /** Those that the reply has written. */
  steps: readonly Step[]
  /** Those of before. */
  kept: readonly Step[]
  earlier: readonly Link[]
  keyMeant(said: unknown): string
}

function linksOf(edges: readonly Fields[], { all, steps, kept, earlier, keyMeant }: Linked): Link[] {
  const isStep = (key: unknown) => all.some(step => step.key === key)
  const drawn = edges.map(edge => ({
    ...edge,
    from: keyMeant(edge.from),
    to: keyMeant(firstSaid(edge, ['to', 'target'])),
  }))
  const inBranches = steps.flatMap(step =>
    step.kind !== 'branch' || drawn.some(({ from }) => from === step.key)
      ? []
      : waysIn(step).map(way => ({ ...way, from: step.key, to: keyMeant(way.to) })),
  )
  const said = [...drawn, ...inBranches.filter(({ to }) => isStep(to))]
  const links = said.map(({ from, to }, index): Link => {
    const leaving = said.filter(link => link.from === from)
    return { from, to, ...exitOf(said[index]!, leaving, all.find(({ key }) => key === from)?.kind ?? 'tool') }
  })
  const before = earlier.filter(({ from, to }) => isStep(from) && isStep(to))
  if (links.length === 0) return withInserted(before, all, kept)
  const isWhole = kept.every(({ key }) => steps.some(step => step.key === key))
  return isWhole ? links : merged(before, links)
}

/** Of an exit that the reply links anew the old link goes, unless it led to a step of which the reply says nothing. */
function merged(before: readonly Link[], links: readonly Link[]): Link[] {
  const exitIn = ({ from, fromPort }: Link) => `${from}.${fromPort}`
  const exits = new Set(links.map(exitIn))
  const named = new Set(links.flatMap(({ from, to }) => [from, to]))
  const stays = before.filter(link => !exits.has(exitIn(link)) || !named.has(link.to))
  const held = new Set(stays.map(exitIn))
  return [...stays, ...links.filter(link => !held.has(exitIn(link)))]
}

/** A new step that nothing links comes between the one before it and what followed that one. */
function withInserted(before: readonly Link[], all: readonly Step[], kept: readonly Step[]): Link[] {
  const links = [...before]
  for (const [index, { key, kind }] of all.entries()) {
    const place = links.findIndex(({ from }) => from === all[index - 1]?.key)
    if (place < 0 || kept.some(step => step.key === key)) continue
    const { from, fromPort, to } = links[place]!
    links.splice(place, 1, { from, fromPort, to: key }, { from: key, fromPort: PORTS[kind][0], to })
  }
  return links
}
