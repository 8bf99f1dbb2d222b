/** What the page has received of each task's steps. The right panel draws a running task from it. */
import type { StepEvent, TaskEvent } from '../../../shared/tasks'
import { state } from '../../common'
import { chunkOf } from '../chunks'
import type { LiveStep, TaskLiveModel } from '../records'
import { appendText, CHAT_REASON_MAX, CHAT_TEXT_MAX } from './text-limits'

const LIVE_EVENTS_MAX = 800

/**
 * Asking creates the model, and a task with a model counts as known in `onTaskEvent`. A caller
 * that only wants to look would thereby end the holding back of that task's events.
 */
export function taskLive(id: string): TaskLiveModel {
  state.tasksLive[id] ??= { id, status: 'running', mainFilePath: '', mainFileName: '', projectDir: '', steps: [] }
  return state.tasksLive[id]
}

export function applyLiveEvent({ taskId, stepIndex = -1, mainFileInfo, stepStart, event, stepEnd }: TaskEvent): void {
  const live = taskLive(taskId!)
  if (mainFileInfo) {
    live.mainFilePath = mainFileInfo.path ?? ''
    live.mainFileName = mainFileInfo.name ?? ''
  }
  if (stepStart) {
    // A start without an index comes as -1 and is filed as step 0. A start for an index already in
    // use replaces that step with an empty one.
    const index = Math.max(stepIndex, 0)
    live.steps[index] = newStep(stepStart, index)
    live.ended = false
  }
  // Looked up after the start is handled, so an event that carries both a start and content
  // reaches the new step. Without an index the latest step is meant.
  const step = stepIndex >= 0 ? live.steps[stepIndex] : live.steps.at(-1)
  if (!step) return
  if (event) keepStepEvent(step, event)
  if (stepEnd) {
    const { status, error = '', output = '' } = stepEnd
    Object.assign(step, { status, error, output })
    // The output stands in only when no text was streamed; its end is kept, not its beginning.
    step.text ||= output.slice(-CHAT_TEXT_MAX)
  }
}

function newStep(start: NonNullable<TaskEvent['stepStart']>, index: number): LiveStep {
  const { agentName, modelLabel, round = 1, localIndex = index + 1, localExec } = start
  return {
    agentName: agentName || `步骤 ${index + 1}`,
    modelLabel: modelLabel || '',
    round,
    localIndex,
    ...(localExec && { localExec }),
    status: 'running',
    text: '',
    reasoning: '',
    events: [],
    input: '',
    output: '',
    error: '',
    tokens: { input: 0, output: 0, total: 0, estimated: true },
  }
}

function keepStepEvent(step: LiveStep, event: StepEvent): void {
  const { type, text } = chunkOf(event)
  if (type === 'text-delta') step.text = appendText(step.text, text, CHAT_TEXT_MAX)
  else if (type === 'reasoning-delta') step.reasoning = appendText(step.reasoning, text, CHAT_REASON_MAX)
  else {
    // Pieces of text are merged above and never use up this list's room; past the limit the oldest
    // event goes.
    step.events.push(event)
    if (step.events.length > LIVE_EVENTS_MAX) step.events.shift()
  }
}
