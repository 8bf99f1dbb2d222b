/** What the page keeps of each task while it lives: its chat, its steps as they grow, and questions about it. */
import type { LocalExecMark, StepEvent, TaskStatus, TokenUsage } from '../../shared/tasks'

export interface ChatEntry {
  kind: 'user' | 'assistant' | 'system' | 'process' | 'pending' | 'reason'
  text: string
  /** The line above a bubble. */
  meta?: string
  ts: number
  streaming?: boolean
  stepIndex?: number
  /** The beginning was cut off. */
  truncated?: boolean
}

export interface LiveStep {
  agentName: string
  modelLabel: string
  status: 'running' | 'done' | 'failed' | 'stopped'
  round: number
  localIndex: number
  text: string
  reasoning: string
  events: StepEvent[]
  input: string
  output: string
  error: string
  tokens: TokenUsage
  localExec?: LocalExecMark
}

export interface TaskLiveModel {
  id: string
  status: TaskStatus
  mainFilePath: string
  mainFileName: string
  projectDir: string
  steps: LiveStep[]
}

/** The latest question about a task's progress. */
export interface AskRecord {
  askId: string | null
  q: string
  a: string
  reasoning: string
  status: 'idle' | 'running' | 'done' | 'error' | 'aborted'
  model: string
  error: string
}

/** The painted elements of a chat that is on screen, and the entries that streamed text goes into. */
export interface LiveChatElements {
  bubbleEntry?: ChatEntry
  bubble?: HTMLElement
  reasonEntry?: ChatEntry
  reasonPre?: HTMLElement
  reasonCount?: HTMLElement
  processEl?: HTMLElement
  procFlushEl?: HTMLElement
  pendingEl?: HTMLElement
  stepLabel?: string
  /** A paint is on its way. */
  flushPending?: boolean
}
