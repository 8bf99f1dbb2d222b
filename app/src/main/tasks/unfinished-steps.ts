/**
 * Steps that end before their work is done. What they have written by then is kept as their output, and whoever goes on
 * with it writes the rest.
 */

import { withoutMarks } from '../../shared/handed-in'
import { withoutThoughts } from '../../system/model-replies'
import { joinAnswer } from '../connections/chat-models/continuation'
import { streamedText, toolEventsOf } from './events'
import type { LiveStep } from './records'
import type { Round } from './round'
import { addNotes, answerOf } from './step-notes'

export function endUnfinished(step: LiveStep, status: 'failed' | 'stopped', error: string): void {
  step.status = status
  step.error = error
  step.endedAt = Date.now()
  // Taken now: a finished step soon loses most of its events.
  if (step.output) return
  step.output =
    joinAnswer(step._begun ?? '', streamedText(step)).trim() ||
    withoutMarks(step._partialText ?? '', step._changesByAnswer)
  step._breaksOff = toolEventsOf(step).length === 0 && !step._hasPairs
  if (step.output && step._partialText) addNotes(step, { kind: 'cut-off' })
}

/** The text that broke off where a round now begins. What its step had called, or changed in a document, is another matter. */
export function textBegunBefore({ task }: Pick<Round, 'task'>, step: LiveStep): string {
  const last = task.steps.slice(0, step.index).findLast(({ output, status }) => output || status === 'done')
  const isSame = last?._breaksOff && last.round < step.round && last.position === step.position && !task.teamId
  return isSame ? withoutThoughts(answerOf(last)) : ''
}
