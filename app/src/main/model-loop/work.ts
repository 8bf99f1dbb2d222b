/** What the loop is given, and what it answers. */
import type { ModelConfig } from '../../shared/connections/chat-models'
import type { StepEvent, TokenUsage } from '../../shared/tasks'
import type { ToolArguments } from './built-in'
import type { LimitSettings } from './limits'

/** What a model is told. */
export interface StepTexts {
  /** The system's text. */
  instruction: string
  /** The request with its attachments. */
  fullUser: string
}

export interface ModelWork extends StepTexts {
  modelConfig: ModelConfig
  /** Composes the texts again, for a model whose window has turned out smaller. */
  recompose?(): Promise<StepTexts>
  /** The beginning of the answer, where an earlier step has broken off in the middle of it. */
  begun?: string | undefined
  /** What it is told once where it ends without any call, though the user wants what only a call can make. */
  reminder?: (answer: string) => string | undefined
  /** Without any, the model only answers. */
  functions?: StepFunctions
  settings: LimitSettings
  /** Context windows in tokens that providers have named; what is learned here goes into it. */
  ctxCache: Map<string, number>
  signal: AbortSignal
  report: Report
}

export interface Report {
  event(event: StepEvent): void
  /** One request is over, well or not, and has cost this. */
  spent?(cost: TokenUsage): void
  /** The provider is busy, and asked again after this time. */
  waiting?(pauseMs: number): void
  /** Settles when all that was reported is on the disk. What can't be undone waits for it, so that no kill forgets it. */
  stored?(): Promise<void>
  /** An answer was cut or ran out of time. This is all that the model has written so far. */
  interrupted?(written: string): void
  /** It has answered, and is now reminded. */
  answered?(text: string): void
  /** What it has said to its reminder, where that has brought no call. */
  reminded?(reply: string): void
  /** The loop goes on by itself, for the `count`th time. */
  resumed?(resume: { count: number; chars: number; notice: string }): void
}

export interface ModelOutcome {
  text: string
  /** The tool rounds were used up before the model had finished. */
  roundLimitHit: boolean
}

/** A function as it is offered to a model. */
export interface FunctionDefinition {
  type: 'function'
  function: { name: string; description: string; parameters: Record<string, unknown> }
}

/** What a call came to. Failures are results too: the model is to read them and mend its call. */
export interface CallResult {
  success?: boolean
  exitCode?: number | null
  message?: string
  error?: string
  /** The step's document wasn't written, because somebody else has saved it. */
  changedByOthers?: true
  /** It has failed, and what it was to change may have changed all the same. */
  mayBeDone?: true | undefined
  /** Of several things that it was to do, others were done. */
  partlyDone?: true
  /** How to go on with such calls, for a model that has been told little. */
  rules?: string
}

export interface StepFunction {
  definition: FunctionDefinition
  /** Names the call while it runs, for those that may take long. */
  label?: string
  /** Whether such a call changes something outside the step's folder, and must not be repeated unasked. */
  changesOutside?(args: ToolArguments): boolean
  /** Whether such a call answers nothing but what was asked for, which then reaches the model whole. */
  answersWhole?(args: ToolArguments): boolean
  /** It may write any file on this machine, also the document that the step works on. */
  writesFiles?: boolean
  /** `written` is the JSON that they came in: it alone says whether a long number was one, or a text. */
  run(args: ToolArguments, written: string): Promise<CallResult>
}

export interface StepFunctions {
  offered: StepFunction[]
  /** By name. Those that work although they were not offered are here too. */
  callable: Map<string, StepFunction>
  /** The step's process shows each as a failed call. */
  idlePlugins?: IdlePlugin[]
}

/** A plug-in that is bound to the step and has no tools for it. */
export interface IdlePlugin {
  name: string
  /** Why it can't be reached; empty when it simply has none. */
  error: string
}
