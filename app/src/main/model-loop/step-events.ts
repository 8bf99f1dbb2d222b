/** What a model at work reports about itself. */
import type { StepEvent } from '../../shared/tasks'

export type DeltaType = 'text-delta' | 'reasoning-delta'

export const stepEvent = (type: string, data: object): StepEvent => ({ type, data, time: Date.now() })

export const deltaEvent = (type: DeltaType, text: string): StepEvent =>
  stepEvent('assistant/chunk', { chunk: { type, text } })

/** A text that shows among the model's words and isn't one of them. */
export const noticeEvent = (text: string): StepEvent =>
  stepEvent('assistant/chunk', { chunk: { type: 'text-delta', text, isNotice: true } })
