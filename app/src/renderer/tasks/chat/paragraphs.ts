/**
 * What a model writes before and after a tool call are replies of their own, though its pieces don't tell where one ends.
 * Each becomes a paragraph. Many models also begin with line breaks, which would stand as empty lines.
 */
import type { TaskEvent } from '../../../shared/tasks'
import { chunkOf, withPiece } from '../chunks'
import type { LiveStep } from '../records'
import { taskLive } from './live-model'

const TEXTS: Record<string, 'text' | 'reasoning'> = { 'text-delta': 'text', 'reasoning-delta': 'reasoning' }

/** How much of each text there was at the latest tool call. */
const lengthsAtCall = new WeakMap<LiveStep, { text: number; reasoning: number }>()

export function inParagraphs(event: TaskEvent): TaskEvent {
  const { taskId, stepIndex = -1, event: news } = event
  const step = news && taskLive(taskId!).steps[stepIndex]
  if (!step) return event
  if (news.type === 'tool/call') {
    lengthsAtCall.set(step, { text: step.text.length, reasoning: step.reasoning.length })
  }
  const { type = '', text } = chunkOf(news)
  const member = TEXTS[type]
  const piece = member && continuation(step[member], text, lengthsAtCall.get(step)?.[member])
  return piece === undefined || piece === text ? event : withPiece(event, piece)
}

function continuation(before: string, piece: string, lengthAtCall?: number): string {
  if (!before) return piece.trimStart()
  const isNewReply = before.length === lengthAtCall && !before.endsWith('\n') && !piece.startsWith('\n')
  return isNewReply ? `\n\n${piece}` : piece
}
