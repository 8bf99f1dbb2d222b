/** A model's drawing, made into a graph that can be shown and saved, with all that the user has to look at. */

import {
  entryOf,
  type FlowEdge,
  type FlowGraph,
  type FlowNode,
  isLinkedTo,
  MAX_NODES,
  NAME_MAX,
  sameLink,
} from '../../../shared/flows'
import { linksByOrder, nodeOf, type Round } from '../../../shared/flows/links'
import type { BuiltPlan } from '../../../shared/flows/runs'
import { textsIn } from '../../../system/model-replies'
import { inputNames, namesMadeBy, namesReadBy } from '../inputs'
import { cutTo } from '../text'
import { type Drawing, ENDS, type Link } from './drawing'
import { convertNode, type Reading } from './reply-nodes'
import { namesGiven, type Step } from './written-steps'

/** Less than a user may write. */
const DESC_MAX = 400

interface BuildOptions extends Pick<Reading, 'findTool'> {
  /** The description, where the reply has none. */
  text?: string
}

export function build({ about, steps, links, entry, flow }: Drawing, { findTool, text }: BuildOptions): BuiltPlan {
  // What is past MAX_NODES is cut off a new drawing and reported as a warning, but a repair throws
  // instead, as cutting there would lose steps of a flow that exists.
  const [given, leftOut] = [steps.slice(0, MAX_NODES), steps.slice(MAX_NODES)]
  if (flow && leftOut.length > 0) throw new Error(`一条编排最多 ${MAX_NODES} 个节点`)
  const { nameOf, made } = namesGiven(given, flow)
  const questions = textsIn(about.questions).map(question => cutTo(question, 300))
  // These arrays are shared: convertNode gets them with each step, and the same ones, filled
  // further below, end up in the plan.
  const reading: Reading = { questions, warnings: [], matched: [], unmatched: [], findTool, nameOf, produced: made }
  const nodes = given.map((step, index) => convertNode(step, index + 1, reading))
  const { warnings, matched, unmatched } = reading

  const graph: FlowGraph = { nodes, edges: [], entryId: entry }
  // The order counts from here on. Written links go in first, so that linkLooseNodes sees which
  // steps still lack one. The entry is settled once all links exist, and openExits and layout both
  // read it.
  warnings.push(...linkAsWritten(graph, links, leftOut), ...notDrawn(leftOut))
  warnings.push(...linkLooseNodes(graph, flow), ...nameClashes(nodes))
  graph.entryId = entryOf(graph)
  // A repair counts what the old flow already took as input as known, so only newly opened names
  // are asked about.
  questions.push(...openExits(graph), ...openValues(graph, flow ? inputNames(flow) : textsIn(about.inputs)))
  layout(graph)
  return {
    name: cutTo(about.name, NAME_MAX) || 'AI 生成的编排',
    desc: cutTo(about.desc || text, DESC_MAX),
    ...graph,
    version: 2,
    questions,
    warnings,
    matched,
    unmatched,
    missingTools: unmatched.length,
  }
}

/** Answers the warnings. */
function linkAsWritten({ nodes, edges }: FlowGraph, links: readonly Link[], leftOut: readonly Step[]): string[] {
  return links.flatMap(({ from, to, fromPort }) => {
    const [source, target] = [from, to].map(id => nodes.find(node => node.id === id))
    if (source && target && source !== target) link(edges, { from, fromPort, to })
    // A link from a step to itself is dropped without a warning, since both its ends are known. So
    // is one that touches a step left out, which notDrawn reports.
    const isKnown = (source && target) || leftOut.some(({ key }) => key === from || key === to)
    // Tests the end that matched no step: with "n3 → end" that is "end", which is no mistake, so
    // nothing is said.
    if (isKnown || !from || !to || ENDS.test(source ? to : from)) return []
    return `连线「${from} → ${to}」有一头对不上任何步骤，已忽略，请在画布上核对`
  })
}

function notDrawn(steps: readonly Step[]): string[] {
  if (steps.length === 0) return []
  const names = steps.map(({ label }, index) => label || `第 ${MAX_NODES + index + 1} 步`)
  return [
    `计划太长，一条编排最多放 ${MAX_NODES} 步，最后 ${steps.length} 步没有画进来：${names.join('、')}。请把它们另建一条编排`,
  ]
}

function link(edges: FlowEdge[], given: Omit<FlowEdge, 'id'>): void {
  // The id comes from the length, so it is unique only while edges are never removed: with e1
  // taken out of e1 and e2, the next would be e2 again.
  if (!edges.some(kept => sameLink(kept, given))) edges.push({ id: `e${edges.length + 1}`, ...given })
}

/** Answers the warnings. */
function linkLooseNodes(graph: FlowGraph, flow?: FlowGraph): string[] {
  const { nodes, edges } = graph
  // Read before the links below are added, because the answer at the end depends on it.
  const hadNone = edges.length === 0
  const wasLoose = (node: FlowNode) => flow?.nodes.some(({ id }) => id === node.id && !isLinkedTo(flow.edges, id))
  if (nodes.length < 2 || nodes.every(node => hadNone && wasLoose(node))) return []
  // A step that the user's linked flow already left unconnected is not attached now. The old entry
  // is excepted, as having nothing lead to it is normal there.
  const staysLoose = (node: FlowNode) =>
    flow !== undefined && flow.edges.length > 0 && wasLoose(node) && node.id !== flow.entryId
  const warnings = linksByOrder(graph, { isOfRound, staysLoose }).map(made => {
    link(edges, made)
    const [source, target] = [nodeOf(graph, made.from)!, nodeOf(graph, made.to)!]
    return `「${target.label}」没连到任何地方，已按顺序接在「${source.label}」后面`
  })
  return hadNone ? ['模型没给连线，已按你写的顺序从上到下自动连好，请在画布上确认循环/分支的出口'] : warnings
}

/** Whether it reads something that a round makes. */
function isOfRound(node: FlowNode, { loop, body }: Round): boolean {
  const made = ['last', loop.itemVar, loop.indexVar, ...body.flatMap(namesMadeBy)]
  const sources = node.kind === 'tool' ? node.inputs : node.kind === 'vars' ? node.set : []
  // A tool or vars step can take a result straight from a node in the body, without any variable
  // name, so the names alone would miss it.
  return (
    namesReadBy(node).some(name => made.includes(name)) ||
    sources.some(({ from, nodeId }) => from === 'node' && body.some(({ id }) => id === nodeId))
  )
}

const nameClashes = (nodes: FlowNode[]): string[] =>
  nodes.flatMap(loop => {
    if (loop.kind !== 'loop') return []
    const other = nodes.find(node => node.kind === 'vars' && namesMadeBy(node).includes(loop.collect))
    if (!other) return []
    return `循环「${loop.label}」的收集变量「${loop.collect}」和变量节点「${other.label}」赋的是同名变量：跑完循环后以收集结果为准，请在画布上改成不同名字`
  })

const openExits = ({ nodes, edges, entryId }: FlowGraph): string[] =>
  nodes.flatMap(({ id, kind, label, unclear }, index) => {
    const exits = edges.filter(({ from }) => from === id).map(({ fromPort }) => fromPort)
    return [
      unclear && `没有说清：${unclear}。请在画布上改好，再点「已核对」；在那之前，执行到这一步就会停下`,
      kind === 'loop' &&
        !exits.includes('body') &&
        '是循环，但没有「循环体」出口：请把要重复执行的节点连到它的「循环体」上',
      kind === 'branch' && exits.length === 0 && '是条件分支，但「是/否」出口都没连：判断结果没有去处',
      id !== entryId && !isLinkedTo(edges, id) && '没有连线指向它，跑不到：请在画布上把它接进流程',
    ].flatMap(problem => (problem ? `第 ${index + 1} 步（${label}）${problem}` : []))
  })

/** What a step decides by and no step gives, unless the model has said that the user fills it in. */
function openValues(graph: FlowGraph, inputs: readonly string[]): string[] {
  // Names count wherever they are made, even in a later step. Order is not checked.
  const known = [...inputs, ...graph.nodes.flatMap(namesMadeBy)]
  return graph.nodes.flatMap((node, index) => {
    // An unclear step is already asked about in openExits.
    if (node.unclear || !('cond' in node)) return []
    const open = inputNames(graph).filter(name => namesReadBy(node).includes(name) && !known.includes(name))
    if (open.length === 0) return []
    return `第 ${index + 1} 步（${node.label}）按「${open.join('、')}」判断，但没有哪一步给出它：请在画布上改正，或者每次运行前自己填写`
  })
}

/** Two columns: the main road on the left, what branches and loops lead to on the right. */
function layout({ nodes, edges, entryId }: FlowGraph): void {
  const order = new Set([entryId])
  // A Set also visits what is added while it is looped over, so this walks outwards from the
  // entry, and links that lead back end by themselves. Steps out of reach follow after.
  for (const id of order) for (const { from, to } of edges) if (from === id) order.add(to)
  for (const { id } of nodes) order.add(id)
  const rows = { left: 0, right: 0 }
  for (const id of order) {
    // Only the first link into a step decides its column.
    const cameBy = edges.find(({ to }) => to === id)?.fromPort
    const side = cameBy === 'yes' || cameBy === 'no' || cameBy === 'body' ? 'right' : 'left'
    // Each column counts its own rows: the first two on the left get y 30 and 170, and the first
    // on the right starts at 30 again. An id without a node would throw here.
    Object.assign(nodes.find(node => node.id === id)!, { x: side === 'left' ? 40 : 320, y: 30 + 140 * rows[side]++ })
  }
}
