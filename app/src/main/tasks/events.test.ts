/*
 * Pushes events through `pushStepEvent` onto steps that are empty or already hold 1500 events,
 * then compares what the step keeps, what is emitted and what `streamedText` joins together. The
 * steps are bare objects, because the pushing code fills in its counters and held-back text
 * itself. The last test gives `streamedText` its events directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { StepEvent, TaskEvent } from '../../shared/tasks'
import { deltaEvent, noticeEvent, stepEvent } from '../model-loop/step-events'
import { pushStepEvent, streamedText } from './events'
import type { LiveStep, LiveTask } from './records'

const shown = ({ type, data }: StepEvent) => (data.chunk ? `${data.chunk.type}:${data.chunk.text}` : type)

test('beyond the cap pieces are merged, each kind by itself, and out before anything else follows', () => {
  const sent: TaskEvent[] = []
  const events = Array.from({ length: 1500 }, () => stepEvent('tool/call', {}))
  const step = { index: 3, events } as unknown as LiveStep
  const push = (event: StepEvent) =>
    pushStepEvent((_name, payload) => sent.push(payload as TaskEvent), step, { id: 't' } as LiveTask, event)
  // The kinds alternate, so a shared buffer would mix them. Only the merge notice is recorded
  // here; all six pieces wait.
  for (const piece of ['甲', '乙', '丙']) {
    push(deltaEvent('text-delta', piece))
    push(deltaEvent('reasoning-delta', `（${piece}）`))
  }
  expect(step.events.slice(1500).map(shown)).toEqual(['ev/meta'])
  expect(streamedText(step)).toBe('甲乙丙')
  // An event that is no delta first empties both buffers, text before reasoning.
  push(stepEvent('turn/end', {}))
  push(deltaEvent('text-delta', '长'.repeat(4096)))
  const recorded = [
    'ev/meta',
    'text-delta:甲乙丙',
    'reasoning-delta:（甲）（乙）（丙）',
    'turn/end',
    `text-delta:${'长'.repeat(4096)}`,
  ]
  expect(step.events.slice(1500).map(shown)).toEqual(recorded)
  expect(sent.map(({ event }) => shown(event!))).toEqual(recorded)
  expect(sent[0]).toMatchObject({ taskId: 't', stepIndex: 3 })
  // Six short pieces and the long one make 7; pieces sent on later count too.
  expect(step.eventsOmitted).toBe(7)
})

test('beyond the cap a slow answer is sent on once a second', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const sent: TaskEvent[] = []
  const step = { events: Array.from({ length: 1500 }, () => stepEvent('tool/call', {})) } as unknown as LiveStep
  for (let piece = 0; piece < 25; piece++) {
    // Somebody sets the clock back.
    if (piece === 5) vi.setSystemTime(0)
    pushStepEvent((_name, payload) => sent.push(payload as TaskEvent), step, null, deltaEvent('text-delta', '字'))
    vi.advanceTimersByTime(100)
  }
  // The first piece starts the wait at 0 ms. At 1000 ms the 11th arrives and 11 go out, at 2000 ms
  // ten more, and the last four stay held back. `performance.now()` measures this, so the changed
  // clock doesn't matter.
  expect(sent.map(({ event }) => shown(event!))).toEqual([
    'ev/meta',
    `text-delta:${'字'.repeat(11)}`,
    `text-delta:${'字'.repeat(10)}`,
  ])
})

test.each([0, 1500])('after %d events a notice is still none of the model’s words', count => {
  const step = { events: Array.from({ length: count }, () => stepEvent('tool/call', {})) } as unknown as LiveStep
  const pieces = [deltaEvent('text-delta', '第一'), noticeEvent('\n【软件自动续接】\n'), deltaEvent('text-delta', '章')]
  // With 1500 events the notice forces out the first piece, while the last is read from the
  // held-back text.
  for (const event of pieces) pushStepEvent(() => {}, step, null, event)
  expect(streamedText(step)).toBe('第一章')
})

test('what a model begins anew after an interruption counts once', () => {
  const texts = ['# 方案\n\n第一段很', '# 方案\n\n第一段很长。'].map(text => deltaEvent('text-delta', text))
  expect(streamedText({ events: [texts[0]!, noticeEvent('续接'), texts[1]!] })).toBe('# 方案\n\n第一段很长。')
  expect(streamedText({ events: [texts[1]!, noticeEvent('续接'), texts[0]!] })).toBe('# 方案\n\n第一段很长。')
})
