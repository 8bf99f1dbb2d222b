/**
 * A model is shown less than a flow holds, and in a simpler form. Of its reply only what differs from what it was
 * shown is taken; everything else stays as it is stored.
 */
import { isDeepStrictEqual as isEqual } from 'node:util'
import { type FlowGraph, type FlowNode, type FlowParamBinding, sameLink, type ToolNode } from '../../../shared/flows'
import { inOrder } from '../../../shared/flows/links'
import { textOrJson } from '../../../shared/json'
import type { ToolView } from '../../../shared/tools'
import type { Fields } from '../text'
import { claimId } from '../validation'
import { stepOf } from './drawing'
import { matchParam } from './matching'
import { argumentText, SHOWN_FIELDS } from './prompts'
import type { Step } from './written-steps'

interface Correction {
  /** The steps of the drawing, and the graph that was built from them in the same order. */
  given: readonly Step[]
  built: FlowGraph
  shown: FlowGraph
  /** The user may have moved cards while the model thought. */
  stored: FlowGraph
  getTool(id: string): ToolView | null
}

export function applyCorrection({ given, built, shown, stored, getTool }: Correction): FlowGraph {
  const nodes = built.nodes.map((rebuilt, index) => {
    const node = withUpstream(rebuilt)
    const old = shown.nodes.find(({ id }) => id === node.id)
    return old ? corrected(old, node, given[index]!, getTool) : node
  })
  const taken = new Set(shown.edges.map(({ id }) => id))
  const edges = built.edges.map(
    (edge, index) =>
      shown.edges.find(old => sameLink(old, edge)) ?? { ...edge, id: claimId(taken, edge.id, index + 1) },
  )
  return { nodes: placed({ ...built, nodes, edges }, stored), edges, entryId: built.entryId }
}

/** Cards of the canvas, with the gap between them. */
const [WIDTH, HEIGHT] = [280, 140]

/** Old steps stay where the user has them. A new one gets a free place beside or below the one that leads to it. */
function placed(graph: FlowGraph, stored: FlowGraph): FlowNode[] {
  const [kept, gone] = [true, false].map(isKept =>
    stored.nodes.filter(({ id }) => graph.nodes.some(node => node.id === id) === isKept),
  )
  const places = new Map(kept!.map(({ id, x, y }) => [id, { x, y }]))
  const isFree = (x: number, y: number) =>
    ![...places.values()].some(other => Math.abs(other.x - x) < WIDTH && Math.abs(other.y - y) < HEIGHT)
  for (const { id, label, x, y } of inOrder(graph)) {
    if (places.has(id)) continue
    const source = graph.edges.flatMap(({ to, from }) => (to === id && places.get(from)) || [])[0]
    const replaced = gone!.find(node => node.label === label)
    const place = { x: replaced?.x ?? (source ? source.x + WIDTH : x), y: (replaced ?? source)?.y ?? y }
    while (!isFree(place.x, place.y)) place.y += HEIGHT
    places.set(id, place)
  }
  return graph.nodes.map(node => ({ ...node, ...places.get(node.id) }))
}

/** Models write the results of other nodes as they were shown them. */
function withUpstream(node: FlowNode): FlowNode {
  const upstreamIn = ({ value }: { value?: unknown }) => {
    const [, nodeId, path = ''] = /^\[上游([^.\]]+)(?:\.(.*))?\]$/.exec(textOrJson(value).trim()) ?? []
    return nodeId ? { from: 'node' as const, nodeId: nodeId.trim(), path } : undefined
  }
  if (node.kind === 'tool') return { ...node, inputs: node.inputs.map(input => ({ ...input, ...upstreamIn(input) })) }
  if (node.kind === 'vars') return { ...node, set: node.set.map(item => ({ ...item, ...upstreamIn(item) })) }
  return node
}

function corrected(old: FlowNode, node: FlowNode, given: Step, getTool: Correction['getTool']): FlowNode {
  const kept: Fields = { disabled: old.disabled, onError: given.onError === 'continue' ? 'continue' : old.onError }
  if (old.file) kept.file = old.file
  if (old.kind !== node.kind) return { ...node, ...kept }
  const seen = stepOf(old)
  if (old.kind === 'tool' && node.kind === 'tool') {
    const { vars } = isEqual(given.store, seen.store) ? old.store : node.store
    const inputs = correctedInputs(old, node, given.args ?? {}, getTool(node.toolId)!)
    return { ...node, ...kept, inputs, store: { vars, file: old.store.file ?? node.store.file } }
  }
  for (const name of SHOWN_FIELDS[old.kind]) if (isEqual(given[name], seen[name])) kept[name] = Reflect.get(old, name)
  if (old.kind === 'llm') kept.modelId = old.modelId
  return { ...node, ...kept }
}

function correctedInputs(old: ToolNode, node: ToolNode, args: Fields, tool: ToolView): FlowParamBinding[] {
  const said = new Map(Object.entries(args).map(([key, value]) => [matchParam(tool, key)?.name, textOrJson(value)]))
  // Another order alone would look like a change.
  const placeOf = ({ param }: FlowParamBinding) => {
    const place = old.inputs.findIndex(input => input.param === param)
    return place < 0 ? old.inputs.length : place
  }
  const inputs = node.inputs.flatMap(input => {
    const before = old.inputs.filter(({ param }) => param === input.param)
    const shown = before.at(-1)
    if (!shown && old.toolId !== node.toolId) return input
    // A value that a tool can't do without was only left out.
    const isNeeded = tool.params.some(({ name, required }) => name === input.param && required)
    if (shown && isNeeded && !said.has(input.param)) return before
    return said.get(input.param) === (shown && argumentText(shown)) ? before : input
  })
  return inputs.sort((one, other) => placeOf(one) - placeOf(other))
}
