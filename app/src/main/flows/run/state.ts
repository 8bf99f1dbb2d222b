/** What one run knows. Runs share nothing of it. */

import type { FlowNode, FlowRecord, FlowValues, LoopNode } from '../../../shared/flows'
import type { FlowTraceStep, LoopProgress } from '../../../shared/flows/runs'
import type { ToolsService } from '../../tools'
import type { ToolAiService } from '../../tools/ai'
import { lookupPath, namesIn, type TemplateContext } from '../templates'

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
  tools: Pick<ToolsService, 'find' | 'get' | 'invoke'>
  ai(): Ai | undefined
  /** Where relative paths start. */
  folder: string
  /** Hears how far a loop has come. */
  tell(progress: LoopProgress): void
}

/** What a model has answered in this run. */
export interface ModelAnswer {
  value: unknown
  /** The variable that it went into. */
  name: string
  modelId: string
  prompt: string
  verdict: boolean | undefined
}

export interface RunState extends RunMeans {
  flow: FlowRecord
  ctx: RunContext
  data: TemplateContext
  trace: FlowTraceStep[]
  /** The latest result of each node. */
  results: Map<string, unknown>
  soft: string[]
  /** What no step has failed at, and the user must know all the same. */
  notes: string[]
  /** What the user may want to know though all went well. */
  remarks: string[]
  /** Of the data, what comes from the user alone. */
  typed: TemplateContext
  /** The files that this run has written, by the keys of their paths. */
  written: Map<string, WrittenFile>
  /** Where files lie that couldn't have the wanted names, by the keys of the wanted paths. */
  renamed: Map<string, string>
  answers: ModelAnswer[]
  /** The one whose round is under way, and all that it goes through. */
  loop?: LoopNode
  items?: readonly unknown[]
  steps: number
  llmCalls: number
}

interface WrittenFile {
  path: string
  digest: string
  text: string
  /** The loop's own variables, which each round has anew. */
  round?: FlowValues | undefined
}

export interface Failure {
  nodeId: string
  label: string
  error: string
  /** The tool wasn't even called. */
  isRefusal?: boolean
  /** The run ends, whatever is to be passed over. */
  isFinal?: boolean
}

/** Nothing when all went well. */
export type Outcome = Promise<Failure | undefined>

/** Inherits nothing, so that "__proto__" and "constructor" are names like any other. */
export const noValues = (): FlowValues => Object.create(null)

export function keepValue({ data, typed }: RunState, name: string, value: unknown, isTyped = false): void {
  data.vars[name] = value
  if (isTyped) typed.vars[name] = value
  else delete typed.vars[name]
}

/** Whether a template is filled with nothing but what the user has typed. */
export const isTyped = ({ data, typed }: RunState, template: unknown): boolean =>
  namesIn(template).every(name => lookupPath(name, typed) === lookupPath(name, data))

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

/** What fails because the run is being stopped isn't passed over: it ends the run. */
export function goOnAfter({ ctx, soft }: RunState, error: string): void {
  ctx.signal?.throwIfAborted()
  soft.push(error)
}

export const passOver = (run: RunState, { label }: FlowNode, error: string): void =>
  goOnAfter(run, `节点「${label}」失败：${error}`)
