/**
 * What the user hears of a step's texts: what its model hasn't seen or can't use, because the answer may not say so. Texts
 * are composed anew for a smaller window, and all of it is said once.
 */
import { basename } from 'node:path'
import {
  cutAttachmentsNotice,
  missingResultsNotice,
  outOfReachNotice,
  removedResourcesNotice,
} from '../../model-loop/resume'
import { noticeEvent, stepEvent } from '../../model-loop/step-events'
import { namesOf } from '../bindings/removed-resources'
import type { StepTools } from '../bindings/step-tools'
import type { RunContext } from '../context'
import type { MissingResult } from '../files/earlier-files'
import type { StepInstruction } from '../instruction'
import type { LiveStep } from '../records'
import type { Round } from '../round'

interface Place {
  round: Round
  step: LiveStep
}

/** What was found in the knowledge bases is kept on the step. */
export function tellKnowledge(context: RunContext, place: Place, found: StepInstruction): void {
  const { step, round } = place
  const { kbHits, kbNotes, kbUsed } = found
  // Where something kept it from being searched, nobody should read that a folder holds nothing.
  const kbRoot = kbHits.length > 0 || kbNotes.length === 0 ? found.kbRoot : ''
  Object.assign(step, { kbHits, kbRoot })
  if (kbUsed || kbNotes.length > 0) {
    const stepKbHits = kbHits.slice(0, 5)
    context.deps.emit('task', { taskId: round.task.id, stepIndex: step.index, stepKbHits, kbRoot, kbNotes })
  }
  noteOnce(context, place, kbNotes)
}

interface Omissions {
  /** Remarks on what couldn't be read, or was cut. */
  remarks: readonly string[]
  missing: readonly MissingResult[]
  tools: Pick<StepTools, 'removed' | 'outOfReach'>
  /** Attachments of which the model has only the beginning. */
  cut: readonly { name: string }[]
}

export function tellOmissions(context: RunContext, place: Place, omissions: Omissions): void {
  const { remarks, missing, tools, cut } = omissions
  const { removed, outOfReach = [] } = tools
  const lost = missing.filter(({ nowAt }) => nowAt === '').map(({ path }) => basename(path))
  noteOnce(context, place, remarks)
  showOnce(context, place, [
    lost.length > 0 && missingResultsNotice(lost),
    removed.length > 0 && removedResourcesNotice(removed.length, namesOf(removed)),
    outOfReach.length > 0 && outOfReachNotice(outOfReach),
    cut.length > 0 && cutAttachmentsNotice(cut.map(({ name }) => name)),
  ])
}

function noteOnce({ pushStepEvent }: RunContext, { round, step }: Place, texts: readonly string[]): void {
  for (const text of texts) {
    const isKnown = step.events.some(({ data }) => data?.text === text)
    if (text && !isKnown) pushStepEvent(step, round.task, stepEvent('ev/meta', { text }))
  }
}

/** Among the model's words, where nobody misses it. */
function showOnce({ pushStepEvent }: RunContext, { round, step }: Place, texts: readonly (string | false)[]): void {
  for (const text of texts) {
    const isKnown = step.events.some(({ data }) => data?.chunk?.text === text)
    if (text && !isKnown) pushStepEvent(step, round.task, noticeEvent(text))
  }
}
