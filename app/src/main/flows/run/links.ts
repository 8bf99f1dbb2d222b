/** Where the links of a flow lead. */
import type { FlowGraph, FlowNode, LoopNode, Port } from '../../../shared/flows'

type Graph = Pick<FlowGraph, 'nodes' | 'edges'>

/** Links without an exit were saved before there were exits. */
export function nextId({ edges }: Graph, { id }: FlowNode, port: Port): string | undefined {
  const leaving = edges.filter(({ from }) => from === id)
  const link = leaving.find(({ fromPort }) => (fromPort || 'out') === port)
  return (link ?? leaving.find(({ fromPort }) => port === 'body' && !fromPort))?.to
}

export const nodeOf = ({ nodes }: Graph, nodeId: string | undefined): FlowNode | undefined =>
  nodes.find(({ id }) => id === nodeId)

/** What can be reached from a node without passing another one. */
export function reachedFrom({ edges }: Graph, startId: string, stopId: string): Set<string> {
  const reached = new Set<string>()
  const visit = (nodeId: string) => {
    for (const { from, to } of edges) {
      if (from !== nodeId || to === stopId || reached.has(to)) continue
      reached.add(to)
      visit(to)
    }
  }
  visit(startId)
  return reached
}

/** The nodes that a loop repeats. */
export function bodyOf(flow: Graph, loop: LoopNode): FlowNode[] {
  const start = nextId(flow, loop, 'body')
  if (!start || start === loop.id) return []
  const ids = reachedFrom(flow, start, loop.id).add(start)
  return flow.nodes.filter(({ id }) => ids.has(id))
}
