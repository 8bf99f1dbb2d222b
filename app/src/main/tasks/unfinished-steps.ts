/** Steps that end before their work is done. What they have written by then is kept as their output. */

import { withoutNotices } from '../model-loop/resume'
import { streamedText } from './events'
import type { LiveStep } from './records'

const PARTIAL_NOTE = '\n\n（↑ 以上为超时中断前已生成的部分内容，可在此基础上「🔄 续接修改」继续）'

export function endUnfinished(step: LiveStep, status: 'failed' | 'stopped', error: string): void {
  step.status = status
  step.error = error
  step.endedAt = Date.now()
  // Taken now: a finished step soon loses most of its events.
  if (!step.output) step.output = unfinishedOutput(step)
}

function unfinishedOutput(step: LiveStep): string {
  const text = withoutNotices(streamedText(step)).trim() || step._partialText || ''
  return text && step._partialText ? text + PARTIAL_NOTE : text
}
