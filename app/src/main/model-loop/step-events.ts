/** What a model at work reports about itself. */
import type { StepEvent } from '../../shared/tasks'

export type DeltaType = 'text-delta' | 'reasoning-delta'

export const stepEvent = (type: string, data: object): StepEvent => ({ type, data, time: Date.now() })

export const deltaEvent = (type: DeltaType, text: string): StepEvent =>
  stepEvent('assistant/chunk', { chunk: { type, text } })
