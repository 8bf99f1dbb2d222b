/** The pieces in which a model's answer and thoughts arrive, as events carry them. */
import type { StepEvent, TaskEvent } from '../../shared/tasks'

/** Nothing for events of other kinds. */
export function chunkOf(event: StepEvent): { type?: string; text: string } {
  const chunk = event.type === 'assistant/chunk' ? event.data?.chunk : undefined
  return { type: chunk?.type, text: String(chunk?.text ?? '') }
}

/** The same event with another text in its piece. */
export function withPiece(event: TaskEvent, text: string): TaskEvent {
  const news = event.event!
  return { ...event, event: { ...news, data: { chunk: { type: chunkOf(news).type, text } } } }
}
