/** Steps that end before their work is done. What they have written by then is kept as their output. */

import { withoutMarks } from '../../shared/handed-in'
import { streamedText } from './events'
import type { LiveStep } from './records'
import { addNotes } from './step-notes'

export function endUnfinished(step: LiveStep, status: 'failed' | 'stopped', error: string): void {
  step.status = status
  step.error = error
  step.endedAt = Date.now()
  // Taken now: a finished step soon loses most of its events.
  if (step.output) return
  step.output = streamedText(step).trim() || withoutMarks(step._partialText ?? '', step._changesByAnswer)
  if (step.output && step._partialText) addNotes(step, { kind: 'cut-off' })
}
