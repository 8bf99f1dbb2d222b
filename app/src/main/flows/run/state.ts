/** What one run knows. Runs share nothing of it. */

import type { FlowNode, FlowRecord, FlowValues } from '../../../shared/flows'
import type { FlowTraceStep } from '../../../shared/flows/runs'
import type { ToolsService } from '../../tools'
import type { ToolAiService } from '../../tools/ai'
import type { TemplateContext } from '../templates'

export type Ai = Pick<ToolAiService, 'ask'>

export interface RunContext {
  /** Who runs, for the audit log. */
  source?: string
  workDir?: string
  taskId?: string
  /** Ends the run: its tool or question at once, and no further step begins. */
  signal?: AbortSignal
}

export interface RunMeans {
  tools: Pick<ToolsService, 'get' | 'invoke'>
  ai(): Ai | undefined
  /** Where relative paths start. */
  folder: string
}

export interface RunState extends RunMeans {
  flow: FlowRecord
  ctx: RunContext
  data: TemplateContext
  trace: FlowTraceStep[]
  /** The latest result of each node. */
  results: Map<string, unknown>
  soft: string[]
  steps: number
  llmCalls: number
}

export interface Failure {
  nodeId: string
  label: string
  error: string
  /** The tool wasn't even called. */
  isRefusal?: boolean
}

/** Inherits nothing, so that "__proto__" and "constructor" are names like any other. */
export const noValues = (): FlowValues => Object.create(null)

type StepFacts = Partial<FlowTraceStep>

export function addStep(run: RunState, { id, label, kind }: FlowNode, facts: StepFacts): FlowTraceStep {
  const step = { nodeId: id, label, kind, ...facts }
  run.trace.push(step)
  return step
}

export function fail(run: RunState, node: FlowNode, error: string, facts?: StepFacts): Failure {
  addStep(run, node, { ok: false, error, ...facts })
  return { nodeId: node.id, label: node.label, error }
}

export const passOver = (run: RunState, { label }: FlowNode, error: string): void =>
  void run.soft.push(`节点「${label}」失败：${error}`)
