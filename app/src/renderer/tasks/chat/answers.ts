/** A step in the chat: what it answers, what its model thinks, and what it does. */
import type { StepEvent, TaskEvent } from '../../../shared/tasks'
import { bracketed, displayModelLabel, doerOf, html, type Markup, numbered, speak, state, verbatim } from '../../common'
import { chunkOf } from '../chunks'
import { renderEventLine } from '../panel'
import type { ChatEntry, LiveStep, SpokenEntry } from '../records'
import { shownText } from './entry'
import { taskLive } from './live-model'
import { appendEntryText, chatLogOf, chatProcLine, chatPush, cutEntryText, endingOf } from './log'
import { CHAT_REASON_MAX } from './text-limits'
import { scheduleChatFlush } from './view'

const isOfStep = (kind: ChatEntry['kind'], stepIndex: number) => (entry: ChatEntry) =>
  entry.kind === kind && (entry as SpokenEntry).stepIndex === stepIndex

/**
 * Searches from the end, so if several entries share a step index, the latest is taken.
 */
const entryOf = (id: string, kind: 'assistant' | 'reason', stepIndex: number) =>
  chatLogOf(id).findLast(isOfStep(kind, stepIndex)) as SpokenEntry | undefined

export function openAnswer(id: string, stepIndex: number): SpokenEntry {
  const { steps } = taskLive(id)
  // An index that the live task doesn't know gets the label of its last step, and no label if
  // there are no steps.
  const meta = labelOf(steps[stepIndex] ?? steps.at(-1))
  return chatPush(id, { kind: 'assistant', text: '', meta, streaming: true, stepIndex })
}

function labelOf(step: LiveStep | undefined): Markup | undefined {
  if (!step) return undefined
  const { round, agentName, modelLabel } = step
  const model = modelLabel && bracketed(displayModelLabel(modelLabel))
  // The first round goes unnamed: `写手a` with `glm` gives `写手a（glm）`, and only from round 2 on does
  // the round stand before it.
  return html`${round > 1 && `${numbered('task.round', round)} · `}${verbatim(doerOf(agentName) + model)}`
}

/**
 * Text and reasoning grow an entry of their step; any other event becomes a line of the process,
 * if `renderEventLine` has one for it.
 */
export function addStepEvent(id: string, stepIndex: number, event: StepEvent): void {
  const { type, text } = chunkOf(event)
  if (type === 'text-delta') addText(id, stepIndex, text)
  else if (type === 'reasoning-delta') addReasoning(id, stepIndex, text)
  else {
    const line = renderEventLine(withoutReason(event))
    if (line) chatProcLine(id, line)
  }
}

/** Why a turn has failed stands in the answer, once its step gives up. */
function withoutReason(event: StepEvent): StepEvent {
  // For a `turn/end` with a kind, a copy with the kind alone goes on, without the error's text.
  // Other events pass unchanged.
  const kind = event.type === 'turn/end' && event.data?.reason?.kind
  return kind ? { ...event, data: { reason: { kind } } } : event
}

function addText(id: string, stepIndex: number, text: string): void {
  const answer = entryOf(id, 'assistant', stepIndex) ?? openAnswer(id, stepIndex)
  // Has to be asked before the text is added: an answer that is still empty tells that the
  // thinking ends here.
  if (!answer.text) endThinking(id, stepIndex)
  appendEntryText(answer, text)
  scheduleChatFlush(id)
}

/** Above the answer: below it, they would push its growing end out of sight. */
export function addHits(id: string, stepIndex: number, hits: Markup): void {
  chatPush(id, { kind: 'system', text: hits }, entryOf(id, 'assistant', stepIndex))
}

/** What a step thinks stands above what it answers. */
function addReasoning(id: string, stepIndex: number, text: string): void {
  // Reasoning that first comes when the answer has text starts with `streaming` off, as the
  // answer's first text, which would have ended it, is past.
  const answer = entryOf(id, 'assistant', stepIndex)
  const reasoning =
    entryOf(id, 'reason', stepIndex) ??
    chatPush(id, { kind: 'reason', text: '', streaming: !answer?.text, stepIndex }, answer)
  appendEntryText(reasoning, text, CHAT_REASON_MAX)
  scheduleChatFlush(id)
}

function endThinking(id: string, stepIndex: number): void {
  const reasoning = entryOf(id, 'reason', stepIndex)
  if (reasoning) reasoning.streaming = false
}

/**
 * Settles what the answer says at last. A failure or a stop adds an ending below the text.
 * Otherwise the longer of output and streamed text wins: `前言和正文` (5) replaces `前言` (2), but `完成`
 * (2) doesn't replace `先看附件。完成` (7). If the whole task has its ending already, a stopped answer
 * without text is taken out of the log.
 */
export function closeAnswer(id: string, stepIndex: number, end: NonNullable<TaskEvent['stepEnd']>): void {
  endThinking(id, stepIndex)
  const answer = entryOf(id, 'assistant', stepIndex)
  if (!answer) return
  const { status, error = '' } = end
  // Trimmed before the lengths are compared, so leading blanks can't make the output count as
  // longer.
  const output = (end.output ?? '').trimStart()
  if (status === 'failed') answer.ending = { text: `【执行失败】${error}`, error }
  else if (status === 'stopped') {
    // The task's own line says so.
    if (!endingOf(id)) answer.ending = { text: '【已停止】' }
    else if (!answer.text) chatLogOf(id).splice(chatLogOf(id).indexOf(answer), 1)
  } else if (output.length > answer.text.length) answer.text = output
  else if (!answer.text) answer.ending = { text: '（无输出）' }
  // Comes after the output may have replaced the text, so that the output is cut as well.
  cutEntryText(answer)
  answer.streaming = false
  scheduleChatFlush(id)
  if (id === state.currentTaskId) speak(html`${verbatim(shownText(answer))}\n${answer.ending?.text}`)
}
