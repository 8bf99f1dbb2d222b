/** A definition on its way into the store. The first thing that is wrong with it is thrown as a sentence. */
import {
  DESC_MAX,
  entryOf,
  type FlowDefinition,
  type FlowEdge,
  type FlowGraph,
  type FlowNode,
  type FlowRecord,
  type LoopNode,
  MAX_NODES,
  NAME_MAX,
  oneOf,
  PORTS,
  sameLink,
} from '../../shared/flows'
import { bodyOf } from '../../shared/flows/links'
import { textOrJson } from '../../shared/json'
import { type FindTool, nodeAt, normaliseNode } from './nodes'
import { cutTo, entriesOf, type Fields } from './text'

export type ValidFlow = Pick<FlowRecord, 'name' | 'desc' | 'nodes' | 'edges' | 'entryId' | 'version' | 'note'>

/**
 * Ids must be unique before links are read, and links must be complete before references and loop
 * bodies are checked, because each step looks nodes up by their final id.
 */
export function validate(definition: FlowDefinition, findTool: FindTool): ValidFlow {
  const name = textOrJson(definition.name).trim()
  if (!name) throw new Error('请填写编排名称')
  if (name.length > NAME_MAX) throw new Error(`编排名称最多 ${NAME_MAX} 个字`)
  const desc = textOrJson(definition.desc).trim()
  if (desc.length > DESC_MAX) throw new Error(`编排说明最多 ${DESC_MAX} 字`)
  const given = entriesOf(definition.nodes)
  if (given.length === 0) throw new Error('至少要放 1 个节点')
  if (given.length > MAX_NODES) throw new Error(`一条编排最多 ${MAX_NODES} 个节点`)

  const nodes = given.map((node, index) => normaliseNode(node, index, findTool))
  const taken = new Set<string>()
  // Writes the final id back into the node. Two nodes called "a" become "a" and "a_2", and a link
  // or reference to "a" then means the first.
  for (const [index, node] of nodes.entries()) node.id = claimId(taken, node.id, index + 1)
  const edges = linksOf(entriesOf(definition.edges), nodes)
  const named = cutTo(definition.entryId, 60)
  // "__none__" reaches entryOf as an empty name.
  const entryId = entryOf({ nodes, edges, entryId: named === '__none__' ? '' : named })
  checkReferences(nodes, edges.length > 0)
  for (const node of nodes) if (node.kind === 'loop') checkBody(node, { nodes, edges })
  const note = textOrJson(definition.note).slice(0, 1000)
  // Only links that linksOf kept count here, so a definition whose links all lack an end gets
  // version 1.
  return { name, desc, nodes, edges, entryId, version: edges.length > 0 ? 2 : 1, note }
}

/** The wanted id or, where that is taken, one with the node's position appended. */
export function claimId(taken: Set<string>, wanted: string, position: number): string {
  let id = wanted
  // The suffix is added to the last attempt: at position 2, with "a" and "a_2" taken, "a" becomes
  // "a_2_2". The id grows each round, so the loop ends.
  while (taken.has(id)) id += `_${position}`
  taken.add(id)
  return id
}

function linksOf(given: Fields[], nodes: FlowNode[]): FlowEdge[] {
  const edges: FlowEdge[] = []
  for (const [index, link] of given.entries()) {
    const [from, to] = [cutTo(link.from, 60), cutTo(link.to, 60)]
    // A link with an empty end is dropped silently, while one that names an unknown node is
    // refused.
    if (!from || !to) continue
    const source = nodes.find(({ id }) => id === from)
    if (!source) throw new Error(`第 ${index + 1} 条连线从「${from}」出发，但这个节点不存在了`)
    if (!nodes.some(({ id }) => id === to)) throw new Error(`第 ${index + 1} 条连线指向「${to}」，但这个节点不存在了`)
    if (from === to) throw new Error('不能把节点连到自己身上')
    const ports = PORTS[source.kind]
    // A port that this kind of node doesn't have falls back to the kind's first.
    const fromPort = oneOf(ports, cutTo(link.fromPort, 20)) ?? ports[0]
    // The number counts dropped links too: the third one given is "e3" even if the first was
    // skipped.
    const edge = { id: cutTo(link.id, 40) || `e${index + 1}`, from, to, fromPort }
    if (!edges.some(kept => sameLink(kept, edge))) edges.push(edge)
  }
  return edges
}

/**
 * Without links the order of the list decides: the node at index 1 may take from index 0 only.
 * With links a tool node may take from a later one too, but not from itself.
 */
function checkReferences(nodes: FlowNode[], hasLinks: boolean): void {
  const indexOf = (nodeId?: string) => nodes.findIndex(({ id }) => id === nodeId)
  for (const [index, node] of nodes.entries()) {
    for (const { from, param, nodeId } of node.kind === 'tool' ? node.inputs : []) {
      if (from !== 'node') continue
      const which = `${nodeAt(index)}的参数「${param}」`
      const source = indexOf(nodeId)
      // Has to come first, since -1 for an unknown node would pass both comparisons below.
      if (source < 0) throw new Error(`${which}引用的上游节点不存在`)
      if (!hasLinks && source >= index) throw new Error(`${which}只能取前面节点的结果（不能取自己或后面的）`)
      if (source === index) throw new Error(`${which}不能取自己的结果`)
    }
    if (
      hasLinks &&
      node.kind === 'vars' &&
      node.set.some(({ from, nodeId }) => from === 'node' && indexOf(nodeId) < 0)
    ) {
      throw new Error(`节点「${node.label}」要取的上游节点不存在`)
    }
  }
}

/**
 * The first inner loop found is enough to refuse the definition, and the message names both.
 */
function checkBody(loop: LoopNode, graph: Pick<FlowGraph, 'nodes' | 'edges'>): void {
  const inner = bodyOf(graph, loop).find(({ kind }) => kind === 'loop')
  if (!inner) return
  throw new Error(`节点「${loop.label}」的循环体里又放了一个循环（「${inner.label}」）：目前只支持一层循环`)
}
