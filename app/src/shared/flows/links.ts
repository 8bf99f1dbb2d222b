/** Where the links of a flow lead. */
import { type FlowEdge, type FlowNode, type LoopNode, PORTS, type Port } from '.'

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
