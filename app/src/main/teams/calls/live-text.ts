/** What a team's models are writing. It goes to the page a few times a second, whole each time, and never into the chat. */
import type { StepEvent } from '../../../shared/tasks'
import type { TeamLiveEvent } from '../../../shared/teams'
import { errorText } from '../../../system/util'
import type { TeamContext } from '../context'
import type { LiveBuffer } from '../round-state'

/**
 * A push goes out as soon as either threshold is reached.
 */
const PUSH_EVERY_MS = 400
const PUSH_EVERY_CHARS = 600

/**
 * Buffers are kept by task, so a task's next step replaces the one before and shows as empty at
 * first.
 */
export function beginLiveText(context: TeamContext, step: Omit<TeamLiveEvent, 'text' | 'reasoning' | 'done'>): void {
  // The first piece shows at once.
  const buffer = { event: { ...step, text: '', reasoning: '', done: false }, pushedAt: -PUSH_EVERY_MS, pushedLength: 0 }
  context.liveBuf.set(step.taskId, buffer)
  emitLive(context, buffer)
}

export function takeChunk(context: TeamContext, taskId: string, { type, data }: StepEvent): void {
  const buffer = context.liveBuf.get(taskId)
  const chunk = type === 'assistant/chunk' ? data?.chunk : undefined
  if (!buffer || (chunk?.type !== 'text-delta' && chunk?.type !== 'reasoning-delta')) return
  const { event } = buffer
  event[chunk.type === 'text-delta' ? 'text' : 'reasoning'] += chunk.text ?? ''
  const now = performance.now()
  // Reasoning adds nothing to the length measured here and goes out by time alone. With 1,000
  // characters of text pushed, the next push comes at 1,600 or after 400 ms, whichever is first.
  if (now - buffer.pushedAt < PUSH_EVERY_MS && event.text.length - buffer.pushedLength < PUSH_EVERY_CHARS) return
  buffer.pushedAt = now
  buffer.pushedLength = event.text.length
  emitLive(context, buffer)
}

export function endLiveText(context: TeamContext, taskId: string, done: boolean): void {
  const buffer = context.liveBuf.get(taskId)
  if (!buffer) return
  // Removed first, so that a late chunk finds no buffer. The last push carries whatever the
  // thresholds had held back.
  context.liveBuf.delete(taskId)
  buffer.event.done = done
  emitLive(context, buffer)
}

function emitLive({ deps, log }: TeamContext, { event }: LiveBuffer): void {
  try {
    // A copy, since later chunks go on changing the buffer's event.
    deps.emit('teamLive', { ...event })
  } catch (error) {
    log(`实时过程推送失败: ${errorText(error)}`)
  }
}
