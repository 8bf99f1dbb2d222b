/** What a repair has made of a flow, step by step, for the user to look at. */
import { isDeepStrictEqual as isEqual } from 'node:util'
import type { FlowGraph, FlowNode } from '../../../shared/flows'
import type { FlowChange } from '../../../shared/flows/runs'

const toolOf = (node: FlowNode) => (node.kind === 'tool' && node.toolName) || undefined

/** Without its place on the canvas, and what it leads to. */
function meaningOf(node: FlowNode, { edges }: FlowGraph) {
  const { x, y, ...rest } = node
  const links = edges.filter(({ from }) => from === node.id).map(({ fromPort, to }) => `${fromPort}>${to}`)
  return { rest, links: links.toSorted() }
}

export function changesBetween(before: FlowGraph, after: FlowGraph): FlowChange[] {
  const changes = after.nodes.flatMap((node): FlowChange[] => {
    const old = before.nodes.find(({ id }) => id === node.id)
    const [label, tool] = [node.label, toolOf(node)]
    if (!old) return [{ what: 'added', label, tool }]
    const [was, is] = [meaningOf(old, before), meaningOf(node, after)]
    if (!isEqual(was.rest, is.rest)) return [{ what: 'changed', label, tool: tool === toolOf(old) ? undefined : tool }]
    return isEqual(was.links, is.links) ? [] : [{ what: 'relinked', label }]
  })
  const removed = before.nodes.filter(({ id }) => !after.nodes.some(node => node.id === id))
  return [...changes, ...removed.map(({ label }): FlowChange => ({ what: 'removed', label }))]
}
