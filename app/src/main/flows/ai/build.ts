/** A model's reply, made into a graph that can be drawn and saved. Only a reply without any node is refused. */

import {
  entryOf,
  type FlowEdge,
  type FlowGraph,
  type FlowNode,
  isLinkedTo,
  MAX_NODES,
  NAME_MAX,
  oneOf,
  PORTS,
  sameLink,
} from '../../../shared/flows'
import { linksByOrder, nodeOf, type Round } from '../../../shared/flows/links'
import type { BuiltPlan } from '../../../shared/flows/runs'
import { textOrJson } from '../../../shared/json'
import { inWords, itemAtPlace, type ObjectReply, readObject, readPieces, textsIn } from '../../../system/model-replies'
import { inputNames, namesMadeBy, namesReadBy } from '../inputs'
import { cutTo, entriesOf, type Fields } from '../text'
import { claimId } from '../validation'
import { graphIn } from './own-keys'
import { endsOf, labelIn, namesGiven, nodesIn } from './reply-fields'
import { convertNode, type Reading } from './reply-nodes'

/** Less than a user may write. */
const DESC_MAX = 400
/** Where some models let a flow begin and end. */
const ENDS = /^(?:start|begin|end|finish|开始|结束)$/i

interface BuildOptions extends Pick<Reading, 'findTool'> {
  /** The description, where the reply has none. */
  text?: string
  /** The flow that the reply corrects. Its names and ids are taken as they are, and what it left unlinked stays so. */
  shown?: FlowGraph
}

export const NO_STEPS = '模型没有给出任何步骤：请把流程写得更具体一点（每行一个动作）'

/** Some models leave out the object around the nodes. */
export function readGraph(reply: string): ObjectReply {
  const [piece] = readPieces(reply)
  if (!Array.isArray(piece?.value)) return readObject(reply, object => nodesIn(graphIn(object)).length > 0)
  const graph = { nodes: piece.value }
  return piece.isCut ? { object: null, cut: graph } : { object: graph, cut: null }
}

export function build(reply: Fields, { findTool, text, shown }: BuildOptions): BuiltPlan {
  const written = nodesIn(reply)
  const [given, leftOut] = [written.slice(0, MAX_NODES), written.slice(MAX_NODES)]
  if (given.length === 0) throw new Error(NO_STEPS)
  const { nodes, reading } = readNodes(given, findTool, shown)
  const { questions, warnings, matched, unmatched, idOf } = reading
  questions.unshift(...textsIn(reply.questions).map(question => cutTo(question, 300)))

  const graph: FlowGraph = { nodes, edges: [], entryId: idOf(reply.entry || reply.entryKey) }
  linkAsWritten(graph, entriesOf([reply.edges ?? []].flat()), leftOut, reading)
  warnings.push(...notDrawn(leftOut), ...linkLooseNodes(graph, shown), ...nameClashes(nodes))
  graph.entryId = entryOf(graph)
  questions.push(...openExits(graph), ...openValues(graph, shown ? inputNames(shown) : textsIn(reply.inputs)))
  layout(graph)
  return {
    name: cutTo(reply.name, NAME_MAX) || 'AI 生成的编排',
    desc: cutTo(reply.desc || text, DESC_MAX),
    ...graph,
    version: 2,
    questions,
    warnings,
    matched,
    unmatched,
    missingTools: unmatched.length,
  }
}

function readNodes(given: readonly Fields[], findTool: Reading['findTool'], shown: FlowGraph | undefined) {
  const knownIds = new Set(shown?.nodes.map(({ id }) => id))
  const { nameOf, made } = namesGiven(given, shown)
  const keyOf = (key: unknown) => (knownIds.has(textOrJson(key)) ? textOrJson(key) : cutTo(key, 40))
  const keys = given.map((node, index) => keyOf(node.key || node.id) || `n${index + 1}`)
  const ids = new Map(shown && keys.map(key => [key, key]))
  const reading: Reading = {
    questions: [],
    warnings: [],
    matched: [],
    unmatched: [],
    findTool,
    nameOf,
    idOf: key => ids.get(keyOf(key)) ?? '',
    produced: made,
  }
  const taken = new Set<string>()
  const nodes = given.map((node, index) => {
    const id = claimId(taken, keys[index]!, index + 1)
    ids.set(keys[index]!, id)
    return convertNode(node, id, index + 1, reading)
  })
  return { nodes, reading }
}

/** Models name a step by its key, its name or its number. */
function linkAsWritten(
  { nodes, edges }: FlowGraph,
  written: readonly Fields[],
  leftOut: readonly Fields[],
  { idOf, warnings }: Reading,
): void {
  const nodeMeant = (key: unknown) =>
    nodes.find(({ id }) => id === (idOf(key) || textOrJson(key))) ??
    nodes.find(({ label }) => label === inWords(key)) ??
    itemAtPlace(nodes, key)
  for (const edge of written) {
    const [from, to] = endsOf(edge)
    const [source, target] = [nodeMeant(from), nodeMeant(to)]
    if (source && target && source !== target) link(edges, source, target, cutTo(edge.fromPort || edge.port, 20))
    else if (leftOut.some(node => [from, to].includes(node.key || node.id))) continue
    else if (from && to && source !== target && !ENDS.test(inWords(source ? to : from))) {
      warnings.push(`连线「${inWords(from)} → ${inWords(to)}」有一头对不上任何步骤，已忽略，请在画布上核对`)
    }
  }
}

function notDrawn(steps: readonly Fields[]): string[] {
  if (steps.length === 0) return []
  const names = steps.map((step, index) => labelIn(step) || `第 ${MAX_NODES + index + 1} 步`)
  return [
    `计划太长，一条编排最多放 ${MAX_NODES} 步，最后 ${steps.length} 步没有画进来：${names.join('、')}。请把它们另建一条编排`,
  ]
}

function link(edges: FlowEdge[], source: FlowNode, target: FlowNode, port?: string): void {
  const ports = PORTS[source.kind]
  const edge = { id: `e${edges.length + 1}`, from: source.id, to: target.id, fromPort: oneOf(ports, port) ?? ports[0] }
  if (!edges.some(kept => sameLink(kept, edge))) edges.push(edge)
}

/** Answers the warnings. */
function linkLooseNodes(graph: FlowGraph, shown?: FlowGraph): string[] {
  const { nodes, edges } = graph
  const hadNone = edges.length === 0
  const wasLoose = (node: FlowNode) => shown?.nodes.some(({ id }) => id === node.id && !isLinkedTo(shown.edges, id))
  if (nodes.length < 2 || nodes.every(node => hadNone && wasLoose(node))) return []
  const staysLoose = (node: FlowNode) =>
    shown !== undefined && shown.edges.length > 0 && wasLoose(node) && node.id !== shown.entryId
  const warnings = linksByOrder(graph, { isOfRound, staysLoose }).map(({ from, fromPort, to }) => {
    const [source, target] = [nodeOf(graph, from)!, nodeOf(graph, to)!]
    link(edges, source, target, fromPort)
    return `「${target.label}」没连到任何地方，已按顺序接在「${source.label}」后面`
  })
  return hadNone ? ['模型没给连线，已按你写的顺序从上到下自动连好，请在画布上确认循环/分支的出口'] : warnings
}

/** Whether it reads something that a round makes. */
function isOfRound(node: FlowNode, { loop, body }: Round): boolean {
  const made = ['last', loop.itemVar, loop.indexVar, ...body.flatMap(namesMadeBy)]
  const sources = node.kind === 'tool' ? node.inputs : node.kind === 'vars' ? node.set : []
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
  const known = [...inputs, ...graph.nodes.flatMap(namesMadeBy)]
  return graph.nodes.flatMap((node, index) => {
    if (node.unclear || !('cond' in node)) return []
    const open = inputNames(graph).filter(name => namesReadBy(node).includes(name) && !known.includes(name))
    if (open.length === 0) return []
    return `第 ${index + 1} 步（${node.label}）按「${open.join('、')}」判断，但没有哪一步给出它：请在画布上改正，或者每次运行前自己填写`
  })
}

/** Two columns: the main road on the left, what branches and loops lead to on the right. */
function layout({ nodes, edges, entryId }: FlowGraph): void {
  const order = new Set([entryId])
  for (const id of order) for (const { from, to } of edges) if (from === id) order.add(to)
  for (const { id } of nodes) order.add(id)
  const rows = { left: 0, right: 0 }
  for (const id of order) {
    const cameBy = edges.find(({ to }) => to === id)?.fromPort
    const side = cameBy === 'yes' || cameBy === 'no' || cameBy === 'body' ? 'right' : 'left'
    Object.assign(nodes.find(node => node.id === id)!, { x: side === 'left' ? 40 : 320, y: 30 + 140 * rows[side]++ })
  }
}
