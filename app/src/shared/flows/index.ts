/** Flows: small graphs of tool calls, variables, branches, loops and questions to a model. */

export const NAME_MAX = 40
export const DESC_MAX = 600
export const MAX_NODES = 30
export const STORE_MAX = 8
export const VARS_PER_NODE = 12
export const PROMPT_MAX = 4000
export const UNCLEAR_MAX = 300
/** Hundreds of names may be pasted into a loop. */
export const LIST_MAX = 20_000
export const MAX_LOOP = 200

export const KINDS = ['tool', 'vars', 'branch', 'loop', 'llm'] as const
export const SOURCES = ['input', 'const', 'node', 'file', 'var', 'prev'] as const
export const LOOP_MODES = ['for', 'times', 'while'] as const

export type NodeKind = (typeof KINDS)[number]
type ParamSource = (typeof SOURCES)[number]
export type Port = 'out' | 'yes' | 'no' | 'body' | 'done'
type OnError = 'stop' | 'continue'
export type FlowValues = Record<string, unknown>

export const KIND_LABEL: Record<NodeKind, string> = {
  tool: '调工具',
  vars: '变量组装',
  branch: '条件分支',
  loop: '循环',
  llm: 'AI 推理',
}

/** The exits of each kind; the first is its main one. */
export const PORTS: Record<NodeKind, readonly [Port, ...Port[]]> = {
  tool: ['out'],
  vars: ['out'],
  branch: ['yes', 'no'],
  loop: ['body', 'done'],
  llm: ['out'],
}

export const OP_WORDS = {
  '==': '等于',
  '!=': '不等于',
  '>': '大于',
  '>=': '不小于',
  '<': '小于',
  '<=': '不大于',
  contains: '包含',
  notContains: '不含',
  isEmpty: '为空',
  notEmpty: '不为空',
  truthy: '成立',
  falsy: '不成立',
} as const

type Operator = keyof typeof OP_WORDS

export const OPS = Object.keys(OP_WORDS) as Operator[]

export const oneOf = <Word>(words: readonly Word[], given: unknown): Word | undefined =>
  words.find(word => word === given)

export const kindOf = ({ kind }: { kind?: unknown }): NodeKind => oneOf(KINDS, kind) ?? 'tool'
export const operatorOf = (given: unknown): Operator => oneOf(OPS, given) ?? 'truthy'
export const onErrorOf = (given: unknown): OnError => (given === 'continue' ? 'continue' : 'stop')
export const needsRight = (op: Operator): boolean => !['isEmpty', 'notEmpty', 'truthy', 'falsy'].includes(op)

/** Whether something is asked for that only numbers, dates and the like have. */
export const isBySize = (op: Operator): boolean => /^[<>]/.test(op)

/** Both sides are templates. */
export interface FlowCondition {
  left: string
  op: Operator
  right: string
}

export interface FlowParamBinding {
  param: string
  from: ParamSource
  /** Of "const", "var" and "prev". */
  value?: unknown
  inputName?: string
  nodeId?: string
  /** The field of a node's result, or a file. */
  path?: string
}

export interface FlowVariable {
  name: string
  from: 'value' | 'node'
  value?: string
  nodeId?: string
  path?: string
}

/** Where a step's result is written, and which field of it; all of it where that is empty. */
export interface ResultFile {
  path: string
  contentPath: string
}

export interface NodeBase {
  id: string
  label: string
  disabled: boolean
  x: number
  y: number
  /** What a model that has drawn it has left open. No run goes past it before the user has seen to it. */
  unclear?: string
  /** A branch has none. */
  onError?: OnError
  /** A branch has none, and a tool's stands in its `store`. */
  file?: ResultFile | null
}

export interface ToolNode extends NodeBase {
  kind: 'tool'
  toolId: string
  toolName?: string
  inputs: FlowParamBinding[]
  store: { vars: { name: string; path: string }[]; file?: ResultFile | null }
  /** In a plan: no tool matched what the model named. */
  needsTool?: true
}

export interface VarsNode extends NodeBase {
  kind: 'vars'
  set: FlowVariable[]
}

export interface BranchNode extends NodeBase {
  kind: 'branch'
  cond: FlowCondition
}

export interface LoopNode extends NodeBase {
  kind: 'loop'
  mode: (typeof LOOP_MODES)[number]
  itemVar: string
  indexVar: string
  /** Of a list so many items, and 0 for all; of everything else so many rounds, lest it goes on for ever. */
  maxItems?: number
  maxIter: number
  collect: string
  /** One of these three, by the mode. */
  list?: string
  times?: number
  cond?: FlowCondition
}

export interface ModelNode extends NodeBase {
  kind: 'llm'
  modelId: string
  system: string
  prompt: string
  outputVar: string
  format: 'text' | 'json'
}

export type FlowNode = ToolNode | VarsNode | BranchNode | LoopNode | ModelNode

export const fileOf = (node: FlowNode) => (node.kind === 'tool' ? node.store : node).file

export interface FlowEdge {
  id: string
  from: string
  to: string
  fromPort: Port
}

export interface FlowGraph {
  nodes: FlowNode[]
  edges: FlowEdge[]
  entryId: string
}

/** What is saved. Nothing in it is trusted. */
export interface FlowDefinition {
  id?: string
  name?: string
  desc?: string
  nodes?: readonly unknown[]
  edges?: readonly unknown[]
  entryId?: string
  note?: string
}

export interface FlowRecord extends FlowGraph {
  id: string
  name: string
  desc: string
  /** 2 with links, 1 without. */
  version: number
  note: string
  createdAt: number
  updatedAt: number
  runs: number
  lastRunAt: number
  lastOk?: boolean
  /** The skill that it was last exported as. */
  skillName: string
  /** Skills that it was exported as under names of its own that it no longer has. */
  formerSkills?: string[]
}

/** A flow as the service hands it out. */
export interface FlowView extends FlowRecord {
  nodeCount: number
  kinds: Record<NodeKind, number>
  toolNames: string[]
  hasControl: boolean
  missingTools: number
}

export const TOOL_GONE = '（工具已删除）'

/** Older loops over lists have a number of rounds, which holds. */
export const maxItemsOf = ({ maxItems, maxIter }: Pick<LoopNode, 'maxItems' | 'maxIter'>): number => maxItems ?? maxIter

export const isLinkedTo = (edges: readonly Pick<FlowEdge, 'to'>[], id: string): boolean =>
  edges.some(({ to }) => to === id)

export const sameLink = (one: Omit<FlowEdge, 'id'>, other: Omit<FlowEdge, 'id'>): boolean =>
  one.from === other.from && one.fromPort === other.fromPort && one.to === other.to

/** The entry that is named, else the first node that no link leads to, else the first. */
export const entryOf = ({ nodes, edges, entryId }: FlowGraph): string =>
  (nodes.find(({ id }) => id === entryId) ?? nodes.find(({ id }) => !isLinkedTo(edges, id)) ?? nodes[0])?.id ?? ''

export function countKinds(nodes: readonly FlowNode[]): Record<NodeKind, number> {
  const counts = { tool: 0, vars: 0, branch: 0, loop: 0, llm: 0 }
  for (const node of nodes) counts[kindOf(node)]++
  return counts
}
