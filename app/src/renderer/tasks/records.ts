/** What the page keeps of each task while it lives: its chat, its steps as they grow, and questions about it. */

import type { Markup } from '../../drawing/html'
import type { LocalExecMark, StepEvent, TaskStatus, TokenUsage } from '../../shared/tasks'

export type ChatEntry = SpokenEntry | NoticeEntry | ProcessEntry | OfferEntry

/** What the user has asked, what a step answers, and what its model thinks. */
export interface SpokenEntry {
  kind: 'user' | 'assistant' | 'reason'
  text: string
  /** Who speaks. */
  meta?: string | Markup
  streaming?: boolean
  stepIndex?: number
  /** The beginning was cut off. */
  truncated?: boolean
  /** How a step has ended, where its text doesn't tell. One that has failed says why. */
  ending?: { text: string; error?: string }
}

/** What the page itself says. */
export interface NoticeEntry {
  kind: 'system' | 'pending'
  /** May be replaced. */
  text: string | Markup
  /** Whose notice it is. */
  meta?: string | Markup
  /** It tells of work that is going on. */
  working?: boolean
  /** It tells how its task ends. */
  isEnding?: boolean
  /** What it waited for is there, or won't come. */
  over?: boolean
}

export interface ProcessEntry {
  kind: 'process'
  lines: Markup[]
}

/** What a single agent has done to a document. Its user keeps that or takes it back. */
export interface OfferEntry {
  kind: 'offer'
  name: string
  original: string
  decide(action: 'continue' | 'stop'): void
  /** Somebody has decided, or the task has gone on by itself. */
  over?: boolean
  /** The user wants the file as it was. What becomes of that is told as the task's end. */
  isDeclined?: boolean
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
  /** By their index in the task. What began before the window was opened is missing. */
  steps: (LiveStep | undefined)[]
  /** How far a picture or video is. */
  progress?: string
  /** The chat that tells of it, which isn't the task's own where the task was begun beside another. */
  toldIn?: string
  /** The end of the latest round has arrived. A stopped task sends it twice. */
  ended?: boolean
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
