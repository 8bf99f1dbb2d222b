/**
 * The process events of a step: kept on the step, so that a task opened later shows how it went, and sent to whoever
 * follows it now. Very long streams are merged into larger pieces, which bounds what they cost everybody.
 */

import { ShownText } from '../../shared/handed-in'
import type { StepEvent } from '../../shared/tasks'
import type { Emit } from '../../system/common'
import { joinAnswer } from '../connections/chat-models/continuation'
import { type DeltaType, deltaEvent, stepEvent } from '../model-loop/step-events'
import { noteSavedFile } from './files/earlier-files'
import { EVENT_HEARTBEAT_CHARS, MAX_STEP_EVENTS } from './limits'
import { noteOutsideCall } from './outside-calls'
import type { LiveStep, LiveTask } from './records'

/** However slowly a long answer comes, whoever reads it sees it grow. */
const LONGEST_SILENCE_MS = 1000

const HELD_BACK = { 'text-delta': '_accText', 'reasoning-delta': '_accReason' } as const
const MERGE_NOTICE = '（流式输出过长：后续文本分片已由软件自动合并显示，不再逐条记录，避免界面卡顿与文件膨胀）'

export function pushStepEvent(emit: Emit, step: LiveStep | null, task: LiveTask | null, event: StepEvent): void {
  for (const shown of step ? withoutMarksIn(step, event) : [event]) pushShown(emit, step, task, shown)
}

const shownTexts = new WeakMap<LiveStep, Record<DeltaType, ShownText>>()

/** The marks around what is handed in are for the platform. A text waits where one may have begun. */
function withoutMarksIn(step: LiveStep, event: StepEvent): StepEvent[] {
  const begin = () => new ShownText(step._changesByAnswer)
  const texts = shownTexts.get(step) ?? { 'text-delta': begin(), 'reasoning-delta': begin() }
  shownTexts.set(step, texts)
  const deltas = (type: DeltaType, text: string) => (text ? [deltaEvent(type, text)] : [])
  const type = event.data?.chunk?.isNotice ? undefined : deltaTypeOf(event)
  if (type) {
    const shown = deltas(type, texts[type].add(event.data.chunk.text))
    step._hasPairs = texts['text-delta'].hasPairs
    return shown
  }
  return [...(Object.keys(texts) as DeltaType[]).flatMap(each => deltas(each, texts[each].end())), event]
}

function pushShown(emit: Emit, step: LiveStep | null, task: LiveTask | null, event: StepEvent): void {
  // Between two pieces of the model's own a notice stays one of the platform's.
  const delta = event.data?.chunk?.isNotice ? undefined : deltaTypeOf(event)
  if (!step || !delta || step.events.length < MAX_STEP_EVENTS) {
    if (step) flushDeltaRemainder(emit, step, task)
    record(emit, step, task, event)
    return
  }
  const member = HELD_BACK[delta]
  const heldBack = (step[member] ?? '') + event.data.chunk.text
  step[member] = heldBack
  step.eventsOmitted = (step.eventsOmitted ?? 0) + 1
  if (step.eventsOmitted === 1) record(emit, step, task, stepEvent('ev/meta', { text: MERGE_NOTICE }))
  const now = performance.now()
  step._releasedAt ??= now
  const isDue = heldBack.length >= EVENT_HEARTBEAT_CHARS || now - step._releasedAt >= LONGEST_SILENCE_MS
  // Both kinds: the end of what the model has thought would otherwise wait until its whole answer is there.
  if (isDue) flushDeltaRemainder(emit, step, task)
}

function flushDeltaRemainder(emit: Emit, step: LiveStep, task: LiveTask | null): void {
  release(emit, step, task, 'text-delta')
  release(emit, step, task, 'reasoning-delta')
}

function release(emit: Emit, step: LiveStep, task: LiveTask | null, type: DeltaType): void {
  const text = step[HELD_BACK[type]]
  if (!text) return
  step[HELD_BACK[type]] = ''
  step._releasedAt = performance.now()
  record(emit, step, task, deltaEvent(type, text))
}

function record(emit: Emit, step: LiveStep | null, task: LiveTask | null, event: StepEvent): void {
  if (step) {
    noteOutsideCall(step, event)
    noteSavedFile(step, event)
  }
  step?.events.push(event)
  emit('task', { taskId: task?.id ?? null, stepIndex: step?.index, event })
}

function deltaTypeOf(event: StepEvent): DeltaType | undefined {
  if (event.type !== 'assistant/chunk') return undefined
  const type = event.data?.chunk?.type
  return type === 'text-delta' || type === 'reasoning-delta' ? type : undefined
}

/**
 * What a step's model has written so far, as far as the events still hold it. A notice stands between two attempts, of
 * which the second may have begun anew.
 */
export function streamedText({ events, _accText = '' }: Pick<LiveStep, 'events' | '_accText'>): string {
  const texts: string[][] = [[]]
  for (const event of events) {
    if (event.data?.chunk?.isNotice) texts.push([])
    else if (deltaTypeOf(event) === 'text-delta') texts.at(-1)!.push(event.data.chunk.text)
  }
  texts.at(-1)!.push(_accText)
  return texts.map(pieces => pieces.join('')).reduce(joinAnswer)
}

/** Nearly all events are pieces of text, and are looked through often. */
export const toolEventsOf = ({ events }: Pick<LiveStep, 'events'>): StepEvent[] =>
  events.filter(({ type }) => type !== 'assistant/chunk' && /^tool[/_]/i.test(type))
