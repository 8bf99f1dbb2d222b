/** Where the links of a flow lead, and where a node belongs that nothing leads to yet. */
import { entryOf, type FlowEdge, type FlowGraph, type FlowNode, isLinkedTo, type LoopNode, PORTS, type Port } from '.'

type Link = Omit<FlowEdge, 'id'>
interface Graph {
  nodes: readonly FlowNode[]
  edges: readonly Link[]
}

/** An exit may have several links, of which a run follows the first. Those without an exit were saved before there were exits. */
export function nextId({ edges }: Pick<Graph, 'edges'>, { id }: Pick<FlowNode, 'id'>, port: Port): string | undefined {
  const leaving = edges.filter(({ from }) => from === id)
  const link = leaving.find(({ fromPort }) => (fromPort || 'out') === port)
  return (link ?? leaving.find(({ fromPort }) => port === 'body' && !fromPort))?.to
}

export const nodeOf = ({ nodes }: Pick<Graph, 'nodes'>, nodeId: string | undefined): FlowNode | undefined =>
  nodes.find(({ id }) => id === nodeId)

/** By which exit a run goes on from a node that it passes over. */
export const exitPassingOver = ({ kind }: FlowNode): Port => (kind === 'loop' ? 'done' : PORTS[kind][0])

/** The node itself and all that a run can come to from there, the nearest first, without passing another one. */
export function reachedFrom(graph: Graph, startId: string | undefined, stopId?: string): Set<string> {
  const reached = new Set<string>()
  if (startId && startId !== stopId) reached.add(startId)
  for (const id of reached) {
    const node = nodeOf(graph, id)
    for (const port of node ? PORTS[node.kind] : []) {
      const next = nextId(graph, node!, port)
      if (next && next !== stopId) reached.add(next)
    }
  }
  return reached
}

/** The nodes that a loop repeats. */
export function bodyOf(graph: Graph, loop: LoopNode): FlowNode[] {
  const ids = reachedFrom(graph, nextId(graph, loop, 'body'), loop.id)
  return graph.nodes.filter(({ id }) => ids.has(id))
}

/** Whether a run may come to `later` with what `node` gives. In a round, nothing counts from the one before. */
export function comesBefore(graph: FlowGraph, node: FlowNode, later: FlowNode): boolean {
  const loopAround = (inner: FlowNode) =>
    graph.nodes.find((each): each is LoopNode => each.kind === 'loop' && bodyOf(graph, each).includes(inner))
  const [own, its] = [loopAround(node), loopAround(later)]
  if (node === later) return false
  if (graph.edges.length === 0) return graph.nodes.indexOf(node) < graph.nodes.indexOf(later)
  // What follows a loop follows all that its rounds do.
  return own === its
    ? reachedFrom(graph, node.id, its?.id).has(later.id)
    : reachedFrom(graph, (own ?? node).id).has(later.id)
}

/** As a run comes to them, one way of a fork after the other. What no link reaches comes last. */
export function inOrder(graph: FlowGraph): FlowNode[] {
  const order = new Set<FlowNode>()
  function visit(nodeId: string | undefined): void {
    const node = nodeOf(graph, nodeId)
    if (!node || order.has(node)) return
    order.add(node)
    for (const port of PORTS[node.kind]) visit(nextId(graph, node, port))
  }
  if (graph.edges.length > 0) visit(entryOf(graph))
  return [...new Set([...order, ...graph.nodes])]
}

export interface Round {
  loop: LoopNode
  body: readonly FlowNode[]
  /** The node of the body that stands before the one in question. */
  previous: FlowNode
}

interface ByOrder {
  /** Whether a node has to do with what each round brings, and so belongs into the round. */
  isOfRound(node: FlowNode, round: Round): boolean
  /** Nodes that nothing is to lead to. */
  staysLoose?(node: FlowNode): boolean | undefined
}

/**
 * Links for the nodes that nothing leads to, each from the node before it. What isn't of a loop's round follows the
 * loop. Nothing leads to the entry, nor to a node that leads to the one before it: a circle would call real tools
 * hundreds of times.
 */
export function linksByOrder({ nodes, edges, entryId }: FlowGraph, { isOfRound, staysLoose }: ByOrder): Link[] {
  const made: Link[] = []
  for (const [index, node] of nodes.entries()) {
    const graph = { nodes, edges: [...edges, ...made] }
    const previous = nodes[index - 1]
    if (!previous || node.id === entryId || isLinkedTo(graph.edges, node.id) || staysLoose?.(node)) continue
    if (reachedFrom(graph, node.id).has(previous.id)) continue
    const loop = nodes.find((each): each is LoopNode => each.kind === 'loop' && bodyOf(graph, each).includes(previous))
    const source = loop && !isOfRound(node, { loop, body: bodyOf(graph, loop), previous }) ? loop : previous
    const fromPort = nextId(graph, source, 'body') ? 'done' : PORTS[source.kind][0]
    if (fromPort !== 'done' || !nextId(graph, source, fromPort)) made.push({ from: source.id, fromPort, to: node.id })
  }
  return made
}
