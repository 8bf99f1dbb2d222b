/** What comes of running, planning and repairing a flow. */

import type { ToolParam } from '../tools'
import type { FlowGraph, FlowValues, FlowView, LoopNode, NodeKind } from '.'

export interface FlowTraceStep {
  nodeId: string
  label: string
  /** Its place in the run, where some before it are left out. */
  number?: number
  /** "node" for one that was passed over in a flow without links. */
  kind: NodeKind | 'node'
  skipped?: true
  ok?: boolean
  ms?: number
  /** Also of a step that counts as done, where its tool has reported a failure of its own. */
  error?: string
  result?: unknown

  toolId?: string
  toolName?: string
  params?: FlowValues
  wroteFile?: string
  fileError?: string

  wrote?: FlowValues

  picked?: 'yes' | 'no'
  condText?: string
  left?: unknown
  right?: unknown

  model?: string
  outputVar?: string
  prompt?: string
  output?: unknown
  warn?: string

  mode?: LoopNode['mode']
  rounds?: number
  total?: number
  /** The items that a limit has left out. */
  leftOut?: number
  collect?: string
  collectedCount?: number
}

export interface FlowRunResult {
  ok: boolean
  error: string
  /** A run that couldn't begin has none of these. */
  flowId?: string
  name?: string
  version?: number
  ms?: number
  vars?: FlowValues
  /** Only where a variable has no value: on its way to the page it drops out of `vars`. */
  varNames?: string[]
  trace?: FlowTraceStep[]
  /** How many there are, for the page, which doesn't get all of a long run. */
  steps?: number
  /** The failures that were passed over. */
  soft?: string[]
  /** What else the user must know, such as items that a limit has left out. */
  notes?: string[]
  result?: unknown
  failedAt?: string
  summary?: string
}

/** What the user fills in before a run. */
export interface FlowInput {
  name: string
  /** By which people know it, where the flow has only the name of a tool's parameter. */
  label: string
  /** Where it is only for one that a tool can do without. */
  isOptional: boolean
  /** What that takes. */
  limits: Pick<ToolParam, 'options' | 'schema'>
}

/** What a loop is about to do, and how far it has come. */
export interface LoopProgress {
  label: string
  /** Those that are done. */
  rounds: number
  total: number
  /** How many questions all rounds together put to a model, if none is left out. */
  questions: number
}

export interface ToolCatalogEntry {
  fn: string
  name: string
  desc: string
  params: { name: string; type: string; required: boolean; desc: string; values?: string[]; format?: string }[]
  /** Its result, in the words of its description or its code. Empty where neither says it. */
  returns: string
}

export interface ToolMatch {
  said: string
  toolId: string
  toolName: string
  how: string
}

/** What the user should look at in a graph that a model has drawn. */
export interface PlanNotices {
  questions: string[]
  warnings: string[]
  matched: ToolMatch[]
  unmatched: string[]
}

export interface BuiltPlan extends FlowGraph, PlanNotices {
  name: string
  desc: string
  version: 2
  missingTools: number
}

export interface FlowPlan extends BuiltPlan {
  model: string
  modelId: string
  raw: string
}

/** A step that sends or changes something. */
export interface ActingStep {
  label: string
  toolId: string
  toolName: string
}

export interface FlowChange {
  /** "relinked" where only what follows the step is another one. */
  what: 'added' | 'changed' | 'relinked' | 'removed'
  label: string
  /** The one that it calls, where that is new. */
  tool?: string
}

export interface FlowRepairResult extends Partial<Omit<PlanNotices, 'unmatched'>> {
  ok: boolean
  fixed: boolean
  round: number
  note: string
  error?: string
  /** Why each round failed. */
  history?: string[]
  /** What all rounds together have made of the flow. */
  changes: FlowChange[]
  saved?: FlowView
  model?: string
  result: FlowRunResult
  flow: FlowView | null
}

/** The most that the page shows of any value. */
export const SHOWN_CHARS = 3000

/** A copy whose JSON begins like the value's, and which ends when the characters are used up. */
export function beginningOf(value: unknown, room: { chars: number }): unknown {
  const most = room.chars
  room.chars -= typeof value === 'string' ? Math.min(most, value.length + 1) : Number(value !== undefined)
  if (typeof value === 'string') return value.slice(0, most)
  if (typeof value !== 'object' || value === null) return value
  const kept: [string, unknown][] = []
  for (const [key, part] of Array.isArray(value) ? value.entries() : Object.entries(value)) {
    if (room.chars <= 0) break
    kept.push([String(key), beginningOf(part, room)])
  }
  return Array.isArray(value) ? kept.map(([, part]) => part) : Object.fromEntries(kept)
}
