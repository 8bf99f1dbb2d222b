/** The editor's own copy of a flow, and what can be done to it. Nothing reaches the store before it is saved. */

import type { ModelList } from '../../../shared/connections/chat-models'
import {
  entryOf,
  type FlowDefinition,
  type FlowEdge,
  type FlowGraph,
  type FlowNode,
  KIND_LABEL,
  type NodeKind,
  type Port,
  sameLink,
  type ToolNode,
} from '../../../shared/flows'
import { linksByOrder, type Round } from '../../../shared/flows/links'
import type { ToolView } from '../../../shared/tools'
import { say } from '../../common/say'

export const PORT_TEXT: Record<Port, string> = { out: '下一步', yes: '是', no: '否', body: '循环体', done: '结束' }

let made = 0
/** Counted, because several may be made within a millisecond. */
const uid = (prefix: string): string => prefix + Date.now().toString(36) + (made++).toString(36)

const coordinate = (given: unknown, usual: number) =>
  Number.isFinite(Number(given ?? Number.NaN)) ? Number(given) : usual

const placeNext = (last?: FlowNode) => (last ? { x: last.x + 40, y: last.y + 150 } : { x: 30, y: 30 })

export const titleOf = ({ label, kind }: FlowNode): string => label || say(KIND_LABEL[kind])

/** As the empty canvas shows it: a round ends with a judgement and a note of it, and what comes next follows the loop. */
const isOfRound = ({ kind }: FlowNode, { previous }: Round) =>
  kind === 'branch' || (kind === 'vars' && previous.kind === 'branch')

export class Draft implements FlowGraph {
  nodes: FlowNode[] = []
  edges: FlowEdge[] = []
  entryId = ''
  /** Only kept. */
  note = ''
  selected: FlowNode | FlowEdge | undefined
  /** The graph as it was last stored. */
  saved = this.graph

  /** The id is empty until a new flow is first saved. The tools are the usable ones. */
  constructor(
    public id: string,
    readonly tools: readonly ToolView[],
    readonly models: ModelList | undefined,
  ) {}

  load(flow: FlowGraph & Pick<FlowDefinition, 'note'>): void {
    const { nodes, edges, entryId, note = '' } = structuredClone(flow)
    for (const [index, node] of nodes.entries()) {
      node.id ||= uid('n')
      node.x = coordinate(node.x, 30 + (index % 3) * 250)
      node.y = coordinate(node.y, 30 + Math.floor(index / 3) * 170)
      if (node.kind === 'tool') this.syncInputs(node, true)
    }
    const chain = linksByOrder({ nodes, edges: [], entryId: '' }, { isOfRound }).map((link, index) => ({
      id: `e${index + 1}`,
      ...link,
    }))
    this.nodes = nodes
    this.edges = edges.length > 0 ? edges : chain
    this.entryId = entryOf({ nodes, edges: this.edges, entryId })
    this.note = note
    this.selected = undefined
  }

  get graph(): string {
    return JSON.stringify([this.nodes, this.edges, this.entryId])
  }

  get selectedNode(): FlowNode | undefined {
    return this.nodes.find(node => node === this.selected)
  }

  node(nodeId: string | undefined): FlowNode | undefined {
    return this.nodes.find(({ id }) => id === nodeId)
  }

  toolOf({ toolId }: ToolNode): ToolView | undefined {
    return this.tools.find(({ id }) => id === toolId)
  }

  /**
   * One input for each parameter of the tool. A node whose tool can't be used keeps what it has. What a drawing leaves out
   * of an optional one stays empty: nobody is asked for it at each run.
   */
  syncInputs(node: ToolNode, isDrawn = false): void {
    const inputs = this.toolOf(node)?.params.map(
      ({ name, required }) =>
        node.inputs.findLast(({ param }) => param === name) ?? {
          param: name,
          from: isDrawn && !required ? ('const' as const) : ('input' as const),
          inputName: name,
          value: '',
        },
    )
    if (inputs) node.inputs = inputs
    for (const input of inputs ?? []) if (input.from === 'prev') input.from = 'var'
  }

  addNode(kind: NodeKind): void {
    const last = this.nodes.at(-1)
    const node = this._newNode(kind, placeNext(last))
    if (node.kind === 'tool') this.syncInputs(node)
    this.nodes.push(node)
    this.selected = node
    const link = linksByOrder(this, { isOfRound }).find(({ to }) => to === node.id)
    // Which exit of a branch or a loop is meant, only the user knows.
    if (link && (link.from !== last?.id || link.fromPort === 'out')) this.link(link.from, link.fromPort, link.to)
    this.entryId ||= node.id
  }

  removeNode(node: FlowNode): void {
    this.nodes = this.nodes.filter(other => other !== node)
    this.edges = this.edges.filter(({ from, to }) => from !== node.id && to !== node.id)
    if (this.entryId === node.id) this.entryId = this.nodes[0]?.id ?? ''
  }

  link(from: string, fromPort: Port, to: string): void {
    const edge = { id: uid('e'), from, to, fromPort }
    if (from !== to && !this.edges.some(other => sameLink(other, edge))) this.edges.push(edge)
  }

  private _newNode(kind: NodeKind, place: { x: number; y: number }): FlowNode {
    const base = { id: uid('n'), label: say(KIND_LABEL[kind]), disabled: false, ...place }
    const onError = 'stop'
    switch (kind) {
      case 'tool': {
        const { id: toolId, name: label } = this.tools[0]!
        return { ...base, kind, label, toolId, inputs: [], store: { vars: [], file: null }, onError }
      }
      case 'vars':
        return { ...base, kind, set: [{ name: 'msg', from: 'value', value: '' }] }
      case 'branch':
        return { ...base, kind, cond: { left: '{{last}}', op: 'truthy', right: '' } }
      case 'loop':
        return {
          ...base,
          kind,
          mode: 'for',
          list: '',
          itemVar: 'item',
          indexVar: 'index',
          collect: '',
          maxItems: 0,
          maxIter: 20,
          onError,
        }
      case 'llm':
        return { ...base, kind, prompt: '', system: '', outputVar: 'aiText', format: 'text', modelId: '', onError }
    }
  }
}
