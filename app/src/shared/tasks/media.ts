/** What the page tells the runner of a task that makes a picture or a video. */

import type { AwaitedResult } from '../connections/media'
import type { MovedWork, TokenUsage } from '.'

export interface VideoTaskStart extends MovedWork {
  modelConfigId?: string
  message?: string
  kind?: string
  modelLabel?: string
  agentName?: string
  images?: string[]
  videos?: string[]
  continueTaskId?: string | null
}

export interface VideoTaskPatch {
  taskId: string
  /** Without it, the task's last step. */
  stepIndex?: number
  status?: 'running' | 'done' | 'failed' | 'stopped'
  output?: string
  error?: string
  tokens?: Partial<TokenUsage>
  resultPath?: string
  resultUrl?: string
  progress?: string
  /** Null once it is known that nothing comes of it. */
  awaited?: AwaitedResult | null
}
